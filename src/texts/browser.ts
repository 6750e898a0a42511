import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The built-in browser with its downloads and captures, and the search on model sites. */
export const browser = {
  "browserTabs.subtitle": ["3D Asset Browser", "3D 素材浏览器"],
  "browserTabs.newTabTitle": ["New Tab", "新标签页"],
  "browserTabs.closeTabTitle": ["Close (Ctrl+W)", "关闭 (Ctrl+W)"],
  "browserTabs.searchPlaceholder": ["Search or enter URL…", "搜索或输入网址…"],
  "browserTabs.searchBtn": ["Search", "搜索"],
  "browserTabs.desktopRequired": ["Open the web workspace in the desktop app.", "请在桌面版中打开网页工作区。"],
  "browserTabs.loadFailed": ["Page failed to load. Refresh to retry.", "页面加载失败，请刷新重试。"],
  "browserTabs.retryPage": ["Retry", "重试"],
  "browserTabs.backPage": ["Back", "后退"],
  "browserTabs.homePage": ["Home", "主页"],
  "browserTabs.siteVerificationRequired": [
    "The site requires browser verification before some resources can load. Complete verification on the site, then try the download manually. Your saved login and assets are retained.",
    "网站需要先完成浏览器验证才能加载部分资源。请在网站上完成验证，然后手动重试下载。已保存的登录和素材都会保留。",
  ],
  "browserTabs.siteResourceDenied": [
    "The site refused some resources (403). Images or downloads may be affected. Use Refresh above to reload the page, then try manually. No completed download is implied.",
    "网站拒绝了部分资源（403），图片或下载可能受影响。请用上方的“刷新”重新加载页面，再手动重试。这并不表示下载已完成。",
  ],

  "browserTabs.bookmarkAdded": ["Bookmark added", "书签已添加"],
  "browserTabs.deleteBookmarkTitle": ["Delete bookmark", "删除书签"],
  "browserTabs.deleteTitle": ["Delete", "删除"],

  // capture of the current page
  "browserTabs.captureBtn": ["Save link", "保存链接"],
  "browserTabs.capturing": ["Capturing…", "采集中…"],
  "browserTabs.noCurrentPageUrl": ["No current page URL", "当前页面没有网址"],
  "browserTabs.captureReused": ["Link already saved; no duplicate added", "链接已保存过，未重复添加"],
  "browserTabs.pageSavedToInbox": [
    "Link saved; model not downloaded. See Recent collections.",
    "链接已保存，模型未下载。请查看“最近采集”。",
  ],
  "browserTabs.captureFailedPrefix": ["Capture failed: ", "采集失败："],
  "browserTabs.done": ["Done", "完成"],
  "browserTabs.recentCollections": ["Recent collections", "最近采集"],
  "browserTabs.recentCollectionsHint": [
    "Shows the assets and links added in the last 7 days and clears the filters",
    "显示最近 7 天添加的素材和链接，并清除筛选条件",
  ],

  // files dropped on the toolbar
  "browserTabs.dropFiles": ["Drop files here", "将文件拖到此处"],
  "browserTabs.dropFilesHint": [
    "Files are copied; the originals stay where they are. Folders and duplicates ask for confirmation first.",
    "导入时只复制文件，原文件留在原处；文件夹和重复项会先请你确认。",
  ],

  // downloads
  "browserTabs.savingToLibrary": ["Saving to library…", "正在保存到素材库…"],
  "browserTabs.downloadedToast": [(file: string) => `Downloaded: ${file}`, (file: string) => `已下载：${file}`],
  "browserTabs.reusedToast": [
    (file: string) => `Already in library: ${file}`,
    (file: string) => `素材库中已有：${file}`,
  ],
  "browserTabs.downloadCancelled": ["Download cancelled.", "下载已取消。"],
  "browserTabs.downloadInterrupted": ["Download interrupted.", "下载已中断。"],
  "browserTabs.downloadImportFailed": [
    "Download finished, but it was not added to the library.",
    "下载已完成，但未能加入素材库。",
  ],
  "browserTabs.retryImport": ["Retry import", "重试导入"],
  "browserTabs.retryingImport": ["Retrying import…", "正在重试导入…"],
  "browserTabs.downloadReceipts": ["Finished downloads", "下载记录"],
  "browserTabs.downloadedBadge": [(file: string) => `${file} added`, (file: string) => `${file} 已添加`],
  "browserTabs.reusedBadge": [(file: string) => `${file} already exists`, (file: string) => `${file} 已存在`],
  "browserTabs.viewPreview": ["View preview in library", "在素材库中查看预览"],
  "browserTabs.returnToPage": ["Back to the web page", "返回网页"],
  "browserTabs.assetUnavailable": [
    "The asset can't be opened right now. Please try again.",
    "暂时无法打开该素材，请重试。",
  ],

  // search on model sites
  "platforms.searching": ["Searching…", "搜索中…"],
  "platforms.noResultsFound": ["No matching models found", "没有找到相关模型"],
  "platforms.resultsHeader": [
    (query: string, total: Count, page: Count, pages: Count) =>
      `"${query}" — ${counted(total, "result")} · Page ${grouped(page)}/${grouped(pages)}`,
    (query: string, total: Count, page: Count, pages: Count) =>
      `“${query}” — 共 ${grouped(total)} 个结果 · 第 ${grouped(page)}/${grouped(pages)} 页`,
  ],
  "platforms.selectTitle": ["Select", "选择"],
  "platforms.downloadToLibraryBtn": ["Download", "下载"],
  "platforms.inLibrary": ["In Library", "已入库"],
  "platforms.batchDownloadingProgress": [
    (done: Count, total: Count) => `Downloading ${grouped(done)}/${grouped(total)}…`,
    (done: Count, total: Count) => `下载中 ${grouped(done)}/${grouped(total)}…`,
  ],
  "platforms.tokenSavedPlaceholder": ["Saved securely", "已安全保存"],
} satisfies Texts;
