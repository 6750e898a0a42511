import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Where an import comes from: the Add menu, what was recognized, the Eagle migration and watched folders. */
export const importSources = {
  "importMenu.files": ["Import Files", "导入文件"],
  "importMenu.filesHint": ["STL, 3MF, images, documents and more", "STL、3MF、图片、文档等"],
  "importMenu.folder": ["Import Folder", "导入文件夹"],
  "importMenu.folderHint": ["Scan nested project folders safely", "安全扫描多层项目文件夹"],
  "importMenu.productPack": ["Import ProductPack", "导入 ProductPack"],
  "importMenu.productPackHint": ["Restore product fields and media", "还原商品字段和媒体"],
  "importMenu.eagle": ["Migrate Eagle Library", "迁移 Eagle 资源库"],
  "importMenu.eagleHint": ["Choose an Eagle .library folder", "选择 Eagle 的 .library 文件夹"],
  "importMenu.clipboard": ["Paste from Clipboard", "从剪贴板粘贴"],
  "importMenu.clipboardHint": ["Copy files, then press Ctrl+V", "复制文件后按 Ctrl+V"],
  "importMenu.history": ["Import History", "导入历史"],
  "importMenu.historyHint": ["Review previous import runs", "查看以往的导入"],
  "importMenu.chooseFilesPrompt": ["Choose the files you want to import.", "请选择要导入的文件。"],
  "importMenu.chooseFolderPrompt": ["Choose a folder to scan.", "请选择要扫描的文件夹。"],
  "importMenu.chooseProductPackPrompt": ["Choose a .productpack file.", "请选择 .productpack 文件。"],
  "importMenu.chooseEaglePrompt": [
    "Choose an Eagle library ending in .library.",
    "请选择以 .library 结尾的 Eagle 资源库。",
  ],
  "importMenu.pastePrompt": [
    "Press Ctrl+V in this window to paste copied files.",
    "在此窗口按 Ctrl+V 即可粘贴已复制的文件。",
  ],

  "importMenu.historyDescription": ["Recent local import runs and their results.", "最近的本地导入及其结果。"],
  "importMenu.historyLoading": ["Loading import history…", "正在加载导入历史…"],
  "importMenu.historyEmpty": ["No imports yet.", "还没有导入记录。"],
  "importMenu.historyFailed": [
    (reason: string) => `Could not load import history: ${reason}`,
    (reason: string) => `无法加载导入历史：${reason}`,
  ],
  "importMenu.historyProgress": [
    (processed: Count, total: Count) => `${grouped(processed)}/${grouped(total)} items`,
    (processed: Count, total: Count) => `${grouped(processed)}/${grouped(total)} 项`,
  ],
  "importMenu.status.queued": ["Queued", "排队中"],
  "importMenu.status.running": ["Running", "进行中"],
  "importMenu.status.paused": ["Paused", "已暂停"],
  "importMenu.status.completed": ["Completed", "已完成"],
  "importMenu.status.cancelled": ["Cancelled", "已取消"],
  "importMenu.status.failed": ["Failed", "失败"],
  "importMenu.statusWithFailed": [
    (status: string, count: Count) => `${status}, ${grouped(count)} failed`,
    (status: string, count: Count) => `${status}，${grouped(count)} 个失败`,
  ],
  "importMenu.statusWithReview": [
    (status: string, count: Count) => `${status}, ${counted(count, "needs", "need")} review`,
    (status: string, count: Count) => `${status}，${grouped(count)} 个待确认`,
  ],
  "importMenu.entrypoint.file-upload": ["File import", "文件导入"],
  "importMenu.entrypoint.mixed-local": ["Files and folders import", "文件和文件夹导入"],
  "importMenu.entrypoint.folder-scan": ["Folder import", "文件夹导入"],
  "importMenu.entrypoint.eagle-library": ["Eagle migration", "Eagle 迁移"],
  "importMenu.entrypoint.productpack": ["ProductPack import", "ProductPack 导入"],
  "importMenu.entrypoint.remote-plugin": ["Plugin remote import", "插件远程导入"],
  "importMenu.entrypoint.browser-download": ["Browser import", "浏览器导入"],
  "importMenu.entrypoint.platform-grab": ["Platform capture", "平台采集"],
  "importMenu.entrypoint.makerworld-legacy": ["MakerWorld import", "MakerWorld 导入"],
  "importMenu.entrypoint.migration": ["Library migration", "素材库迁移"],

  "importA11y.sourceTabs": ["Import source", "导入来源"],

  "importDetection.checking": ["Recognizing selected folders…", "正在识别所选文件夹…"],
  "importDetection.recognized": ["Automatically recognized:", "已自动识别："],
  "importDetection.notRecognized": ["Cannot import:", "无法导入："],
  "importDetection.failed": [
    (reason: string) => `Source recognition failed: ${reason}`,
    (reason: string) => `来源识别失败：${reason}`,
  ],
  "importDetection.files": [
    (count: Count) => counted(count, "regular file"),
    (count: Count) => `${grouped(count)} 个普通文件`,
  ],
  "importDetection.archives": [
    (count: Count) => counted(count, "archive"),
    (count: Count) => `${grouped(count)} 个压缩包`,
  ],
  "importDetection.productpacks": [
    (count: Count) => counted(count, "ProductPack"),
    (count: Count) => `${grouped(count)} 个 ProductPack`,
  ],
  "importDetection.fileMixed": [
    (regular: Count, archives: Count, productPacks: Count) =>
      `mixed selection (${grouped(regular)} regular, ${grouped(archives)} archive, ${grouped(productPacks)} ProductPack)`,
    (regular: Count, archives: Count, productPacks: Count) =>
      `混合选择（普通文件 ${grouped(regular)}、压缩包 ${grouped(archives)}、ProductPack ${grouped(productPacks)}）`,
  ],
  "importDetection.folders": [
    (count: Count) => counted(count, "regular folder"),
    (count: Count) => `${grouped(count)} 个普通文件夹`,
  ],
  "importDetection.eagleLibraries": [
    (count: Count) => counted(count, "Eagle Library", "Eagle Libraries"),
    (count: Count) => `${grouped(count)} 个 Eagle 资源库`,
  ],
  "importDetection.invalidFolders": [
    (count: Count) => counted(count, "missing or inaccessible folder"),
    (count: Count) => `${grouped(count)} 个不存在或无法访问的文件夹`,
  ],
  "importDetection.folderMixed": [
    (regular: Count, eagle: Count, invalid: Count) =>
      `mixed folders (${grouped(regular)} regular, ${grouped(eagle)} Eagle, ${grouped(invalid)} invalid)`,
    (regular: Count, eagle: Count, invalid: Count) =>
      `混合文件夹（普通 ${grouped(regular)}、Eagle ${grouped(eagle)}、无效 ${grouped(invalid)}）`,
  ],

  "eagleMigration.experimentalTitle": ["Eagle migration is experimental", "Eagle 迁移是实验性功能"],
  "eagleMigration.experimentalBody": [
    "Back up or copy your Eagle library and migrate the copy. Plivora does not modify the source, but large real-world libraries have not completed public-release validation.",
    "请先备份或复制 Eagle 资源库，再迁移副本。Plivora 不会修改源资源库，但大型真实资源库尚未完成正式发布前的验证。",
  ],
  "eagleMigration.experimentalContinue": ["Choose a copy", "选择副本"],
  "eagleMigration.expectedLibrary": [
    "Choose an Eagle .library here. Use Import Folder for an ordinary folder.",
    "此处请选择 Eagle 的 .library。普通文件夹请使用“导入文件夹”。",
  ],
  "eagleMigration.noticeTitle": ["Eagle migration — copy only", "Eagle 迁移：仅复制"],
  "eagleMigration.noticeBody": [
    "Plivora copies supported files and metadata into a new managed collection. It never changes, moves, or deletes the original Eagle library.",
    "Plivora 会将支持的文件和元数据复制到新的项目中，绝不更改、移动或删除原 Eagle 资源库。",
  ],
  "eagleMigration.preflightTitle": ["Review Eagle Migration Plan", "确认 Eagle 迁移计划"],
  "eagleMigration.preflightHint": [
    "This is a dedicated migration preview. Nothing is written before confirmation, and the original Eagle library always remains unchanged.",
    "这是专用的迁移预览。确认之前不会写入任何内容，原 Eagle 资源库始终保持不变。",
  ],

  "watchFolders.menu": ["Watch Folders", "监视文件夹"],
  "watchFolders.menuHint": [
    "Import new files automatically without changing the source",
    "自动导入新文件，不改动源文件",
  ],
  "watchFolders.title": ["Watch Folders", "监视文件夹"],
  "watchFolders.description": [
    "Plivora copies stable new or changed files into your library. It never moves or deletes source files.",
    "Plivora 会将写入完成的新文件或已更改的文件复制到素材库，绝不移动或删除源文件。",
  ],
  "watchFolders.safety": [
    "Local only · Copy mode · No source deletion · Imports wait until files stop changing",
    "仅限本地 · 复制模式 · 不删除源文件 · 文件停止变化后才导入",
  ],
  "watchFolders.emptyTitle": ["No watched folders yet", "还没有监视的文件夹"],
  "watchFolders.emptyBody": [
    "Choose an asset folder. New or changed files will enter the existing import workflow automatically.",
    "选择一个素材文件夹，其中新增或更改的文件会自动进入导入流程。",
  ],
  "watchFolders.unnamed": ["Unnamed folder", "未命名文件夹"],
  "watchFolders.status.watching": ["Watching", "监视中"],
  "watchFolders.status.settling": ["Waiting for writes to finish", "等待写入完成"],
  "watchFolders.status.importing": ["Importing", "导入中"],
  "watchFolders.status.paused": ["Paused", "已暂停"],
  "watchFolders.status.error": ["Needs attention", "需要处理"],
  "watchFolders.add": ["Choose Folder to Watch", "选择要监视的文件夹"],
  "watchFolders.added": [(folder: string) => `Watching “${folder}”`, (folder: string) => `正在监视“${folder}”`],
  "watchFolders.addFailed": [
    (reason: string) => `Could not add watched folder: ${reason}`,
    (reason: string) => `无法添加监视文件夹：${reason}`,
  ],
  "watchFolders.pause": ["Pause", "暂停"],
  "watchFolders.resume": ["Resume", "继续"],
  "watchFolders.remove": ["Remove", "移除"],
  "watchFolders.removeTitle": ["Stop watching this folder?", "停止监视此文件夹？"],
  "watchFolders.removeBody": [
    (folder: string) => `Plivora will stop watching “${folder}”. Imported assets and source files will remain.`,
    (folder: string) => `Plivora 将停止监视“${folder}”。已导入的素材和源文件都会保留。`,
  ],
  "watchFolders.removed": [
    (folder: string) => `Stopped watching “${folder}”; source files were not changed`,
    (folder: string) => `已停止监视“${folder}”，源文件未改动`,
  ],
  "watchFolders.loadFailed": [
    (reason: string) => `Could not load watched folders: ${reason}`,
    (reason: string) => `无法加载监视文件夹：${reason}`,
  ],
  "watchFolders.actionFailed": [
    (reason: string) => `Action failed: ${reason}`,
    (reason: string) => `操作失败：${reason}`,
  ],
} satisfies Texts;
