import { vi } from "vitest";
import type { Asset, HostApi, RemoteFile } from "../host-api.ts";
import { startPlugin } from "../host-stand-in.ts";

/** What the cloud answers to a path with its query: a record, or a status alone. What it doesn't know is a 404. */
type Cloud = (path: string, host: string) => object | number | undefined;

/** The plug-in with its drawer open, signed in to the global region, in a program that downloads whatever it is told to. */
export async function startDownloads({
  cloud = () => undefined,
  assets = [],
}: {
  cloud?: Cloud;
  assets?: Asset[];
} = {}) {
  const { plugin, host } = await startPlugin({ signedIn: ["global"] });
  const asked: string[] = [];
  host.outside.mockImplementation(async (url) => {
    const { host: name, pathname, search } = new URL(url);
    asked.push(pathname + search);
    const answer = cloud(pathname + search, name) ?? 404;
    return typeof answer === "number" ? { status: answer } : { body: answer };
  });
  const downloaded = (files: readonly RemoteFile[]) => files.map(({ id }) => ({ mediaId: id, downloaded: true }));
  const models = {
    search: async () => ({ models: assets }),
    get: async (id: string) => assets.find((asset) => asset.id === id)!,
    importRemote: vi.fn<HostApi["models"]["importRemote"]>(async ({ name, files }) => ({
      model: { id: "new", name, files: downloaded(files) },
    })),
    downloadRemoteFiles: vi.fn<HostApi["models"]["downloadRemoteFiles"]>(async (_id, files) => ({
      files: downloaded(files),
    })),
  };
  Object.assign(host.models, models);
  await plugin._open();
  const notices = () => host.ui.notify.mock.calls.map(([message, type]) => `${type}: ${message}`);
  return { plugin, models, asked, notices };
}
