/**
 * What the page remembers between two starts. A browser may refuse its storage at any time; then nothing is
 * remembered, and every reader falls back to its default.
 */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** The stored JSON value; null when there is none or when it can't be read. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? "null");
  } catch {
    return null;
  }
}

export function writeStored(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    // see above
  }
}

export function writeStoredJson(key: string, value: unknown): void {
  writeStored(key, JSON.stringify(value));
}

export function removeStored(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // see above
  }
}
