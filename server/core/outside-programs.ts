import { spawn } from "node:child_process";

/** The environment for programs that aren't ours: without the launch's write token and the user's keys. */
export function environmentForOutsidePrograms(): NodeJS.ProcessEnv {
  const isSecret = (name: string) => name === "PLIVORA_LOCAL_TOKEN" || /^PLIVORA_.*_API_KEY$/.test(name);
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !isSecret(name.toUpperCase())));
}

/** Shows an address in the browser that the user prefers. Without one nothing happens. */
export function openInBrowser(url: string): void {
  const [program, ...options] = BROWSER_STARTERS[process.platform] ?? ["xdg-open"];
  const started = spawn(program!, [...options, url], {
    env: environmentForOutsidePrograms(),
    detached: true,
    stdio: "ignore",
  });
  started.on("error", () => {}).unref();
}

const BROWSER_STARTERS: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: ["explorer.exe"],
  darwin: ["open"],
};
