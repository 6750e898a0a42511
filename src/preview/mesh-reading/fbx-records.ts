/**
 * Changes the first letter of every record of that name in an FBX file, be it a binary one or a text. Its loader leaves out
 * what it doesn't know.
 */
export function hideRecords(file: ArrayBuffer, name: string): void {
  const bytes = new Uint8Array(file);
  const letters = new TextEncoder().encode(name);
  const last = letters.length - 1;
  // How far the name lies ahead at the least when a letter of it, or another byte, stands where it would end.
  const steps = new Uint8Array(256).fill(letters.length);
  for (const [index, letter] of letters.subarray(0, last).entries()) steps[letter] = last - index;

  for (let end = last; end < bytes.length; end += steps[bytes[end]!]!) {
    const start = end - last;
    // In a binary file the length stands in front; objects that merely bear the name have other signs around it.
    const isRecord = bytes[start - 1] === letters.length || bytes[end + 1] === ":".charCodeAt(0);
    if (isRecord && letters.every((letter, index) => bytes[start + index] === letter)) bytes[start] = "_".charCodeAt(0);
  }
}
