import { shortenName } from "../../files/short-name.ts";

const MAX_STORED_LENGTH = 160;
/** File systems take 255, and the ids before the name need 49 of them. */
const MAX_STORED_BYTES = 200;

/** A file name in characters that every volume takes. */
export function safeImportFilename(filename: string): string {
  const safe = lastSegment(filename)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no volume of Windows takes them
    .replace(/[\u0000-\u001f<>:"|?*]/g, "_")
    .trim();
  return shortenName(safe, { maxLength: MAX_STORED_LENGTH, maxBytes: MAX_STORED_BYTES }) || "asset.bin";
}

/** What an asset is called after its first file. */
export function modelNameFromFile(filename: string): string {
  return (
    lastSegment(filename)
      .replace(/\.[^.]*$/, "")
      .trim() || "Unnamed asset"
  );
}

/** Some callers send a whole path, in the form of their own platform. */
function lastSegment(filename: string): string {
  return filename.split(/[/\\]/).at(-1)!;
}
