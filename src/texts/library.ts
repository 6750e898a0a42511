import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The library view: cards, their menu, search, selection and what the view reports. */
export const library = {
  "libraryStart.folder": ["Import a 3D model folder", "导入 3D 模型文件夹"],
  "libraryStart.browse": [(site: string) => `Find models on ${site}`, (site: string) => `在 ${site} 上找模型`],
  "libraryStart.project": ["This project has no assets yet", "此项目还没有素材"],

  "fetchModule.loadFailedPrefix": ["Failed to load: ", "加载失败："],
  "fetchModule.dataLoadFailedMsg": [
    "Failed to load data — please check if the service is running",
    "数据加载失败，请检查服务是否在运行",
  ],

  "libraryActions.noDownloadableFile": ["No downloadable file", "没有可下载的文件"],

  "card.favorite": ["Add to favorites", "加入收藏"],
  "card.unfavorite": ["Remove from favorites", "取消收藏"],
  "card.more": ["More actions", "更多操作"],

  "renderLibrary.downloadTitle": ["Download", "下载"],
  "renderLibrary.noFileBadge": ["No files", "无文件"],
  "renderLibrary.fileHealthy": ["File healthy", "文件正常"],
  "renderLibrary.orphanBadge": ["Orphaned", "文件丢失"],
  "renderLibrary.fileOrphanedHint": ["File missing, awaiting relocation", "文件缺失，等待重新定位"],
  "renderLibrary.unitLines": [(count: Count) => counted(count, "line"), (count: Count) => `${grouped(count)} 行`],
  "renderLibrary.inboxAccept": ["Accept", "接收"],
  "renderLibrary.inboxIgnoreBtn": ["Ignore", "忽略"],
  "renderLibrary.archivedToast": ["Added to main library", "已加入素材库"],
  "renderLibrary.ignoredToast": ["Ignored", "已忽略"],

  "ctxMenu.openLabel": ["Open", "打开"],
  "ctxMenu.selectLabel": ["Select", "选择"],
  "ctxMenu.deselectLabel": ["Deselect", "取消选择"],
  "ctxMenu.moveLabel": ["Move to…", "移到…"],
  "ctxMenu.ungroupLabel": ["Remove from Kit", "移出套件"],
  "ctxMenu.slicerLabel": ["Open with Slicer", "用切片软件打开"],
  "ctxMenu.analyzeLabel": ["Analyze STL", "分析 STL"],
  "ctxMenu.deleteLabel": ["Delete", "删除"],

  "colorLabel.red": ["Red", "红色"],
  "colorLabel.orange": ["Orange", "橙色"],
  "colorLabel.yellow": ["Yellow", "黄色"],
  "colorLabel.green": ["Green", "绿色"],
  "colorLabel.blue": ["Blue", "蓝色"],
  "colorLabel.purple": ["Purple", "紫色"],
  "colorLabel.gray": ["Gray", "灰色"],
  "colorLabel.setTitle": ["Set color label", "设置颜色标签"],
  "colorLabel.clear": ["Clear color", "清除颜色"],

  "search.aiThinkingMsg": ["AI is reading your question…", "AI 正在理解你的问题…"],
  "search.aiUnderstood": [
    (understanding: string) => `AI understood: ${understanding}`,
    (understanding: string) => `AI 的理解：${understanding}`,
  ],
  "search.semanticSupplementMsg": [
    (count: Count) => `Semantic search added ${counted(count, "more result")}`,
    (count: Count) => `语义搜索补充了 ${grouped(count)} 个结果`,
  ],
  "search.vectorIndexUpdated": [
    "Vector index updated — semantic search is now available",
    "向量索引已更新，现在可以使用语义搜索",
  ],

  "selection.selectedCount": [
    (count: Count) => `${counted(count, "model")} selected`,
    (count: Count) => `已选 ${grouped(count)} 个模型`,
  ],
  "selection.selectAllCount": [
    (count: Count) => `Select All (${grouped(count)})`,
    (count: Count) => `全选（${grouped(count)}）`,
  ],
  "selection.deleteFailedPrefix": ["Delete failed: ", "删除失败："],
  "selection.moveFailedPrefix": ["Move failed: ", "移动失败："],

  "selectionSummary.title": [
    (count: Count) => `${counted(count, "asset")} selected`,
    (count: Count) => `已选 ${grouped(count)} 个素材`,
  ],
  "selectionSummary.primary": [(name: string) => `Primary: ${name}`, (name: string) => `主选：${name}`],
  "selectionSummary.assets": ["assets", "素材"],
  "selectionSummary.files": ["files", "文件"],
  "selectionSummary.types": ["types", "类型"],
  "selectionSummary.sources": ["sources", "来源"],

  "tagBar.allLabel": [(total: Count) => `All (${grouped(total)})`, (total: Count) => `全部（${grouped(total)}）`],
  "tagBar.source.makerworld": ["🐼 MakerWorld", "🐼 MakerWorld"],
  "tagBar.source.local": ["Local", "本地"],
  "tagBar.source.web": ["Web", "网页"],

  "viewUi.switchToGridView": ["Switch to Grid View", "切换到网格视图"],
  "viewUi.switchToListView": ["Switch to List View", "切换到列表视图"],
  "viewUi.duplicateResultsTitle": ["Duplicate Check Results", "重复检查结果"],
  "viewUi.duplicatesFoundMsg": [
    (groups: Count, redundant: Count) =>
      `Found ${counted(groups, "group")} of duplicates (${grouped(redundant)} redundant total):\n\n`,
    (groups: Count, redundant: Count) => `发现 ${grouped(groups)} 组重复素材（共多出 ${grouped(redundant)} 个）：\n\n`,
  ],
  "viewUi.duplicateGroupLine": [
    (name: string, count: Count) => `"${name}" × ${grouped(count)}\n`,
    (name: string, count: Count) => `“${name}” × ${grouped(count)}\n`,
  ],
  "viewUi.okBtn": ["OK", "确定"],

  "batchEdit.title": ["Batch Edit", "批量编辑"],
  "batchEdit.modelsCount": [(count: Count) => counted(count, "model"), (count: Count) => `${grouped(count)} 个模型`],
  "batchEdit.ratingLabel": ["Rating (leave unset to keep each model's own)", "评分（不设置则保留各自的评分）"],
  "batchEdit.colorLabel": ["Color Label (leave unset to keep each model's own)", "颜色标签（不设置则保留各自的颜色）"],
  "batchEdit.addTagLabel": ["Add Tags", "添加标签"],
  "batchEdit.addTagPh": ["Type and press Enter, can add several", "输入后按回车，可添加多个"],
  "batchEdit.removeTagLabel": ["Remove Tags", "移除标签"],
  "batchEdit.removeTagPh": ["Type and press Enter, can add several", "输入后按回车，可添加多个"],
  "batchEdit.appendNotesLabel": ["Append Notes (leave blank to not change)", "追加备注（留空则不修改）"],
  "batchEdit.applyBtn": ["Apply", "应用"],
  "batchEdit.updatedCount": [
    (count: Count) => `Updated ${counted(count, "model")}`,
    (count: Count) => `已更新 ${grouped(count)} 个模型`,
  ],
  "batchEdit.operationFailedPrefix": ["Operation failed: ", "操作失败："],

  // answers of the maintenance routes
  "admin.deletedDuplicates": [
    (count: Count) => `Deleted ${counted(count, "duplicate entry", "duplicate entries")}`,
    (count: Count) => `已删除 ${grouped(count)} 个重复条目`,
  ],
  "admin.deletedNearDuplicates": [
    (count: Count) => `Deleted ${counted(count, "near-duplicate entry", "near-duplicate entries")}`,
    (count: Count) => `已删除 ${grouped(count)} 个近似重复条目`,
  ],
  "admin.fixedArchivePaths": [
    (count: Count) => `Fixed ${counted(count, "archivePath record")}`,
    (count: Count) => `已修复 ${grouped(count)} 条 archivePath 记录`,
  ],
  "admin.fixedAssetTypes": [
    (count: Count) => `Corrected ${counted(count, "assetType record")}`,
    (count: Count) => `已修正 ${grouped(count)} 条 assetType 记录`,
  ],
} satisfies Texts;
