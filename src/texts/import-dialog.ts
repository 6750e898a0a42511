import { type Count, counted, grouped, ifGiven, type Texts } from "./wording.ts";

/** Choosing, dropping and pasting what to import, and the notices until it is in the library. */
export const importDialog = {
  // import dialog
  "modal.none": ["None", "无"],
  "modal.networkError": ["Network error", "网络错误"],
  "modal.selectedFilesCount": [
    (count: Count) => `Selected ${counted(count, "file")}`,
    (count: Count) => `已选择 ${grouped(count)} 个文件`,
  ],
  "modal.selectedProductPackFilesCount": [
    (productPacks: Count, files: number) =>
      `Selected ${counted(productPacks, "product pack")}${files ? ` and ${counted(files, "file")}` : ""}`,
    (productPacks: Count, files: number) =>
      `已选择 ${grouped(productPacks)} 个商品包${files ? `和 ${grouped(files)} 个文件` : ""}`,
  ],
  "modal.fileTooLarge": [
    (file: string, megabytes: Count) => `${file} is too large (${megabytes} MB). Choose a smaller file.`,
    (file: string, megabytes: Count) => `${file} 过大（${megabytes} MB），请选择较小的文件。`,
  ],
  "modal.ambiguityConfirmTitle": ["Folder grouping may be wrong", "文件夹分组可能有误"],
  "modal.ambiguityConfirmBody": [
    "Import as currently grouped? If this folder is a single project, cancel and choose its parent folder.",
    "按当前分组导入吗？如果此文件夹是单个项目，请取消并选择它的上一级文件夹。",
  ],
  "modal.ambiguityReasonRootFile": [
    "The selected folder has 3D model files directly at its top level — you may have picked a single project's own folder instead of a parent directory containing multiple projects.",
    "所选文件夹的顶层直接包含 3D 模型文件，你选的可能是单个项目的文件夹，而不是包含多个项目的上级目录。",
  ],
  "modal.ambiguityReasonGenericSubfolders": [
    (names: string) =>
      `Some subfolders have general names (${names}) — they may be parts of one project instead of projects of their own.`,
    (names: string) => `部分子文件夹使用通用名称（${names}），它们可能属于同一个项目，而不是各自独立的项目。`,
  ],
  "modal.ambiguityProceedBtn": ["Import Anyway", "仍然导入"],
  "modal.ambiguitySkipped": [
    "Skipped (grouping may be wrong, cancelled by user)",
    "已跳过（分组可能有误，用户已取消）",
  ],

  // import from a model page
  "modal.recognizing": ["Recognizing…", "识别中…"],
  "modal.recognized": ["Recognized", "已识别"],
  "modal.recognizedClickDownload": [
    "Recognized. Click “Save and download” to add it to the library.",
    "已识别，点击“保存并下载”即可入库。",
  ],
  "modal.stlDetected": ["STL file found", "检测到 STL 文件"],
  "modal.coverTitleFetched": ["Cover and title found", "已获取封面和标题"],
  "modal.mwCoverFetchedHint": [
    "Cover and title found on MakerWorld. Sign in there to download the files.",
    "已从 MakerWorld 获取封面和标题，登录后即可下载文件。",
  ],
  "modal.mwPreviewInfo": [
    (files: Count, images: Count) => `${counted(files, "file")} · ${counted(images, "image")}`,
    (files: Count, images: Count) => `${grouped(files)} 个文件 · ${grouped(images)} 张图片`,
  ],
  "modal.collectAndDownloadBtn": ["Save and download", "保存并下载"],
  "modal.downloading": ["Downloading…", "下载中…"],
  "modal.downloadingFilesWait": ["Downloading the files. This may take a while.", "正在下载文件，可能需要一些时间。"],
  "modal.addedDownloadedCount": [
    (count: Count) => `Added, ${counted(count, "file")} downloaded`,
    (count: Count) => `已添加，下载了 ${grouped(count)} 个文件`,
  ],
  "modal.doneShort": ["Done", "完成"],

  // button for other browsers
  "modal.bookmarklet.saveToLibrary": ["Save to Plivora", "保存到 Plivora"],
  "modal.bookmarklet.added": [
    (name: string) => `Saved to Plivora: ${name}`,
    (name: string) => `已保存到 Plivora：${name}`,
  ],
  "modal.bookmarklet.failed": ["The model couldn't be saved. Please try again.", "模型保存失败，请重试。"],
  "modal.bookmarklet.loginFirst": ["Sign in to MakerWorld first.", "请先登录 MakerWorld。"],
  "modal.bookmarklet.serverNotRunning": [
    "Plivora isn't running. Start it, then try again.",
    "Plivora 未运行，请启动后重试。",
  ],
  "modal.bookmarklet.wrongPage": ["Open a MakerWorld model page first.", "请先打开 MakerWorld 的模型页面。"],

  // dropping and pasting
  "importUi.dropHintFiles": ["Drop to import files / product packs", "松开即可导入文件 / 商品包"],
  "importUi.dropHintFilesToCollection": [
    (project: string) => `Drop to import into “${project}”`,
    (project: string) => `松开即可导入到“${project}”`,
  ],
  "importUi.dropHintFolder": ["Drop to scan this folder", "松开即可扫描此文件夹"],
  "importUi.dropHintFolderToCollection": [
    (project: string) => `Drop to scan into “${project}”`,
    (project: string) => `松开即可扫描到“${project}”`,
  ],
  "importUi.currentCollection": ["Current collection", "当前项目"],
  "importUi.directoryPathUnavailable": [
    "The folder's path can't be read. Choose the folder from the Add menu instead.",
    "无法读取该文件夹的路径，请从“添加”菜单选择文件夹。",
  ],
  "importUi.pastePlainTextIgnored": [
    "This is plain text. Copy files or folders in File Explorer, then press Ctrl+V.",
    "这是纯文本。请在文件资源管理器中复制文件或文件夹，然后按 Ctrl+V。",
  ],
  "importUi.pastePathTextUnsupported": [
    "Some entries are path text and cannot be read safely. Copy the files or folders directly in File Explorer.",
    "部分内容是路径文本，无法安全读取。请直接在文件资源管理器中复制文件或文件夹。",
  ],
  "importUi.pasteNoReadableFiles": [
    "The clipboard does not contain readable files or folders.",
    "剪贴板中没有可读取的文件或文件夹。",
  ],

  // why something isn't imported
  "importUi.localPermissionExpired": [
    "File access expired. Select the files again.",
    "文件访问权限已过期，请重新选择文件。",
  ],
  "importUi.browserFallbackTooLarge": [
    (file: string) =>
      `${file || "The selected files"} exceeds the 10 MB safety limit in browser preview mode. Use the Plivora desktop app for large imports.`,
    (file: string) => `${file || "所选文件"}超过浏览器预览模式的 10 MB 安全上限。大文件请使用 Plivora 桌面版导入。`,
  ],
  "importUi.readFailedHint": ["Failed to read file — please try again", "文件读取失败，请重试"],
  "importUi.fileTooLargeSkipped": [
    (file: string, megabytes: Count) => `${file} is too large (${megabytes}MB), skipped`,
    (file: string, megabytes: Count) => `${file} 过大（${megabytes}MB），已跳过`,
  ],
  "importUi.allFilesDuplicate": [
    (count: Count) =>
      `The ${counted(count, "selected file already exists, so no duplicate was", "selected files already exist, so no duplicates were")} created. Search by file name to open the existing asset.`,
    (count: Count) => `所选的 ${grouped(count)} 个文件均已存在，未创建重复素材。可按文件名搜索并打开已有素材。`,
  ],
  "importUi.folderImportAlreadyRunning": [
    "A folder import is already running — wait for it to finish before dropping another",
    "已有文件夹正在导入，请等它完成后再拖入下一个",
  ],
  "importUi.mixedEagleSeparate": [
    "Use the dedicated Eagle migration entry for Eagle Libraries. Import them separately from regular files.",
    "Eagle 资源库请使用专门的 Eagle 迁移入口，与普通文件分开导入。",
  ],
  "importUi.executionFailedNextStep": [
    (reason: string) =>
      `Import did not finish: ${reason}. Go back, check the source and free disk space, then retry. If it still fails, export diagnostics from Import History.`,
    (reason: string) =>
      `导入未完成：${reason}。请返回检查来源和磁盘空间后重试；如果仍然失败，请在“导入历史”中导出诊断信息。`,
  ],

  // progress and results
  "importUi.importingFilesHint": [
    (count: Count) => `Importing ${counted(count, "file")}…`,
    (count: Count) => `正在导入 ${grouped(count)} 个文件…`,
  ],
  "importUi.importingProgress": [
    (name: string, done: Count, total: Count) => `Importing: ${name} (${grouped(done)}/${grouped(total)})`,
    (name: string, done: Count, total: Count) => `正在导入：${name}（${grouped(done)}/${grouped(total)}）`,
  ],
  "importUi.successfullyImportedCount": [
    (count: Count) => `Imported ${counted(count, "file")}`,
    (count: Count) => `已导入 ${grouped(count)} 个文件`,
  ],
  "importUi.mixedStarting": ["Creating one import task…", "正在创建导入任务…"],
  "importUi.mixedProgress": [
    (source: Count, sources: Count, name: string) =>
      `Importing source ${grouped(source)}/${grouped(sources)}${ifGiven(": ", name)}`,
    (source: Count, sources: Count, name: string) =>
      `正在导入来源 ${grouped(source)}/${grouped(sources)}${ifGiven("：", name)}`,
  ],
  "importUi.batchUrlProgress": [
    (position: Count, total: Count, imported: Count, failed: Count) =>
      `Web address ${grouped(position)}/${grouped(total)} · ${grouped(imported)} imported · ${grouped(failed)} failed`,
    (position: Count, total: Count, imported: Count, failed: Count) =>
      `网址 ${grouped(position)}/${grouped(total)} · 已导入 ${grouped(imported)} · 失败 ${grouped(failed)}`,
  ],
  "importUi.batchUrlComplete": [
    (imported: Count, failed: Count) => `Done: ${grouped(imported)} imported, ${grouped(failed)} failed`,
    (imported: Count, failed: Count) => `完成：已导入 ${grouped(imported)} 个，失败 ${grouped(failed)} 个`,
  ],
  "importUi.eagleLibraryDetected": ["Eagle Library detected, importing…", "检测到 Eagle 资源库，正在导入…"],
  "importUi.eagleImportComplete": [
    (imported: Count, skipped: Count) =>
      `Eagle import complete: ${grouped(imported)} imported, ${grouped(skipped)} skipped`,
    (imported: Count, skipped: Count) => `Eagle 导入完成：已导入 ${grouped(imported)} 个，跳过 ${grouped(skipped)} 个`,
  ],
  "importUi.eagleImportFailedPrefix": ["Eagle import failed: ", "Eagle 导入失败："],

  // product packs
  "importUi.importingProductPack": [
    (file: string) => `Importing product pack: ${file}`,
    (file: string) => `正在导入商品包：${file}`,
  ],
  "importUi.productPackTooLarge": [
    (file: string, megabytes: Count) => `Product pack ${file} is too large (${megabytes}MB), skipped`,
    (file: string, megabytes: Count) => `商品包 ${file} 过大（${megabytes}MB），已跳过`,
  ],
  "importUi.productPackImported": [
    (name: string, images: Count, videos: Count, files: Count) =>
      `Product pack imported: ${name} (${counted(images, "image")}, ${counted(videos, "video")}, ${counted(files, "file")})`,
    (name: string, images: Count, videos: Count, files: Count) =>
      `商品包已导入：${name}（${grouped(images)} 张图片，${grouped(videos)} 个视频，${grouped(files)} 个文件）`,
  ],
  "importUi.productPackImportFailed": [
    (file: string, reason: string) => `Product pack import failed: ${file} - ${reason}`,
    (file: string, reason: string) => `商品包导入失败：${file} - ${reason}`,
  ],
  "importUi.productPackChecksumMismatch": [
    (entry: string) => `Checksum failed: ${entry} does not match checksums.json`,
    (entry: string) => `校验失败：${entry} 与 checksums.json 不一致`,
  ],
} satisfies Texts;
