import { type Count, counted, grouped, ifGiven, type Texts } from "./wording.ts";

/** The settings window: its categories and the panes that have no namespace of their own. */
export const settingsWindow = {
  "settingsWindow.closeTitle": ["Close", "关闭"],
  "settingsWindow.placeholder": ["There is nothing to set here yet.", "此处暂无可设置的内容。"],
  "settingsWindow.groupCore": ["Core", "核心"],
  "settingsWindow.groupGlobal": ["General", "通用"],
  "settingsWindow.groupTools": ["Tools", "工具"],
  "settingsWindow.groupSystem": ["System", "系统"],
  "settingsWindow.cat.agent": ["Agent", "Agent"],
  "settingsWindow.cat.assetTypes": ["Asset Types", "素材类型"],
  "settingsWindow.cat.plugins": ["Plugins", "插件"],
  "settingsWindow.cat.appearance": ["Appearance", "外观"],
  "settingsWindow.cat.language": ["Language", "语言"],
  "settingsWindow.cat.storage": ["Storage", "存储"],
  "settingsWindow.cat.browser": ["Browser", "浏览器"],
  "settingsWindow.cat.shortcuts": ["Shortcuts", "快捷键"],
  "settingsWindow.cat.about": ["About", "关于"],

  "settingsWindow.themeLabel": ["Theme", "主题"],
  "settingsWindow.themeDark": ["Dark", "深色"],
  "settingsWindow.themeLight": ["Light", "浅色"],

  "settingsWindow.agentTabConfig": ["Configuration", "配置"],
  "settingsWindow.agentTabTools": ["Tool Overview", "工具总览"],
  "settingsWindow.agentTools.builtinGroup": ["Built-in tools", "内置工具"],
  "settingsWindow.agentTools.pluginGroup": [
    (pluginId: string) => `Plugin: ${pluginId}`,
    (pluginId: string) => `插件：${pluginId}`,
  ],
  "settingsWindow.agentTools.empty": ["No tools available", "没有可用的工具"],
  "settingsWindow.agentTools.loadFailed": ["Failed to load", "加载失败"],

  "settingsWindow.assetTypes.countSuffix": [
    (count: Count) => counted(count, "model"),
    (count: Count) => `${grouped(count)} 个模型`,
  ],
  "settingsWindow.assetTypes.registeredBy": [
    (pluginId: string) => `Registered by the plugin ${pluginId}`,
    (pluginId: string) => `由插件 ${pluginId} 注册`,
  ],
  "settingsWindow.assetTypes.previewNote": [
    (previewable: Count, total: Count) =>
      `3D preview covers ${grouped(previewable)} of ${grouped(total)} extensions. Dimmed ones count as 3D models, but can't be previewed yet.`,
    (previewable: Count, total: Count) =>
      `${grouped(total)} 种扩展名中有 ${grouped(previewable)} 种支持 3D 预览；变暗的归为 3D 模型，但暂不支持预览。`,
  ],

  "settingsWindow.browser.namePh": ["Site name", "网站名称"],
  "settingsWindow.browser.urlPh": ["Web address, e.g. https://example.com", "网址，例如 https://example.com"],
  "settingsWindow.browser.add": ["Add", "添加"],
  "settingsWindow.browser.remove": ["Remove", "移除"],
  "settingsWindow.browser.resetAll": ["Reset to the default sites", "恢复默认网站"],

  "settingsWindow.shortcuts.customBadge": ["Customized", "已自定义"],
  "settingsWindow.shortcuts.pressKey": ["Press the new key…", "请按下新的按键…"],
  "settingsWindow.shortcuts.conflict": [
    (shortcut: string) => `Already used by “${shortcut}”`,
    (shortcut: string) => `已被“${shortcut}”占用`,
  ],
  "settingsWindow.shortcuts.resetOne": ["Reset", "重置"],
  "settingsWindow.shortcuts.resetAll": ["Reset all to defaults", "全部恢复默认"],

  // what plugins may do
  "settingsWindow.perms.noPlugins": ["No plugins installed", "未安装插件"],
  "settingsWindow.perms.none": ["No permissions declared", "未声明权限"],
  "settingsWindow.perms.countSuffix": [
    (declared: Count, total: Count) => `${grouped(declared)} / ${counted(total, "permission")}`,
    (declared: Count, total: Count) => `${grouped(declared)} / ${grouped(total)} 项权限`,
  ],
  "settingsWindow.perms.sensitive": ["Sensitive", "敏感"],
  "settingsWindow.perms.group.data": ["Data access", "数据访问"],
  "settingsWindow.perms.item.models_read": [
    "Read model data (names, tags, properties and the like)",
    "读取模型数据（名称、标签、属性等）",
  ],
  "settingsWindow.perms.item.models_write": ["Change model data", "修改模型数据"],
  "settingsWindow.perms.item.models_delete": ["Delete models, also in batches", "删除模型（包括批量删除）"],
  "settingsWindow.perms.item.files_read": ["Read the files of models", "读取模型的文件"],
  "settingsWindow.perms.item.files_write": ["Write or overwrite the files of models", "写入或覆盖模型的文件"],
  "settingsWindow.perms.item.collections_read": ["Read projects", "读取项目"],
  "settingsWindow.perms.item.collections_write": ["Create or change projects", "创建或修改项目"],
  "settingsWindow.perms.group.events": ["Events", "事件"],
  "settingsWindow.perms.item.events_subscribe": [
    "Follow events in the app (model changes, task progress and the like)",
    "订阅应用内事件（模型变更、任务进度等）",
  ],
  "settingsWindow.perms.item.events_emit": ["Trigger or broadcast events", "触发或广播事件"],
  "settingsWindow.perms.group.storage": ["Storage", "存储"],
  "settingsWindow.perms.item.storage_read": ["Read the plugin's own stored data", "读取插件自身的持久化数据"],
  "settingsWindow.perms.item.storage_write": ["Write the plugin's own stored data", "写入插件自身的持久化数据"],
  "settingsWindow.perms.group.agent": ["Agent", "Agent 能力"],
  "settingsWindow.perms.item.agent_tools": ["Add tools that the Agent can use", "注册可供 Agent 调用的工具"],
  "settingsWindow.perms.item.memory_retrieve": ["Read the Agent's memory and context", "读取 Agent 的记忆和上下文"],
  "settingsWindow.perms.item.workflows_orchestrate": [
    "Plan or start workflows of several steps",
    "编排或启动多步骤工作流",
  ],
  "settingsWindow.perms.group.ui": ["Interface", "界面"],
  "settingsWindow.perms.item.ui_toolbar": ["Add buttons to the toolbar", "在工具栏添加按钮"],
  "settingsWindow.perms.item.ui_contextmenu": ["Add items to the context menu", "在右键菜单添加菜单项"],
  "settingsWindow.perms.item.ui_settings": ["Add a pane to the settings window", "在设置窗口添加自己的面板"],
  "settingsWindow.perms.item.ui_commands": ["Add commands to the command palette", "在命令面板注册命令"],
  "settingsWindow.perms.group.ext": ["Extensions", "扩展能力"],
  "settingsWindow.perms.item.fileTypes_register": [
    "Add file extensions and asset types of its own",
    "注册自己的文件扩展名和素材类型",
  ],
  "settingsWindow.perms.item.plugins_communicate": ["Communicate with other plugins", "与其他插件通信"],
  "settingsWindow.perms.group.network": ["Network access", "网络访问"],
  "settingsWindow.perms.item.network_fetch": [
    "Reach the declared sites through the controlled proxy",
    "通过受控代理访问已声明的外部网站",
  ],
  "settingsWindow.perms.item.network_proxy": ["Read or use the app's proxy settings", "读取或使用主程序的代理设置"],
  "settingsWindow.perms.group.product": ["Product packages", "商品能力"],
  "settingsWindow.perms.item.productpack_extend": [
    "Extend the channels, formats or processing of ProductPack",
    "扩展 ProductPack 的渠道、格式或处理流程",
  ],

  "settingsWindow.quota.empty": ["No plugin has stored any data yet", "还没有插件写入持久化数据"],
  "settingsWindow.quota.itemsSuffix": [
    (count: Count) => counted(count, "item"),
    (count: Count) => `${grouped(count)} 项`,
  ],

  // about: version and updates
  "settingsWindow.about.buildId": ["Build identifier", "构建标识"],
  "settingsWindow.about.sourceDigest": ["Source fingerprint", "源码指纹"],
  "settingsWindow.about.updatesTitle": ["Software update", "软件更新"],
  "settingsWindow.about.checkUpdates": ["Check for updates", "检查更新"],
  "settingsWindow.about.updateFeed": ["Update source", "更新来源"],
  "settingsWindow.about.updatesIdle": ["Not checked yet", "尚未检查"],
  "settingsWindow.about.updatesChecking": ["Checking…", "检查中…"],
  "settingsWindow.about.updatesCurrent": ["You have the newest version", "已是最新版本"],
  "settingsWindow.about.updatesAvailable": [
    (version: string) => `A new version${ifGiven(" (", version, ")")} is available`,
    (version: string) => `有新版本${ifGiven("（", version, "）")}可用`,
  ],
  "settingsWindow.about.updatesDownloading": [
    (percent: number) => `Downloading… ${Math.round(percent)}%`,
    (percent: number) => `下载中… ${Math.round(percent)}%`,
  ],
  "settingsWindow.about.updatesDownloaded": ["Downloaded. Restart to install.", "已下载，重启后安装。"],
  "settingsWindow.about.updatesError": [
    (reason: string) => `Update failed${ifGiven(": ", reason)}`,
    (reason: string) => `更新失败${ifGiven("：", reason)}`,
  ],
  "settingsWindow.about.updatesUnavailable": ["The updater is not available", "更新组件不可用"],
  "settingsWindow.about.updatesDevSkipped": ["Development builds don't check for updates", "开发版本不检查更新"],
  "settingsWindow.about.updatesDesktopOnly": ["Only available in the desktop app", "仅桌面版可用"],

  // about: behaviour
  "settingsWindow.about.closeActionTitle": ["Close button", "关闭按钮的行为"],
  "settingsWindow.about.closeActionDesc": [
    "By default, closing hides the window in the tray and Plivora keeps running in the background. You can also let the close button quit the app.",
    "默认情况下，关闭窗口会隐藏到托盘，Plivora 继续在后台运行；也可以设为点击关闭按钮直接退出。",
  ],
  "settingsWindow.about.closeActionTray": ["Hide in the tray and keep running", "隐藏到托盘并继续运行"],
  "settingsWindow.about.closeActionQuit": ["Quit", "直接退出"],
  "settingsWindow.about.crashReportsTitle": ["Crash reports", "崩溃报告"],
  "settingsWindow.about.crashReportsDescription": [
    "Off by default. When on, crashes and uncaught errors send the version, the system platform and the error stack anonymously, never asset data or personal information.",
    "默认关闭。开启后，崩溃和未捕获的错误会匿名发送版本、系统平台和错误堆栈，绝不包含素材数据或个人信息。",
  ],
  "settingsWindow.about.crashReportsToggleLabel": ["Send anonymous crash reports", "发送匿名崩溃报告"],

  // about: documents
  "settingsWindow.about.legalTitle": ["Privacy, license and support", "隐私、许可与支持"],
  "settingsWindow.about.legalDescription": [
    "How your local data is kept, when the app goes online, the license terms and how to get help.",
    "了解本地数据的保存方式、应用何时联网、许可条款以及如何获取帮助。",
  ],
  "settingsWindow.about.privacy": ["Privacy notice", "隐私说明"],
  "settingsWindow.about.license": ["Software license", "软件许可"],
  "settingsWindow.about.support": ["Support", "技术支持"],
  "settingsWindow.about.localData": ["Local data", "本地数据说明"],
  "settingsWindow.about.openSource": ["Open-source licenses", "开源许可"],
  "settingsWindow.about.openSourceHint": [
    "Notices of the libraries used, license texts and notes on the source code. The full source material comes with the installer of the same version.",
    "所用开源库的声明、许可证全文和源码说明。完整源码材料随同版本安装程序提供。",
  ],
  "settingsWindow.about.openLicenseFolder": ["Open license folder", "打开许可证文件夹"],
  "settingsWindow.about.desktopOnly": [
    "Open this document in the Plivora desktop app.",
    "请在 Plivora 桌面版中打开此文档。",
  ],
  "settingsWindow.about.documentOpenFailed": [
    (reason: string) => `The document couldn't be opened: ${reason}`,
    (reason: string) => `无法打开文档：${reason}`,
  ],

  // about: reset
  "settingsWindow.about.resetAllSettings": ["Reset all settings", "重置所有设置"],
  "settingsWindow.about.resetAllHint": [
    "Language, theme, view mode, card size and shortcuts go back to their defaults. Assets, bookmarks, browse history and the AI configuration stay as they are.",
    "语言、主题、视图模式、卡片大小和快捷键将恢复默认值；素材数据、书签、浏览历史和 AI 配置不受影响。",
  ],
  "settingsWindow.about.resetAllConfirm": [
    "Set these preferences back to their defaults? This can't be undone.",
    "将这些偏好设置恢复为默认值？此操作无法撤销。",
  ],
  "settingsWindow.about.resetAllDone": ["Settings reset. Reloading…", "已重置，正在重新加载…"],
} satisfies Texts;
