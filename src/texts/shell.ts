import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** What belongs to the window as a whole: shared words, commands and shortcuts, panes, start-up and crashes. */
export const shell = {
  "common.add": ["Add", "添加"],
  "common.back": ["Back", "返回"],
  "common.cancel": ["Cancel", "取消"],
  "common.close": ["Close", "关闭"],
  "common.confirm": ["OK", "确定"],
  "common.continue": ["Continue", "继续"],
  "common.create": ["Create", "创建"],
  "common.experimental": ["Experimental", "实验性"],
  "common.loading": ["Loading…", "加载中…"],
  "common.optional": ["Optional", "可选"],
  "common.retry": ["Retry", "重试"],
  "common.save": ["Save", "保存"],
  "common.send": ["Send", "发送"],

  "failure.accessDenied": ["The system denies access there.", "系统拒绝访问该位置。"],
  "failure.diskFull": ["The disk is full. Make room, then try again.", "磁盘空间已满。请腾出空间后重试。"],
  "failure.readOnlyDisk": ["The disk is write-protected.", "磁盘处于写保护状态。"],
  "failure.tooMuchInFolder": [
    "There is too much in this folder for one import. Choose some of its subfolders instead.",
    "此文件夹的内容太多，无法一次导入。请分批选择其中的子文件夹。",
  ],

  "desktopSession.reopen": [
    "Browser access isn't authorized, or it has expired. Choose “Open in Browser” in the Plivora tray menu. Your Bambu login and your assets haven't been changed.",
    "浏览器访问尚未授权或已过期。请在 Plivora 托盘菜单中选择“在浏览器中打开”。你的 Bambu 登录和素材均未改变。",
  ],
  "desktopSession.startupFailed": [
    "The interface didn't start. Restart Plivora; if it keeps failing, contact support. There is no need to sign out of your Bambu account or to clean up assets.",
    "界面未能启动。请重启 Plivora；如果仍然失败，请联系技术支持。无需退出 Bambu 账号，也无需清理素材。",
  ],
  "main.initFailedToast": [
    (count: Count, names: string) =>
      `${counted(count, "module")} didn't start (${names}). Some features may be unavailable.`,
    (count: Count, names: string) => `${grouped(count)} 个模块未能启动（${names}），部分功能可能不可用。`,
  ],

  "privacy.title": ["Your data and your privacy", "你的数据与隐私"],
  "privacy.localFirst": [
    "Plivora keeps your library, previews and work records on this computer by default.",
    "Plivora 默认将素材库、预览和工作记录保存在这台电脑上。",
  ],
  "privacy.remoteAi": [
    "Requests leave this computer only when you set up a remote AI service or turn on a plugin that needs the network.",
    "只有当你配置了远程 AI 服务或启用了需要联网的插件时，才会向外发送请求。",
  ],
  "privacy.credentialStorage": [
    "The desktop app protects stored API keys with your system's encryption.",
    "桌面版使用系统加密来保护已保存的 API 密钥。",
  ],
  "privacy.control": [
    "You can change the AI, network and plugin settings at any time.",
    "你可以随时在设置中更改 AI、网络和插件选项。",
  ],
  "privacy.continue": ["I understand", "我知道了"],

  "layout.left": ["Width of the navigation bar", "调整导航栏宽度"],
  "layout.right": ["Width of the detail panel", "调整详情栏宽度"],
  "layout.preview": ["Height of the preview and the information below it", "调整预览与信息区的高度"],
  "layout.resizeHint": [
    "Drag, or use the arrow keys. Double-click or press Enter for the automatic size; press Escape to cancel a drag.",
    "拖动或使用方向键调整；双击或按回车恢复自动大小；按 Esc 取消拖动。",
  ],

  "crashOverlay.title": ["Something went wrong", "出现问题"],
  "crashOverlay.exportBtn": ["Export Log", "导出日志"],
  "crashOverlay.reloadBtn": ["Reload", "重新加载"],
  "crashOverlay.dismissBtn": ["Dismiss", "忽略"],
  "crashOverlay.exportConfirmTitle": ["Export the diagnostic log?", "导出诊断日志？"],
  "crashOverlay.exportConfirm": [
    "The log may contain file paths, system information and error details. Share it only when technical support needs it.",
    "日志可能包含文件路径、系统信息和错误内容。请仅在技术支持需要时分享。",
  ],

  "commandPalette.appCommands": ["App Commands", "应用命令"],
  "commandPalette.pluginGroupLabel": [
    (pluginId: string) => `Plugin: ${pluginId}`,
    (pluginId: string) => `插件：${pluginId}`,
  ],
  "commandPalette.noMatchingCommands": ["No matching commands", "没有匹配的命令"],
  "commandPalette.noRegisteredCommands": ["No commands registered", "没有已注册的命令"],
  "commandPalette.cmd.search": ["Search Assets", "搜索素材"],
  "commandPalette.cmd.settings": ["Open Settings", "打开设置"],
  "commandPalette.cmd.plugins": ["Manage Plugins", "管理插件"],
  "commandPalette.cmd.import": ["Import Local Folder", "导入本地文件夹"],
  "commandPalette.cmd.shortcuts": ["View Keyboard Shortcuts", "查看快捷键"],
  "commandPalette.cmd.refresh": ["Refresh Library", "刷新素材库"],
  "commandPalette.cmd.autoClassify": ["Auto-Classify", "自动分类"],
  "commandPalette.cmd.seriesDetect": ["Series / Project Detection", "系列 / 项目识别"],
  "commandPalette.cmd.bulkCover": ["Batch Generate Covers", "批量生成封面"],
  "commandPalette.cmd.bulkAnalyze": ["Batch Analyze Local Files", "批量分析本地文件"],

  "shortcuts.title": ["Keyboard Shortcuts", "快捷键"],
  "shortcuts.selectAll": ["Select All", "全选"],
  "shortcuts.addModel": ["Add Model", "添加模型"],
  "shortcuts.commandPalette": ["Command Palette", "命令面板"],
  "shortcuts.focusSearch": ["Focus Search Box", "定位到搜索框"],
  "shortcuts.deleteSelected": ["Delete Selected", "删除所选"],
  "shortcuts.batchEditTags": ["Batch Edit Tags (needs selection)", "批量编辑标签（需先选择）"],
  "shortcuts.refresh": ["Refresh Library", "刷新素材库"],
  "shortcuts.showThisPanel": ["Show This Panel", "显示此面板"],
  "shortcuts.quickPreview": ["Quick-Preview Hovered Item", "快速预览鼠标所指素材"],
  "shortcuts.navigateDetail": ["Navigate Prev/Next in Detail", "在详情中切换上一个/下一个"],
  "shortcuts.closeCancel": ["Close Modal / Clear Selection", "关闭窗口 / 清除选择"],
  "shortcuts.customizeLink": ["Customize in Settings…", "在设置中自定义…"],
} satisfies Texts;
