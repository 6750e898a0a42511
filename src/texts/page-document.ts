import { type Count, grouped, type Texts } from "./wording.ts";

/** Texts that stand in the page document itself: labels, hints and titles of its fixed parts. */
export const pageDocument = {
  // top bar
  "html.expandPanelTitle": ["Expand panel", "展开面板"],
  "html.collapsePanelTitle": ["Collapse panel", "收起面板"],
  "html.inlineSearchPh": ["Search, or ask for what you need", "搜索，或直接说出你要找的内容"],
  "html.clearSearchTitle": ["Clear search", "清除搜索"],
  "html.browseDropdownTitle": ["Browse", "浏览网页"],
  "html.activityBtnTitle": ["Activity", "活动"],
  "html.copilotBtnTitle": ["AI Assistant (Agent)", "AI 助手（Agent）"],
  "html.copilotInputPh": ["Tell the Agent what to do…", "告诉 Agent 要做什么…"],
  "html.pluginsBtnTitle": ["Plugin Manager", "插件管理"],
  "html.settingsBtnTitle": ["Settings", "设置"],
  "html.settingsTitle": ["Settings", "设置"],

  // sidebar
  "html.sbFilterPh": ["Filter projects and tags", "筛选项目和标签"],
  "html.sbLibHdr": ["Library", "素材库"],
  "html.sbInbox": ["Inbox", "收件箱"],
  "html.sbNofiles": ["No Files Yet", "暂无文件"],
  "html.sbTrash": ["Trash", "回收站"],
  "html.sbAddColTitle": ["New Project", "新建项目"],
  "html.sbSmartLabel": ["Smart views", "智能视图"],
  "html.sbAddSmartTitle": ["New Smart View", "新建智能视图"],
  "html.sbTagsLabel": ["Tags", "标签"],
  "html.sbColorsLabel": ["Colors", "颜色"],

  // sidebar and toolbar of the built-in browser
  "html.sbBrowserBack": ["Back to Library", "返回素材库"],
  "html.sbBookmarksLabel": ["Inspiration", "灵感"],
  "html.sbAddBookmarkTitle": ["Add Bookmark", "添加书签"],
  "html.sbAllBookmarks": ["All Bookmarks", "全部书签"],
  "html.sbOpenTabsLabel": ["Open Tabs", "打开的标签页"],
  "html.sbWebHistoryLabel": ["Browse History", "浏览历史"],
  "html.noOpenTabs": ["No open tabs", "没有打开的标签页"],
  "html.noWebHistory": ["No browsing history yet", "还没有浏览历史"],
  "html.newTabTitle": ["New Tab (Ctrl+T)", "新标签页 (Ctrl+T)"],
  "html.backTitle": ["Back (Alt+←)", "后退 (Alt+←)"],
  "html.fwdTitle": ["Forward (Alt+→)", "前进 (Alt+→)"],
  "html.refreshTitle": ["Refresh (Ctrl+R)", "刷新 (Ctrl+R)"],
  "html.captureTitle": ["One-click capture of current page", "一键采集当前页面"],

  // library view
  "html.statAssetsLabel": ["Assets", "素材"],
  "html.statFilesLabel": ["Files", "文件"],
  "html.statDoneLabel": ["Printed", "已打印"],
  "html.tagAll": ["All", "全部"],
  "html.dupCheckBtn": ["Check Duplicates", "检查重复"],
  "html.reviewModeBtn": ["Review Mode", "审阅模式"],
  "html.cardSizeTitle": ["Card size", "卡片大小"],
  "html.viewToggleTitle": ["Switch view", "切换视图"],
  "html.smartHintDismissTitle": ["Back to plain search results", "返回普通搜索结果"],
  "html.downloadedBadgeStatic": ["Downloaded", "已下载"],

  // selection
  "html.batchMoveBtn": ["Move to Project", "移到项目"],
  "html.batchTagBtn": ["Tags", "标签"],
  "html.batchProductBtn": ["Product Package", "商品包"],
  "html.batchDeleteBtn": ["Delete", "删除"],
  "html.batchCancelBtn": ["Cancel", "取消"],
  "html.moveToCollectionLabel": ["Move to Project", "移到项目"],
  "html.uncategorizeLabel": ["Uncategorize", "移出项目"],

  // review mode
  "html.archiveBtn": ["Move to Library", "移入素材库"],
  "html.ignoreBtn": ["Ignore", "忽略"],
  "html.rmCloseTitle": ["Close review mode", "关闭审阅模式"],
  "html.rmAllDoneMsg": ["All caught up", "全部处理完毕"],
  "html.rmApprovedToast": ["Moved into the library", "已移入素材库"],
  "html.rmIgnoredToast": ["Ignored", "已忽略"],
  "html.rmDeletedToast": ["Deleted", "已删除"],
  "html.rmProgress": [
    (decided: Count, total: Count) => `${grouped(decided)} / ${grouped(total)}`,
    (decided: Count, total: Count) => `${grouped(decided)} / ${grouped(total)}`,
  ],

  // folder view
  "html.fgBack": ["Back", "返回"],
  "html.fgSelectedSuffix": ["selected", "个已选"],

  // new project, smart view, series
  "html.newCollectionTitle": ["New Project", "新建项目"],
  "html.colNamePh": ["Project name", "项目名称"],
  "html.colorLabel": ["Color", "颜色"],
  "html.smartNamePh": ["e.g. Unrated Models, Recently Added", "例如：未评分的模型、最近添加"],
  "html.rulesAllHint": ["Rules (match all conditions)", "规则（须满足全部条件）"],
  "html.addRuleBtn": ["+ Add Rule", "+ 添加规则"],
  "html.seriesDetectTitle": ["Series / Project Detection", "系列 / 项目识别"],
  "html.seriesDetectHint": [
    "Finds assets whose names show that they belong together.",
    "根据名称找出属于同一系列的素材。",
  ],
  "html.startDetectBtn": ["Start detection", "开始识别"],

  // command palette
  "html.cmdPaletteLabel": ["Command Palette", "命令面板"],
  "html.cmdSearchPh": ["Type a command…", "输入命令…"],
  "html.closeHint": ["Close", "关闭"],

  // detail panel: header
  "html.closeDetailTitle": ["Close details", "关闭详情"],
  "html.openSourceBtn": ["Source", "来源"],
  "html.openFolderTitle": ["Open folder", "打开文件夹"],
  "html.slicerTitle": ["Open with Slicer", "用切片软件打开"],
  "html.analyzeFileTitle": ["Analyze", "分析"],
  "html.saveVersionTitle": ["Save current version", "保存当前版本"],
  "html.fullscreenPreviewTitle": ["Full screen", "全屏"],
  "html.mwDlBtn": ["MakerWorld download", "拓竹下载"],

  // detail panel: viewer
  "html.viewerPlaceholderHint": ["Click a file in the list below to preview it", "点击下方列表中的文件即可预览"],
  "html.coverAlt": ["Cover", "封面"],
  "html.previewImgAlt": ["Preview", "预览"],
  "html.partLabel": ["Part", "零件"],
  "html.psoHint": ["Click empty space to deselect", "点击空白处取消选择"],
  "html.deselectTitle": ["Deselect", "取消选择"],
  "html.splitThisPartBtn": ["Split This Part", "拆分此零件"],
  "html.splitAllPartsBtn": ["Split All Parts", "拆分全部零件"],
  "html.dimsToggleText": ["Dimensions", "尺寸"],
  "html.dimsToggleTitle": ["Show/hide dimensions", "显示/隐藏尺寸"],
  "html.resetViewBtn": ["Reset View", "重置视图"],
  "html.wireframeBtn": ["Wireframe", "线框"],
  "html.dragImportText": ["Drag to Slicer", "拖到切片软件"],
  "html.dragImportTitle": [
    "Press and drag this button to drag the currently previewed file straight into your slicer",
    "按住并拖动此按钮，即可把当前预览的文件直接拖进切片软件",
  ],

  // detail panel: tabs and sections
  "html.tabPreviewLabel": ["Preview", "预览"],
  "html.tabFilesLabel": ["Files", "文件"],
  "html.tabInfoLabel": ["Info", "信息"],
  "html.tabProductionLabel": ["Production", "生产"],
  "html.threeDFilesLabel": ["3D Files", "3D 文件"],
  "html.imagesLabel": ["Images", "图片"],
  "html.filesLabel": ["Files", "文件"],
  "html.versionHistoryLabel": ["Version History", "版本历史"],
  "html.saveCurrentVersionBtn": ["+ Save Current Version", "+ 保存当前版本"],
  "html.basicInfoLabel": ["Basic Info", "基本信息"],
  "html.fileInfoLabel": ["File Info", "文件信息"],
  "html.typeInfoLabel": ["Type Info", "类型信息"],
  "html.linkedAssetsLabel": ["Linked Assets", "关联素材"],
  "html.notesLabel": ["Notes", "备注"],
  "html.addNotePh": ["Add a note…", "添加备注…"],
  "html.tagsLabel": ["Tags", "标签"],
  "html.addTagPh": ["+ Add tag", "+ 添加标签"],
  "html.aiTagText": ["AI Tags", "AI 标签"],
  "html.aiTagTitle": ["AI Smart Tags", "AI 智能标签"],
  "html.addToLibraryBtn": ["Add to library", "添加到素材库"],

  // detail panel: material estimate
  "html.materialEstimateLabel": ["Material Estimate", "耗材估算"],
  "html.infillLabel": ["Infill", "填充率"],
  "html.paNylonOption": ["PA (Nylon)", "PA（尼龙）"],
  "html.currencyLabel": ["Currency", "币种"],

  // slicer popup
  "html.slicerPopupTitle": ["Choose a slicer to open with", "选择用哪个切片软件打开"],
  "html.slicerDefaultApp": ["System Default App", "系统默认应用"],
  "html.bambuProjectFileLabel": ["Bambu project file", "Bambu 项目文件"],

  // import dialog
  "html.addModelTitle": ["Add Model", "添加模型"],
  "html.tabLocalUpload": ["Local Upload", "本地上传"],
  "html.tabScanFolder": ["Scan Folder", "扫描文件夹"],
  "html.tabUrlImport": ["From web address", "网址导入"],
  "html.uploadAreaHint": ["Drop files here, or click to choose them", "将文件拖到此处，或点击选择文件"],
  "html.nameLabel": ["Name", "名称"],
  "html.assetNamePh": ["Asset name", "素材名称"],
  "html.tagsCommaLabel": ["Tags (comma-separated)", "标签（用逗号分隔）"],
  "html.tagsExamplePh": ["Tools, Mechanical", "工具, 机械"],
  "html.importFolderTitle": ["Import Folder", "导入文件夹"],
  "html.importFolderHint": [
    "Choose the folder in which each project has a folder of its own. Scans nested model folders and ZIP archives, then copies supported assets into the library.",
    "请选择每个项目都有自己子文件夹的那个文件夹。扫描多层模型文件夹和 ZIP 压缩包，并将支持的素材复制到素材库。",
  ],
  "html.folderPathLabel": ["Folder path", "文件夹路径"],
  "html.importFolderPh": [
    "Folder path, e.g. D:\\My Models or an Eagle .library",
    "文件夹路径，例如 D:\\我的模型，或 Eagle 的 .library",
  ],
  "html.chooseFolderBtn": ["Choose Folder", "选择文件夹"],
  "html.incrementalModeLabel": ["Incremental mode (skip existing folders)", "增量模式（跳过已有文件夹）"],
  "html.safeStorageModeHint": [
    "Safe keeping: Plivora keeps a copy; your original files are never moved or deleted.",
    "安全保存：Plivora 只保留副本，绝不移动或删除你的原文件。",
  ],
  "html.startImportBtn": ["Start import", "开始导入"],
  "html.stopImportBtn": ["Stop", "停止"],
  "html.pasteUrlLabel": ["Address of the model page", "模型页面的网址"],
  "html.pasteBtnText": ["Paste", "粘贴"],
  "html.pasteFromClipboardTitle": ["Paste from clipboard", "从剪贴板粘贴"],
  "html.recognizeBtn": ["Recognize", "识别"],
  "html.bookmarkletHint1": ["Drag this link to your browser's bookmarks bar:", "将此链接拖到浏览器的书签栏："],
  "html.bookmarkletLinkText": ["Save to Plivora", "保存到 Plivora"],
  "html.bookmarkletHint2": [
    "Then click it on a MakerWorld model page to save that model.",
    "之后在 MakerWorld 模型页面点击它，即可保存该模型。",
  ],

  // product package dialog
  "html.createProductPackageTitle": ["Create Product Package", "创建商品包"],
  "html.createProductPackageBtn": ["Create Product Package", "创建商品包"],
  "html.productTitleLabel": ["Product Title", "商品标题"],
  "html.platformLabel": ["Platform", "平台"],
  "html.shopNameLabel": ["Shop Name", "店铺"],
  "html.categoryLabel": ["Category", "分类"],

  // settings: storage and plugins
  "html.storagePathTitle": ["Storage Location", "存储位置"],
  "html.storagePathHint": [
    "Folder where model files are saved (restart the app after changing)",
    "模型文件的保存文件夹（修改后需重启应用）",
  ],
  "html.storageMoveHint": [
    "Files that are already in the library don't move along: save the new path, quit Plivora, move everything from the current folder into the new one, and start again.",
    "库中已有的文件不会自动移动：请先保存新路径并退出 Plivora，把当前文件夹中的全部内容移到新文件夹，然后重新启动。",
  ],
  "html.storagePathPh": ["New path, e.g. D:\\Plivora\\data", "新路径，例如 D:\\Plivora\\data"],
  "html.pmTitle": ["Plugin Manager", "插件管理"],
  "html.pmTabRp": ["Plugins", "插件"],
  "html.pmTabPerms": ["Permissions Overview", "权限总览"],
  "html.pmTabQuota": ["Storage Quota", "存储配额"],
  "html.pmTabExt": ["Browser Extensions (Advanced)", "浏览器扩展（高级）"],
  "html.pmInstallRpBtn": ["Install Renderer Plugin…", "安装界面插件…"],
  "html.pmInstallExtBtn": ["Install Extension Folder…", "安装扩展文件夹…"],

  // settings: agent
  "html.aiConfigTitle": ["AI Configuration", "AI 配置"],
  "html.aiConfigHint": [
    "Supports Ollama (local), DeepSeek, OpenAI, and any /v1-compatible API",
    "支持 Ollama（本地）、DeepSeek、OpenAI 以及任何兼容 /v1 的 API",
  ],
  "html.aiEndpointPh": [
    "http://localhost:11434 or https://api.deepseek.com",
    "http://localhost:11434 或 https://api.deepseek.com",
  ],
  "html.aiApiKeyPh": ["API Key (not needed for local Ollama)", "API Key（本地 Ollama 无需填写）"],
  "html.ollamaLocalLabel": ["Ollama (Local)", "Ollama（本地）"],
  "html.mcpTitle": ["Plugin System & MCP API", "插件系统与 MCP API"],
  "html.mcpHint": [
    "Renderer plugins and external MCP clients use this key to access the API",
    "界面插件和外部 MCP 客户端使用此密钥访问 API",
  ],
  "html.mcpApiKeyPh": ["MCP API Key (auto-generated if left blank)", "MCP API Key（留空则自动生成）"],
  "html.semanticTitle": ["Semantic Search / Embedding", "语义搜索 / 向量嵌入"],
  "html.semanticHint": [
    "Automatically falls back to vector similarity when the search box finds nothing. Ollama locally supports nomic-embed-text (768-dim)",
    "搜索框没有结果时自动改用向量相似度。本地 Ollama 支持 nomic-embed-text（768 维）",
  ],
  "html.embedEndpointPh": ["http://localhost:11434 (embedding endpoint)", "http://localhost:11434（向量嵌入端点）"],
  "html.agentAutonomyTitle": ["Agent Autonomy Settings", "Agent 自主权限设置"],
  "html.agentAutonomyHint": [
    "Controls the auto-execution permission for each action type, plus memory-retrieval weight tuning",
    "控制各类操作的自动执行权限，并调整记忆检索权重",
  ],
  "html.openAgentSettingsBtn": ["Open Agent Settings", "打开 Agent 设置"],
  "html.mcpConnectTitle": ["Connect Claude Desktop (MCP)", "连接 Claude Desktop（MCP）"],
  "html.mcpConnectHint": [
    "Let Claude Desktop and other MCP-capable AI read/write your library directly",
    "让 Claude Desktop 等支持 MCP 的 AI 直接读写你的素材库",
  ],
  "html.mcpCopyConfigBtn": ["Copy claude_desktop_config.json snippet", "复制 claude_desktop_config.json 配置片段"],
  "html.mcpStatusUnknown": ["Checking…", "检查中…"],
} satisfies Texts;
