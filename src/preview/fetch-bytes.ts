/** The content of a file that is to be previewed. */
export async function fetchBytes(url: string, signal?: AbortSignal): Promise<ArrayBuffer> {
  const response = await fetch(url, { signal });
  if (!response.ok) throw new Error(`fetch failed: ${response.status}`);
  return response.arrayBuffer();
}
