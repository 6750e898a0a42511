/**
 * The text of an STL file as its loader knows it, for one that has capital letters or blanks in front. Null for all others:
 * the loader reads their bytes. A binary file may begin with "solid", too.
 */
export function readUnusualStlText(bytes: ArrayBuffer): string | null {
  const decode = (part: ArrayBuffer) => new TextDecoder().decode(part);
  const beginning = decode(bytes.slice(0, 1000));
  const isText = /^\s*solid/i.test(beginning) && !beginning.includes("\0");
  const isUsual = /^solid[\s\S]*?\sfacet\s+normal\s/.test(beginning);
  return isText && !isUsual ? decode(bytes).trimStart().toLowerCase() : null;
}
