import { mainEntry } from "../../../common/main-file.ts";
import { iconSvg } from "../icons.ts";
import type { Asset } from "./library-records.ts";

/** These follow the look of a file, not the table of formats: an extension may have an icon without a preview. */
const ICONS_BY_EXTENSION: Readonly<Record<string, string>> = iconsByExtension({
  box: "stl 3mf obj ply gltf glb",
  image: "jpg jpeg png gif webp svg bmp",
  "file-text": "pdf txt",
  video: "mp4 webm mov mkv avi",
  music: "mp3 wav ogg flac aac m4a",
  "file-spreadsheet": "csv xlsx xls ods numbers",
});

const ICONS_BY_ASSET_TYPE: Readonly<Record<string, string>> = {
  document: "file-text",
  image: "image",
  video: "video",
  audio: "music",
  "3d_model": "box",
  spreadsheet: "file-spreadsheet",
  product: "tag",
};

const OTHER = "paperclip";

/** The markup of a file's icon. */
export function fileTypeIcon(name: string): string {
  return iconSvg(fileTypeIconName(name));
}

/** The markup of an asset's icon: its first file decides, else its type. */
export function assetTypeIcon(asset: Asset): string {
  return iconSvg(assetTypeIconName(asset));
}

export function fileTypeIconName(name: string): string {
  const extension = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  return Object.hasOwn(ICONS_BY_EXTENSION, extension) ? ICONS_BY_EXTENSION[extension]! : OTHER;
}

/** Its main file decides, which need not be the first: that is often a licence. Without files, its type does. */
export function assetTypeIconName({ files = [], assetType = "" }: Asset): string {
  const file = mainEntry(files) ?? files[0];
  if (file) return fileTypeIconName(file.name ?? "");
  return Object.hasOwn(ICONS_BY_ASSET_TYPE, assetType) ? ICONS_BY_ASSET_TYPE[assetType]! : OTHER;
}

function iconsByExtension(extensionsByIcon: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(extensionsByIcon).flatMap(([icon, extensions]) =>
      extensions.split(" ").map((extension) => [extension, icon]),
    ),
  );
}
