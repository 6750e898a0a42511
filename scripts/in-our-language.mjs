/**
 * What the start says before anything is built. An older Node.js reads this, too.
 * @param {string} en @param {string} zh
 */
export const inOurLanguage = (en, zh) => (Intl.DateTimeFormat().resolvedOptions().locale.startsWith("zh") ? zh : en);
