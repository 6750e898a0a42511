import { hostname, networkInterfaces } from "node:os";

/** What the console shows once the server listens: where to find it, from here and from other computers. */
export function startBanner({ port, dataDir }: { port: number; dataDir: string }): string {
  const addresses = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
  const inNetwork = addresses.filter(({ family, internal }) => family === "IPv4" && !internal);
  const byName = `http://${hostname()}:${port}`;
  return [
    "╔══════════════════════════════════╗",
    "║    Plivora 3D Print Manager      ║",
    "╚══════════════════════════════════╝",
    `本机访问: http://localhost:${port}`,
    ...inNetwork.map(({ address }) => `局域网IP: http://${address}:${port}`),
    `局域网名: ${byName} ← 重启不变`,
    `局域网快捷方式下载: ${byName}/shortcut.url (局域网其他电脑下载此文件放桌面，点击即可进入)`,
    `数据目录: ${dataDir}`,
  ].join("\n");
}
