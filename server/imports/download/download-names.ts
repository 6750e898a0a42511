import { FORMAT_CAPABILITIES } from "../../../common/format-capabilities.ts";
import { containsCredential, pathHoldsCredential } from "../../../common/import-contract-values.ts";
import { addressWithoutSecrets } from "../../core/diagnostic-redaction.ts";
import { cutText, shortenName } from "../../files/short-name.ts";

// What a download and the page that it comes from are called: on the disk, in the library and in records. The desktop
// process uses the same functions, so that a file is looked up under the name that it was saved under.

/** Models of the web's own formats stay outside: pages load them only to show them. */
const NOT_TAKEN = ["gltf", "glb", "dae"];

/** The models that are taken into the library when they are downloaded. */
export const MODEL_EXTENSIONS: ReadonlySet<string> = new Set(
  FORMAT_CAPABILITIES.filter(
    ({ assetType, extension }) => assetType === "3d_model" && !NOT_TAKEN.includes(extension),
  ).map(({ extension }) => `.${extension}`),
);

const MAX_FILENAME = { maxLength: 180, maxBytes: 240 };
const MAX_DISPLAY_NAME = 240;

/** The name of a downloaded file in the downloads folder. A name that was made here comes out as it went in. */
export function browserDownloadFilename(value: unknown): string {
  const name = withoutControlCharacters(value)
    .split(/[/\\]/)
    .at(-1)!
    .trim()
    .replace(/[<>:"|?*]/g, "_");
  return shortenName(name, MAX_FILENAME);
}

/** A text for everybody to read; the fallback when there is none, or when it holds what lets somebody in. */
export function safeText(value: unknown, fallback: string, maxLength = MAX_DISPLAY_NAME): string {
  const text = cutText(withoutControlCharacters(value).trim().replace(/\s+/g, " "), maxLength);
  return text && !containsCredential(text) ? text : fallback;
}

/** The address of a page or a file without what is meant for one visitor only; null when it is no address of the web. */
export function safeBrowserSourceUrl(value: unknown): string | null {
  const address = String(value ?? "");
  if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol)) return null;
  const url = new URL(addressWithoutSecrets(address));
  if (pathHoldsCredential(url.pathname)) url.pathname = "/";
  return url.href;
}

function withoutControlCharacters(value: unknown): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they belong in no name
  return String(value ?? "").replace(/[\u0000-\u001f]/g, "");
}
