import { translate } from "../shell/i18n.ts";

/** Without the desktop, files travel inside a JSON request, which holds no more than this. */
const browserFallbackLimit = 10 * 1024 * 1024;

/** A file as the server's import takes it. */
export interface EncodedFile {
  filename: string;
  data: string;
}

export function fileToBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(reader.error);
    reader.onload = () => resolve(String(reader.result).split(",")[1] ?? "");
    reader.readAsDataURL(file);
  });
}

/** Throws what the user is told when the files are too large for this way. */
export async function encodeFiles(files: readonly File[]): Promise<EncodedFile[]> {
  const tooLarge = browserLimitMessage(files);
  if (tooLarge) throw new Error(tooLarge);
  return Promise.all(files.map(async (file) => ({ filename: file.name, data: await fileToBase64(file) })));
}

export function browserLimitMessage(files: readonly File[]): string | null {
  const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
  return totalBytes > browserFallbackLimit ? translate("importUi.browserFallbackTooLarge", files[0]?.name ?? "") : null;
}
