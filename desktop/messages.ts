import { FOLDER_SETTING_ADVICE } from "../server/core/start-refusal.ts";

type Language = "en" | "zh";

/**
 * Answers the lookup of the desktop process's own texts, in the system's language: the page's choice isn't known before
 * there is a page. An unknown key is its own text.
 */
export function createMessages(systemLocale: string): (key: string) => string {
  const language: Language = systemLocale.toLowerCase().startsWith("zh") ? "zh" : "en";
  const texts = new Map(Object.entries(MAIN_STRINGS));
  return (key) => texts.get(key)?.[language] ?? key;
}

const MAIN_STRINGS: Record<string, Record<Language, string>> = {
  windowTitle: { en: "Plivora Model Library", zh: "Plivora 模型库" },

  startupIdentityTitle: { en: "Plivora startup stopped", zh: "Plivora 启动已停止" },
  startupIdentityError: {
    en: "Startup stopped. Share the safe diagnostic codes below to identify the cause; do not repeatedly launch or terminate unknown processes.",
    zh: "启动已停止。请提供下方的安全诊断代码以便确定原因；不要反复启动，也不要结束来历不明的进程。",
  },
  startup_BUILD: {
    en: "Build consistency verification failed. Use a verified installer.",
    zh: "构建一致性校验未通过。请使用经过验证的安装程序。",
  },
  startup_IDENTITY: {
    en: "This launch did not verify its service identity. No existing service was reused.",
    zh: "本次启动未能验证其服务身份，没有复用任何已有服务。",
  },
  startup_PORT_OCCUPIED: {
    en: "The startup port has a listener; its owning application has not been identified.",
    zh: "启动端口已有程序在监听，尚未确定它属于哪个应用。",
  },
  startup_PORT_UNKNOWN: {
    en: "The startup port state could not be confirmed.",
    zh: "无法确认启动端口的状态。",
  },
  startup_ENVIRONMENT: {
    en: "The desktop launch environment configuration is unsupported.",
    zh: "不支持当前的桌面启动环境配置。",
  },
  startup_SINGLE_INSTANCE: {
    en: "The single-instance lock was not acquired. Startup did not continue.",
    zh: "未能取得单实例锁，启动没有继续。",
  },
  startup_SETTINGS_UNREADABLE: {
    en: "config.json in the data folder can't be read, and may say where the library's files lie. Mend it, or move it away to start with the usual settings.",
    zh: "无法读取数据文件夹中的 config.json，而其中可能记录了模型库文件的位置。请修复它，或将它移走后以默认设置启动。",
  },
  startup_OTHER_STARTUP: {
    en: "Another startup error occurred; its cause has not been confirmed.",
    zh: "发生了其他启动错误，原因尚未确认。",
  },
  startup_DB_NEWER_THAN_APP_title: {
    en: "This library requires a newer Plivora",
    zh: "此模型库需要更新版本的 Plivora",
  },
  startup_DB_NEWER_THAN_APP: {
    en: "Open this library with the Plivora version that created it or a later version.",
    zh: "请使用创建此模型库的 Plivora 版本或更高版本打开它。",
  },
  startup_DB_INTEGRITY_FAILED_title: { en: "Library integrity check failed", zh: "模型库完整性检查未通过" },
  startup_DB_INTEGRITY_FAILED: {
    en: "Keep a copy of the entire data directory. If you have a known-good backup, follow the recovery instructions using the .db file in backups on a separate copy.",
    zh: "请保留整个数据目录的副本。如果有确认可用的备份，请在另一份副本上使用 backups 中的 .db 文件，按恢复说明操作。",
  },
  startup_DB_BACKUP_FAILED_title: {
    en: "The pre-upgrade library backup could not finish",
    zh: "升级前的模型库备份未能完成",
  },
  startup_DB_BACKUP_FAILED: {
    en: "The database upgrade has not started. Check free space on the data drive and write permissions for the backups directory, then restart.",
    zh: "数据库升级尚未开始。请检查数据所在磁盘的可用空间和 backups 目录的写入权限，然后重新启动。",
  },
  startupFolderSetting: FOLDER_SETTING_ADVICE,
  startupPortAdvice: {
    en: "If Plivora is still running, perhaps an earlier version: choose Quit in its tray menu, or close its window or terminal. Then start it again.",
    zh: "如果 Plivora（可能是旧版本）仍在运行：请在其托盘菜单中选择“退出”，或关闭它的窗口或终端，然后重新启动。",
  },
  startupOpenData: { en: "Open data folder", zh: "打开数据文件夹" },
  startupViewDiagnostic: { en: "View this startup record", zh: "查看本次启动记录" },
  startupClose: { en: "Close", zh: "关闭" },

  trayOpen: { en: "Open Plivora", zh: "打开 Plivora" },
  trayOpenBrowser: { en: "Open in Browser", zh: "在浏览器中打开" },
  trayRevokeBrowser: {
    en: "Revoke browser access (keep Bambu login)",
    zh: "撤销浏览器访问权限（保留 Bambu 登录）",
  },
  trayQuit: { en: "Quit", zh: "退出" },
  downloadDiagnostics: { en: "Web download diagnostics", zh: "网页下载诊断" },
  downloadDiagnosticsStart: {
    en: "Record current Thingiverse page (5 minutes)",
    zh: "记录当前 Thingiverse 页面（5 分钟）",
  },
  downloadDiagnosticsStop: { en: "Stop recording", zh: "停止记录" },
  downloadDiagnosticsView: { en: "View diagnostic results", zh: "查看诊断结果" },
  downloadDiagnosticsStarted: {
    en: "Recording started. Test one download on the current page, then stop recording and view the results.",
    zh: "已开始记录。请在当前页面测试一次下载，然后停止记录并查看结果。",
  },
  downloadDiagnosticsUnavailable: {
    en: "Recording did not start. Open a Thingiverse page first. Only one recording is allowed per application launch; existing results are retained.",
    zh: "未能开始记录。请先打开 Thingiverse 页面。每次启动应用只能记录一次，已有结果会保留。",
  },
  downloadDiagnosticsNotice: {
    en: "Only bounded request statuses and download events are recorded, without cookies, request content or login information. Unobserved does not mean absent.",
    zh: "只记录数量有限的请求状态和下载事件，不含 Cookie、请求内容或登录信息。未观察到不代表不存在。",
  },

  closeToTrayNotice: {
    en: "Plivora was minimized to the tray and is still running in the background. Change this in Settings → About → Close button.",
    zh: "Plivora 已最小化到托盘，仍在后台运行。可在“设置 → 关于 → 关闭按钮”中更改。",
  },
  quitUnfinishedTitle: { en: "Something isn't finished yet", zh: "还有未完成的工作" },
  quitUnfinishedMessage: {
    en: "If you quit now, a running import stops, and changes of products and texts that you haven't saved are lost. What has already been imported stays in the library.",
    zh: "现在退出会中断正在进行的导入，尚未保存的商品和文本修改也会丢失。已导入的内容会保留在模型库中。",
  },
  quitUnfinishedQuit: { en: "Quit", zh: "退出" },
  quitUnfinishedStay: { en: "Don't quit", zh: "不退出" },

  ctxOpenInSlicer: { en: "Open in Slicer", zh: "在切片软件中打开" },
  ctxShowInExplorer: {
    en: "Show in Explorer (drag to slicer)",
    zh: "在资源管理器中显示（可拖到切片软件）",
  },
  ctxSplit3mf: { en: "Split 3MF", zh: "拆分 3MF" },

  dialogChoosePluginFolder: {
    en: "Choose Plugin Folder (with manifest.json)",
    zh: "选择插件文件夹（含 manifest.json）",
  },
  dialogPluginFiles: { en: "Plivora Plugin", zh: "Plivora 插件" },
  dialogChooseImportFolder: {
    en: "Choose Import Folder (Ctrl+Click for multiple)",
    zh: "选择导入文件夹（按住 Ctrl 点击可多选）",
  },
  dialogChooseRelinkFolder: { en: "Choose the New Source Location", zh: "选择新的来源位置" },
  dialogChooseExportFolder: { en: "Choose Export Destination", zh: "选择导出位置" },

  ipcDenied: {
    en: "This operation is only available from the Plivora main window.",
    zh: "此操作只能在 Plivora 主窗口中使用。",
  },
  targetDenied: {
    en: "The target did not pass safety checks. No operation was performed.",
    zh: "目标未通过安全检查，没有执行任何操作。",
  },
  targetTitle: { en: "Confirm this file operation", zh: "确认此文件操作" },
  targetModel: {
    en: "Allow opening this model with slicing software? Permission is short-lived and limited to this window.",
    zh: "是否允许用切片软件打开此模型？许可仅在短时间内对本窗口有效。",
  },
  targetShow: {
    en: "Allow revealing this target in the file manager? Permission is short-lived and limited to this window.",
    zh: "是否允许在文件管理器中显示此目标？许可仅在短时间内对本窗口有效。",
  },
  targetDrag: {
    en: "Allow dragging this file out of the application? Permission is short-lived and limited to this window.",
    zh: "是否允许将此文件拖出应用？许可仅在短时间内对本窗口有效。",
  },
  targetArchive: {
    en: "Allow reading this archive and extracting the selected file? Permission is short-lived and limited to this window.",
    zh: "是否允许读取此压缩包并解压所选文件？许可仅在短时间内对本窗口有效。",
  },
  targetExtension: {
    en: "Allow loading or installing this extension and running its code? Permission covers only this directory, briefly in this window.",
    zh: "是否允许加载或安装此扩展并运行其代码？许可仅针对此目录，且仅在短时间内对本窗口有效。",
  },
  targetAllow: { en: "Allow", zh: "允许" },
  targetCancel: { en: "Cancel", zh: "取消" },

  pluginTrustTitle: {
    en: "Confirm application-code privilege for this plugin",
    zh: "确认授予此插件应用代码权限",
  },
  pluginTrustMessage: {
    en: "This plugin runs as application code and can access application data. Declared permissions are not strong isolation. Only approve a source you trust. Permission covers the exact content below for this application session.",
    zh: "此插件作为应用代码运行，可以访问应用数据。声明的权限并不是强隔离。请只批准您信任的来源。许可仅针对下列确切内容，并仅在本次应用会话中有效。",
  },
  pluginTrustIdentity: {
    en: "Plugin / Source / Directory / Version / Entry / Runtime / SHA-256",
    zh: "插件 / 来源 / 目录 / 版本 / 入口 / 运行方式 / SHA-256",
  },
};
