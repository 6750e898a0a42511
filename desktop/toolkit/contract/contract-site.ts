import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";

interface SeenRequest {
  path: string;
  token: string | undefined;
}

/** "/save" takes its time. */
const SAVING_MS = 300;

export type ContractSite = Awaited<ReturnType<typeof openContractSite>>;

/** A site for one window: each of its pages runs the script of the test and tells the site what came out. */
export async function openContractSite() {
  const files = new Map<string, string>();
  let requests: SeenRequest[] = [];
  let takeResult: (result: unknown) => void = () => {};
  const server = createServer((req, res) => void answer(req, res));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { origin, run, files, requests: () => requests, stop };

  /**
   * `script` is the body of an async function, which `show` opens in the window by the address that it gets; answers
   * what the function returns. Whatever else the page needs lies in `files`.
   */
  async function run(script: string, show: (address: string) => Promise<void>, path = "/"): Promise<unknown> {
    requests = [];
    const result = new Promise((resolve) => {
      takeResult = resolve;
    });
    files.set(path, '<title>Test</title><body style="height: 90vh"><script src="/script.js"></script>');
    files.set(
      "/script.js",
      `(async () => { ${script} })()
        .catch((error) => String(error))
        .then((result) => fetch("${origin}/result", { method: "POST", body: JSON.stringify(result ?? null) }));`,
    );
    await show(origin + path);
    return result;
  }

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const path = req.url!;
    if (path === "/save") await wait(SAVING_MS);
    if (path === "/result") takeResult(JSON.parse(await text(req)));
    else requests.push({ path, token: req.headers["x-local-token"] as string | undefined });
    res.setHeader("Access-Control-Allow-Origin", "*");
    res.setHeader("Content-Type", path.endsWith(".js") ? "text/javascript" : "text/html");
    res.writeHead(files.has(path) ? 200 : 404).end(files.get(path));
  }

  async function stop(): Promise<void> {
    server.closeAllConnections();
    server.close();
    await once(server, "close");
  }
}
