/** Keeps finished answers; those that were not asked for the longest go first when they are too many or too large. */
export function createPayloadCache({ maxBytes, maxEntries }: { maxBytes: number; maxEntries: number }) {
  // A map keeps the order of insertion: the entry used last stands at the end.
  const payloads = new Map<string, Uint8Array>();
  let bytes = 0;
  return {
    get bytes() {
      return bytes;
    },
    get,
    set,
    clear,
  };

  function get(key: string): Uint8Array | undefined {
    const payload = payloads.get(key);
    if (payload) {
      payloads.delete(key);
      payloads.set(key, payload);
    }
    return payload;
  }

  function set(key: string, payload: Uint8Array): void {
    if (payload.length > maxBytes) return;
    drop(key);
    payloads.set(key, payload);
    bytes += payload.length;
    for (const oldest of payloads.keys()) {
      if (bytes <= maxBytes && payloads.size <= maxEntries) break;
      drop(oldest);
    }
  }

  function drop(key: string): void {
    bytes -= payloads.get(key)?.length ?? 0;
    payloads.delete(key);
  }

  function clear(): void {
    payloads.clear();
    bytes = 0;
  }
}
