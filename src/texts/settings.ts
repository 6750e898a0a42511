import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Storage folder, the plugin center, and the results of a folder import. */
export const settings = {
  "settings.loading": ["Loading…", "加载中…"],
  "settings.loadFailedPrefix": ["Failed to load: ", "加载失败："],
  "settings.saveFailed": ["Save failed", "保存失败"],
  "settings.notRead": [
    (reason: string) =>
      `The stored settings couldn't be read, so they can't be changed now (${reason}). Close Settings, then open them again.`,
    (reason: string) => `无法读取已保存的设置，因此暂时不能修改（${reason}）。请关闭设置，然后重新打开。`,
  ],

  // storage folder and keys
  "settings.currentStorageDirPrefix": [
    (folder: string) => `Current storage directory: ${folder}`,
    (folder: string) => `当前存储目录：${folder}`,
  ],
  "settings.newDirPrefix": [
    (folder: string) => `New directory: ${folder} (takes effect after restart)`,
    (folder: string) => `新目录：${folder}（重启后生效）`,
  ],
  "settings.enterPath": ["Please enter a path", "请输入路径"],
  "settings.storageFolderUnsuitable": [
    "Choose a new or empty folder: Plivora treats everything in its storage folder as its own.",
    "请选择新建或空的文件夹：Plivora 会把存储文件夹中的所有内容都视为自己的文件。",
  ],
  "settings.storageDiskGone": [
    "The disk with the storage folder isn't connected. Connect it, then try again.",
    "存储文件夹所在的磁盘未连接。请连接后重试。",
  ],
  "settings.savedRestartHint": ["Saved — restart to take effect", "已保存，重启后生效"],
  "settings.mcpKeySetPlaceholder": ["Already set (leave blank to keep)", "已设置（留空则保持不变）"],
  "settings.mcpKeyGenPlaceholder": ["MCP API Key (leave blank to auto-generate)", "MCP API Key（留空则自动生成）"],

  // plugin center
  "settings.desktopOnly": [
    "Plugins can only be managed in the Plivora desktop app.",
    "只有 Plivora 桌面版才能管理插件。",
  ],
  "settings.pluginCenterHint": [
    "Review plugin source, permissions, and runtime state.",
    "查看插件的来源、权限和运行状态。",
  ],
  "settings.pluginDiscoverBtn": ["Check official plugins", "检查官方插件"],
  "settings.pluginRefresh": ["Refresh plugin list", "刷新插件列表"],
  "settings.pluginSearchPlaceholder": [
    "Search by plugin name, description, or keyword",
    "按插件名称、描述或关键词搜索",
  ],
  "settings.pluginCategoryFilter": ["Filter plugin categories", "筛选插件类别"],
  "settings.pluginAllCategories": ["All categories", "全部类别"],
  "settings.pluginCategoryAssetManagement": ["Asset management", "素材管理"],
  "settings.pluginCategoryMakerWorkflow": ["Maker workflow", "创客工作流"],
  "settings.pluginCategoryPlatformConnector": ["Platform connector", "平台连接"],
  "settings.pluginCategoryAutomation": ["Automation", "自动化"],
  "settings.pluginCategoryPreview": ["Preview and conversion", "预览与转换"],
  "settings.pluginCategoryAgent": ["Agent", "Agent"],
  "settings.pluginCategoryDeveloperTools": ["Developer tools", "开发者工具"],
  "settings.noRendererPlugins": ["No plugins installed", "未安装插件"],
  "settings.pluginNoMatchingPlugins": ["No matching plugins", "没有匹配的插件"],
  "settings.noExtensions": ["No extensions installed", "未安装扩展"],

  // a plugin's card
  "settings.state.active": ["Running", "运行中"],
  "settings.state.error": ["Error", "出错"],
  "settings.state.disabled": ["Disabled", "已停用"],
  "settings.state.unknown": ["Not loaded", "未加载"],
  "settings.state.pending": ["Waiting to start", "等待启动"],
  "settings.state.loading": ["Loading", "加载中"],
  "settings.pluginStateUnsynced": ["State not synced", "状态未同步"],
  "settings.pluginStateUnsyncedHint": [
    "Reporting this plugin's runtime state to the server failed; the state shown here may be stale (retrying automatically)",
    "未能将此插件的运行状态上报到服务器，此处显示的状态可能已过时（正在自动重试）",
  ],
  "settings.pluginReleaseUnavailable": ["Not available in this release", "此版本不提供"],
  "settings.pluginSourceBuiltin": ["Built-in", "内置"],
  "settings.pluginSourceUser": ["Installed", "已安装"],
  "settings.pluginSourceRemote": ["Official catalog", "官方目录"],
  "settings.pluginExperimental": ["Experimental", "实验性"],
  "settings.pluginFeatured": ["Featured", "推荐"],
  "settings.pluginVerified": ["Verified", "已验证"],
  "settings.pluginNoDescription": ["No description", "暂无描述"],
  "settings.pluginUnknownAuthor": ["Unknown author", "未知作者"],
  "settings.pluginDependencies": ["Dependencies", "依赖"],
  "settings.pluginPermissionCount": [
    (count: Count) => counted(count, "permission"),
    (count: Count) => `${grouped(count)} 项权限`,
  ],
  "settings.pluginActivationCount": [
    (count: Count) => counted(count, "activation event"),
    (count: Count) => `${grouped(count)} 个激活事件`,
  ],
  "settings.pluginMorePermissions": [
    (count: Count) => `+${grouped(count)} more`,
    (count: Count) => `另有 ${grouped(count)} 项`,
  ],
  "settings.pluginNoPermissions": ["No permissions declared", "未声明权限"],
  "settings.pluginPermissionsLabel": ["Permissions", "权限"],
  "settings.pluginDetails": ["View plugin details", "查看插件详情"],
  "settings.pluginDetailId": ["Plugin ID", "插件 ID"],
  "settings.pluginDetailEntry": ["Entry file", "入口文件"],
  "settings.pluginDetailActivation": ["Activation", "激活方式"],
  "settings.pluginDetailLicense": ["License", "许可证"],
  "settings.pluginDetailHomepage": ["Homepage", "主页"],
  "settings.pluginDetailRepository": ["Repository", "代码仓库"],
  "settings.pluginNone": ["None", "无"],
  "settings.pluginLastError": ["Last error", "最近一次错误"],

  // turning plugins on and off
  "settings.enableBtn": ["Enable", "启用"],
  "settings.enabling": ["Enabling…", "启用中…"],
  "settings.disableBtn": ["Disable", "停用"],
  "settings.disabling": ["Disabling…", "停用中…"],
  "settings.pluginReloadBtn": ["Reload", "重新加载"],
  "settings.pluginReloading": ["Reloading…", "重新加载中…"],
  "settings.pluginReloaded": ["Plugin reloaded", "插件已重新加载"],
  "settings.pluginRuntimeUnavailable": ["Plugin runtime is unavailable", "插件运行环境不可用"],
  "settings.uninstallBtn": ["Uninstall", "卸载"],
  "settings.uninstalling": ["Uninstalling…", "卸载中…"],
  "settings.uninstallFailedPrefix": ["Uninstall failed: ", "卸载失败："],
  "settings.pluginUninstalled": ["Plugin uninstalled", "插件已卸载"],
  "settings.rendererPluginUninstalled": ["Plugin uninstalled", "插件已卸载"],

  // installing plugins
  "settings.pluginRemoteTitle": ["Official plugin catalog", "官方插件目录"],
  "settings.pluginRemoteLoading": ["Reading the official plugin catalog…", "正在读取官方插件目录…"],
  "settings.pluginRemoteEmpty": ["No installable plugins yet", "暂无可安装的插件"],
  "settings.pluginRemoteUnavailable": [
    (reason: string) => `Official plugin catalog unavailable: ${reason}`,
    (reason: string) => `官方插件目录不可用：${reason}`,
  ],
  "settings.pluginPackageSize": [
    (kilobytes: Count) => `${grouped(kilobytes)} KB`,
    (kilobytes: Count) => `${grouped(kilobytes)} KB`,
  ],
  "settings.pluginInstalledVersion": [
    (version: string) => `Current v${version}`,
    (version: string) => `当前 v${version}`,
  ],
  "settings.pluginRemoteInstall": ["Install", "安装"],
  "settings.pluginRemoteUpdate": ["Update", "更新"],
  "settings.pluginRemoteInstalled": ["Installed", "已安装"],
  "settings.pluginRemoteConfirmTitle": ["Confirm plugin installation", "确认安装插件"],
  "settings.pluginRemoteConfirm": [
    (pluginId: string, version: string) =>
      `Install ${pluginId} v${version} from the Plivora official catalog? SHA-256, the package signature, and dependencies will be checked first.`,
    (pluginId: string, version: string) =>
      `从 Plivora 官方目录安装 ${pluginId} v${version}？安装前会检查 SHA-256、安装包签名和依赖。`,
  ],
  "settings.pluginDependencyPlanTitle": ["Installation plan", "安装计划"],
  "settings.pluginDependencyWillInstall": ["Install", "安装"],
  "settings.pluginDependencyAlreadyInstalled": ["Already installed", "已安装"],
  "settings.pluginTrustNotice": [
    "Plugins share the app's runtime. Declared permissions constrain the plugin API but are not process-level isolation — only install plugins from sources you trust.",
    "插件与应用共用运行环境。声明的权限只约束插件 API，并非进程级隔离，请只安装可信来源的插件。",
  ],
  "settings.localInstallPermissionsTitle": ["This plugin will get the following permissions", "此插件将获得以下权限"],
  "settings.localInstallPermissionsHint": [
    (name: string) =>
      `“${name}” will be enabled. Permissions marked ⚠ are sensitive: they can read or write assets and files, or make network requests.`,
    (name: string) => `即将启用“${name}”。标有 ⚠ 的是敏感权限，可读写素材和文件，或发起网络请求。`,
  ],
  "settings.localInstallEnableBtn": ["Enable plugin", "启用插件"],
  "settings.localInstallCancelled": ["Cancelled. Nothing has been installed.", "已取消，未安装任何内容。"],
  "settings.installing": ["Installing…", "安装中…"],
  "settings.installedToast": [
    (name: string, version: string) => `Installed ${name} v${version}`,
    (name: string, version: string) => `已安装 ${name} v${version}`,
  ],
  "settings.installFailedToast": [
    (reason: string) => `Installation failed: ${reason}`,
    (reason: string) => `安装失败：${reason}`,
  ],

  // folder import: progress
  "settings.startImportBtn": ["Start import", "开始导入"],
  "settings.enterFolderPath": ["Please enter a folder path", "请输入文件夹路径"],
  "settings.scanning": ["Scanning…", "扫描中…"],
  "settings.scanningFolder": [
    (source: string, folder: string) => `${source}Scanning: ${folder}…`,
    (source: string, folder: string) => `${source}正在扫描：${folder}…`,
  ],
  "settings.queuedImport": [
    (source: string, count: Count) => `${source}Queued — importing ${counted(count, "item")} in background…`,
    (source: string, count: Count) => `${source}已排队，正在后台导入 ${grouped(count)} 个条目…`,
  ],
  "settings.importingProgress": [
    (source: string, name: string, done: Count, total: Count) =>
      `${source}Importing: ${name} (${grouped(done)}/${grouped(total)})`,
    (source: string, name: string, done: Count, total: Count) =>
      `${source}正在导入：${name}（${grouped(done)}/${grouped(total)}）`,
  ],
  "settings.importInProgress": [
    "A folder import is in progress. Stop it or wait for it to finish.",
    "正在导入文件夹，请停止导入或等待完成。",
  ],
  "settings.stopping": ["Stopping…", "停止中…"],
  "settings.stoppedMsg": [
    (imported: Count) => `Stopped: ${grouped(imported)} imported`,
    (imported: Count) => `已停止：已导入 ${grouped(imported)} 个`,
  ],
  "settings.cancelImportFailed": ["Could not stop the import. Please try again.", "无法停止导入，请重试。"],
  "settings.importFailed": ["Import failed", "导入失败"],

  // folder import: results
  "settings.importReceiptTitle": ["Import results", "导入结果"],
  "settings.importReceiptImported": [
    (count: Count) => `New ${grouped(count)}`,
    (count: Count) => `新增 ${grouped(count)}`,
  ],
  "settings.importReceiptReused": [
    (count: Count) => `Reused ${grouped(count)}`,
    (count: Count) => `复用 ${grouped(count)}`,
  ],
  "settings.importReceiptIgnored": [
    (count: Count) => `Ignored ${grouped(count)}`,
    (count: Count) => `忽略 ${grouped(count)}`,
  ],
  "settings.importReceiptReview": [
    (count: Count) => `Needs review ${grouped(count)}`,
    (count: Count) => `待确认 ${grouped(count)}`,
  ],
  "settings.importReceiptFailed": [
    (count: Count) => `Failed ${grouped(count)}`,
    (count: Count) => `失败 ${grouped(count)}`,
  ],
  "settings.existingEntry": ["an existing entry", "已有条目"],
  "settings.reviewItemSuffix": [
    (existing: string) => `(not imported: looks like “${existing}”)`,
    (existing: string) => `（未导入：可能与“${existing}”重复）`,
  ],
  "settings.reviewHint": [
    "Some items weren't imported, since they look like other assets. “Review Import” shows the questions again. To add them, choose “Keep both” there.",
    "有条目因与其他素材相似而未导入。点击“预览导入”会再次显示这些问题，选择“两者都保留”即可添加。",
  ],
  "settings.reusedItemSuffix": [
    (existing: string) => `(reused “${existing}”)`,
    (existing: string) => `（已复用“${existing}”）`,
  ],
  "settings.ignoredItemSuffix": [
    "(ignored by Incremental mode; use Full scan to check again)",
    "（已按增量模式忽略；如需重新检查，请使用完整扫描）",
  ],
  "settings.unsupportedFileSuffix": [
    "(unsupported format; the source file was not changed)",
    "（不支持的格式，源文件未改动）",
  ],
  "settings.linkSuffix": ["(a link; links aren't followed)", "（链接，导入时不会跟随）"],
  "settings.storageFolderSuffix": [
    "(holds files of a Plivora library; to import them, choose this folder itself)",
    "（存放着 Plivora 素材库的文件；如需导入，请直接选择此文件夹）",
  ],
  "settings.unreadableSuffix": ["(can't be read; check its permissions)", "（无法读取，请检查权限）"],
  "settings.tooDeepSuffix": ["(lies too many folders deep)", "（文件夹层级过深）"],
  "settings.moreCount": [(total: Count) => `…${grouped(total)} total`, (total: Count) => `…共 ${grouped(total)} 个`],
  "settings.viewExistingAsset": ["View existing asset", "查看已有素材"],
  "settings.viewExistingAssetLoading": ["Opening…", "打开中…"],
  "settings.existingAssetUnavailable": ["That existing asset is no longer available", "该已有素材已不可用"],

  // folder import: a result in one sentence, followed by what else happened
  "settings.importCompleteMsg": [
    (source: string, imported: Count, rest: string) => `${source}Import complete: ${grouped(imported)} imported${rest}`,
    (source: string, imported: Count, rest: string) => `${source}导入完成：已导入 ${grouped(imported)} 个${rest}`,
  ],
  "settings.reusedExistingSuffix": [
    (count: Count) => `, ${grouped(count)} reused`,
    (count: Count) => `，复用 ${grouped(count)} 个`,
  ],
  "settings.skippedDuplicatesSuffix": [
    (count: Count) => `, ${counted(count, "duplicate")} skipped`,
    (count: Count) => `，跳过 ${grouped(count)} 个重复项`,
  ],
  "settings.reviewRequiredSuffix": [
    (count: Count) => `, ${grouped(count)} to review`,
    (count: Count) => `，${grouped(count)} 个待确认`,
  ],
  "settings.dupeOfSuffix": [
    (existing: string) => `(duplicate of “${existing}”)`,
    (existing: string) => `（与“${existing}”重复）`,
  ],
} satisfies Texts;
