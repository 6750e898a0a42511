import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The main screen and its confirmations: the texts whose keys have no namespace. */
export const mainScreen = {
  logoText: ["Plivora", "Plivora"],
  tabLibrary: ["Library", "素材库"],
  libHdr: ["Library", "素材库"],
  addBtn: ["Add", "添加"],
  batchUrl: ["Import from several web addresses", "批量导入网址"],

  // scopes, counts and headings
  allModels: ["All Assets", "全部素材"],
  collections: ["Projects", "项目"],
  smartFilters: ["Smart views", "智能视图"],
  recentAdded: ["Recently added", "最近添加"],
  recentViewed: ["Recently viewed", "最近查看"],
  specialRecent: ["Recently added", "最近添加"],
  specialHistory: ["Recently viewed", "最近查看"],
  specialTrash: ["Trash", "回收站"],
  trashLabel: ["Trash", "回收站"],
  trashView: [(count: Count) => `Trash (${grouped(count)})`, (count: Count) => `回收站（${grouped(count)}）`],
  noFiles: ["No files", "无文件"],
  printedLabel: ["Printed", "已打印"],
  unprinted: ["Not printed", "未打印"],
  statTotal: ["Assets", "素材"],
  statFiles: ["Files", "文件"],
  statCols: ["Projects", "项目"],
  statTags: ["Tags", "标签"],
  statPrinted: ["Printed", "已打印"],
  pageInfo: [
    (first: Count, last: Count, total: Count, page: Count, pages: Count) =>
      `${grouped(first)}–${grouped(last)} of ${grouped(total)} · Page ${grouped(page)}/${grouped(pages)}`,
    (first: Count, last: Count, total: Count, page: Count, pages: Count) =>
      `第 ${grouped(first)}–${grouped(last)} 个，共 ${grouped(total)} 个 · 第 ${grouped(page)}/${grouped(pages)} 页`,
  ],
  selectAll: ["Select All", "全选"],
  sbDragHint: ["Drag to project", "拖到项目中"],

  // order of the assets
  sortNewest: ["Newest", "最新"],
  sortOldest: ["Oldest", "最早"],
  sortNameAZ: ["Name A–Z", "名称 A–Z"],
  sortNameZA: ["Name Z–A", "名称 Z–A"],
  sortPrints: ["Most Printed", "打印最多"],
  sortCustom: ["Custom Order", "自定义顺序"],

  // nothing to show
  emptyHint: ["No assets yet — click Add to get started", "还没有素材，点击“添加”开始使用"],
  emptyAddFirstBtn: ["Import your first model", "导入第一个模型"],
  emptyDropHint: [
    "Or drag .3mf, .stl, .step, .gcode or .zip files into this window",
    "也可以把 .3mf、.stl、.step、.gcode 或 .zip 文件拖进窗口",
  ],
  noMatch: ["No matching assets", "没有符合条件的素材"],
  noCols: ["No projects yet. Create one first.", "还没有项目，请先新建一个。"],

  // search by meaning
  semanticSearchTitle: ["Semantic search", "语义搜索"],
  semanticSearchPrompt: ["Describe what you are looking for:", "描述你要找的内容："],

  // duplicates
  dupCheckBtn: ["Check Duplicates", "检查重复"],
  dupChecking: ["Checking…", "检查中…"],
  dupNone: ["No design was downloaded twice", "没有重复下载的设计"],
  dupBadge: [(count: Count) => counted(count, "duplicate"), (count: Count) => `${grouped(count)} 个重复`],

  // trash
  deleteModelTitle: ["Move to Trash", "移到回收站"],
  confirmDeleteModelWithFiles: [
    (name: string) =>
      `Move “${name}” to the trash? Its files and images are kept and can be restored at any time. Files are only deleted when you empty the trash.`,
    (name: string) => `将“${name}”移到回收站？文件和图片会保留，可随时恢复；只有清空回收站才会删除文件。`,
  ],
  confirmDeleteModels: [
    (count: Count) =>
      `Move ${counted(count, "selected asset")} to the trash? The files are kept and can be restored at any time.`,
    (count: Count) => `将选中的 ${grouped(count)} 个素材移到回收站？文件会保留，可随时恢复。`,
  ],
  restoreBtn: ["Restore", "恢复"],
  purgeBtn: ["Delete", "删除"],
  permDeleteTitle: ["Delete permanently", "永久删除"],
  confirmPurge: [
    (name: string) => `Delete “${name}” permanently? Its files are deleted too. This can't be undone.`,
    (name: string) => `永久删除“${name}”？文件也会一并删除，且无法撤销。`,
  ],
  confirmPurgeSelected: [
    (count: Count) =>
      `Delete ${counted(count, "selected asset")} permanently? The files are deleted too. This can't be undone.`,
    (count: Count) => `永久删除选中的 ${grouped(count)} 个素材？文件也会一并删除，且无法撤销。`,
  ],
  noneSelectedInTrash: ["None of the selected assets is in the trash.", "选中的素材都不在回收站中。"],
  allSelectedInTrash: ["The selected assets are in the trash already.", "选中的素材已在回收站中。"],
  emptyTrashBtn: ["Empty trash", "清空回收站"],
  emptyTrashTitle: ["Empty trash", "清空回收站"],
  confirmEmptyTrash: [
    (count: Count) => `Empty the trash? ${counted(count, "asset")} will be deleted permanently.`,
    (count: Count) => `清空回收站？其中的 ${grouped(count)} 个素材将被永久删除。`,
  ],
  trashKept: [
    (count: Count) =>
      counted(
        count,
        "asset stays in the trash: one of its files can't be removed.",
        "assets stay in the trash: some of their files can't be removed.",
      ),
    (count: Count) => `${grouped(count)} 个素材仍在回收站中：部分文件无法删除。`,
  ],

  // projects and smart views
  deleteFolderTitle: ["Delete project", "删除项目"],
  confirmDeleteCol: [
    (name: string) => `Delete the project “${name}”? Its assets stay in the library, without a project.`,
    (name: string) => `删除项目“${name}”？其中的素材会留在素材库中，只是不再属于该项目。`,
  ],
  deleteSmartFolderTitle: ["Delete smart view", "删除智能视图"],
  confirmDeleteSmartFolder: [
    (name: string) => `Delete the smart view “${name}”? Its assets stay in the library.`,
    (name: string) => `删除智能视图“${name}”？素材会留在素材库中。`,
  ],

  // product packages
  deleteProductTitle: ["Delete product package", "删除商品包"],
  confirmDeleteProduct: [
    (name: string) => `Move the product package “${name}” to the trash? Its linked assets stay in the library.`,
    (name: string) => `将商品包“${name}”移到回收站？关联的素材会留在素材库中。`,
  ],

  // kits
  groupSuiteTitle: ["Group into a kit", "组成套件"],
  groupSuitePrompt: ["Name of the kit, e.g. Chess set:", "套件名称，例如“国际象棋”："],
  groupSuiteDefault: ["Kit", "套件"],
  ungroupSuiteTitle: ["Disband kit", "解散套件"],
  confirmUngroupSuite: [
    (name: string) => `Disband the whole kit “${name}”? Its assets stay in the library.`,
    (name: string) => `解散整个套件“${name}”？其中的素材会留在素材库中。`,
  ],

  // versions and parts
  saveVersionTitle: ["Save version", "保存版本"],
  saveVersionNamePrompt: [
    "Name of the version, e.g. Thicker walls or First print:",
    "版本名称，例如“加厚外壁”或“首次打印”：",
  ],
  saveVersionNotesPrompt: ["Notes (optional):", "备注（可选）："],
  revertVersionTitle: ["Revert to version", "恢复到此版本"],
  confirmRevertVersion: [
    "Revert to this version? The current state is kept as a snapshot.",
    "恢复到此版本？当前状态会保留为快照。",
  ],
  splitPartsTitle: ["Split parts", "拆分零件"],
  confirmSplit3mf: [
    "Split the models in this 3MF into separate STL parts?",
    "将此 3MF 中的多个模型拆分为单独的 STL 零件？",
  ],

  // plugins
  installPluginTitle: ["Install plugin", "安装插件"],
  installPluginPrompt: ["Path of the plugin folder:", "插件文件夹路径："],
  uninstallPluginTitle: ["Uninstall plugin", "卸载插件"],
  confirmUninstallPlugin: [
    "Uninstall this plugin? It will be deleted from the extensions folder.",
    "卸载此插件？它将从扩展文件夹中删除。",
  ],
  uninstallRendererPluginTitle: ["Uninstall plugin", "卸载插件"],
  confirmUninstallRendererPlugin: [
    (pluginId: string) => `Uninstall the plugin “${pluginId}”? What it has stored is deleted, too.`,
    (pluginId: string) => `卸载插件“${pluginId}”？它存储的数据也会一并删除。`,
  ],

  // bookmarks of the built-in browser
  addBookmarkTitle: ["Add bookmark", "添加书签"],
  bookmarkNamePrompt: ["Name of the bookmark:", "书签名称："],
  bookmarkUrlPrompt: ["Web address, including https://:", "网址（包含 https://）："],
  bookmarkIconPrompt: ["Icon (an emoji, may be left empty):", "图标（一个表情符号，可留空）："],
} satisfies Texts;
