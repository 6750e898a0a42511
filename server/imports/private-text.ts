const PRIVATE_TEXT =
  /[a-z]:[\\/]|\\\\|\/(?:users|home|private|tmp|var)\/|https?:\/\/|token|cookie|authorization|api[_-]?key/i;

/** Whether a text may tell where the user's files lie or how to get at an account. Such a text is dropped as a whole. */
export function holdsPrivateData(text: string): boolean {
  return PRIVATE_TEXT.test(text);
}
