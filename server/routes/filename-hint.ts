/** The name of a file for `Content-Disposition`. A header holds Latin letters only: a name with others is spelled out too. */
export function filenameHint(name: string): string {
  const plain = name.replace(/[^ -~\u00a0-\u00ff]|["\\]/g, "_");
  const hint = `filename="${plain}"`;
  if (plain === name) return hint;
  const spelledOut = encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);
  return `${hint}; filename*=UTF-8''${spelledOut}`;
}
