import type { IAssetTypePlugin } from "./asset-type-plugin.ts";

const OFFICE = "application/vnd.openxmlformats-officedocument";

/** id, display name, icon, asset type, extensions, MIME prefixes, preview adapters, analysis workers */
const BUILTINS: [string, string, string, string, string, string[], string[], string[]][] = [
  [
    "builtin.3d",
    "3D 模型",
    "cube",
    "3d_model",
    "stl 3mf obj step stp igs iges amf ply f3d fcstd gltf glb dae gcode gco dxf 3dm plt fbx 3ds usd usda usdc usdz blend sldprt sldasm jt x_t x_b sat sab ipt iam prt",
    ["model/stl", "model/3mf", "model/obj", "model/gltf"],
    ["stl", "3mf", "obj", "gltf"],
    ["stl", "3mf", "obj"],
  ],
  [
    "builtin.image",
    "图片",
    "image",
    "image",
    "png jpg jpeg gif webp svg bmp tiff tif heic avif psd psb exr",
    ["image/"],
    ["image"],
    ["image"],
  ],
  ["builtin.video", "视频", "video", "video", "mp4 mov avi webm mkv m4v", ["video/"], ["video"], ["video"]],
  ["builtin.audio", "音频", "audio", "audio", "mp3 wav ogg flac aac m4a", ["audio/"], ["audio"], ["audio"]],
  [
    "builtin.document",
    "文档",
    "document",
    "document",
    "pdf doc docx txt rtf md odt pages pptx ppt epub",
    ["application/pdf", "text/", "application/msword", `${OFFICE}.wordprocessing`, `${OFFICE}.presentationml`],
    ["pdf", "text"],
    ["document"],
  ],
  [
    "builtin.spreadsheet",
    "表格",
    "table",
    "spreadsheet",
    "xlsx xls csv ods numbers",
    [
      `${OFFICE}.spreadsheetml`,
      "application/vnd.ms-excel",
      "text/csv",
      "application/vnd.oasis.opendocument.spreadsheet",
    ],
    ["csv", "spreadsheet"],
    ["document"],
  ],
  [
    "builtin.archive",
    "压缩包",
    "archive",
    "archive",
    "zip 7z rar tar gz bz2 xz zst",
    ["application/zip", "application/x-7z-compressed", "application/vnd.rar", "application/x-tar", "application/gzip"],
    ["archive"],
    ["archive"],
  ],
  ["builtin.font", "字体", "font", "font", "ttf otf woff woff2", ["font/"], [], []],
  [
    "builtin.data",
    "结构化数据",
    "data",
    "data",
    "json xml yaml yml toml ini",
    ["application/json", "application/xml", "text/xml", "text/yaml"],
    ["text"],
    [],
  ],
  [
    "builtin.ai",
    "AI 模型权重",
    "brain",
    "ai_asset",
    "safetensors gguf ckpt pt pth onnx",
    ["application/octet-stream"],
    [],
    ["ai_asset"],
  ],
];

export const BUILTIN_ASSET_TYPE_PLUGINS: IAssetTypePlugin[] = BUILTINS.map(
  ([id, name, icon, assetType, extensionList, mimeTypes, previewAdapters, analysisWorkers]) => {
    const extensions = extensionList.split(" ");
    return {
      id,
      name,
      label: name,
      icon,
      assetTypes: [assetType],
      extensions,
      mimeTypes,
      previewAdapters,
      analysisWorkers,
      detect: assetType === "ai_asset" ? byExtensionAlone(extensions) : byExtensionOrMime(extensions, mimeTypes),
    };
  },
);

const extensionOf = (filename: string) => filename.slice(filename.lastIndexOf(".") + 1).toLowerCase();

function byExtensionOrMime(extensions: string[], mimePrefixes: string[]) {
  return (filename: string, mimeType: string): number => {
    if (extensions.includes(extensionOf(filename))) return 0.9;
    return mimeType && mimePrefixes.some((prefix) => mimeType.startsWith(prefix)) ? 0.85 : 0;
  };
}

/** Model weights travel as plain bytes, a MIME type that says nothing. */
function byExtensionAlone(extensions: string[]) {
  return (filename: string): number => (extensions.includes(extensionOf(filename)) ? 0.95 : 0);
}
