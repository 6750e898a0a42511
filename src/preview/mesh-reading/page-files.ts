/** Sent to the page together with a port, on which the file's bytes come back, or null. */
export interface FileWish {
  wanted: string;
}

/** Has the page fetch a further file for this worker: the desktop window's server answers no worker. */
export function fetchByPage(address: string): Promise<ArrayBuffer> {
  const { port1, port2 } = new MessageChannel();
  postMessage({ wanted: address } satisfies FileWish, { transfer: [port2] });
  return new Promise((resolve, reject) => {
    port1.onmessage = ({ data }: MessageEvent<ArrayBuffer | null>) => {
      port1.close();
      if (data) resolve(data);
      else reject(new Error(`fetch failed: ${address}`));
    };
  });
}
