import { type Count, counted, grouped, ifSeveral, type Texts } from "./wording.ts";

/** The sidebar with its menus and drop targets, and the editor of its smart views. */
export const sidebar = {
  "sidebar.pinnedTitle": ["Pinned", "已置顶"],
  "sidebar.importDropTarget": [
    (project: string) => `Drop files or folders into “${project}”`,
    (project: string) => `将文件或文件夹拖入“${project}”`,
  ],
  "sidebar.tagImportRejected": [
    "Files cannot be imported into a tag. Drop them into a project or the asset area.",
    "文件不能导入到标签，请拖到项目或素材区域。",
  ],

  "sidebar.ctx.pin": ["Pin", "置顶"],
  "sidebar.ctx.unpin": ["Unpin", "取消置顶"],
  "sidebar.ctx.unnest": ["Move to Top Level", "移到顶层"],
  "sidebar.ctx.rename": ["Rename", "重命名"],
  "sidebar.ctx.recolor": ["Change Color", "更改颜色"],
  "sidebar.ctx.duplicate": ["Duplicate", "创建副本"],
  "sidebar.ctx.editRules": ["Edit Rules", "编辑规则"],
  "sidebar.ctx.export": ["Export", "导出"],
  "sidebar.ctx.delete": ["Delete", "删除"],

  "sidebar.renameTitle": ["Rename", "重命名"],
  "sidebar.renamePrompt": [(name: string) => `Rename "${name}":`, (name: string) => `重命名“${name}”：`],
  "sidebar.duplicateSuffix": [(name: string) => `${name} (Copy)`, (name: string) => `${name}（副本）`],

  "sidebar.pinnedToast": ["Pinned", "已置顶"],
  "sidebar.unpinnedToast": ["Unpinned", "已取消置顶"],
  "sidebar.nestedToast": [(project: string) => `Moved into "${project}"`, (project: string) => `已移入“${project}”`],
  "sidebar.nestFailedToast": ["Move failed", "移动失败"],
  "sidebar.unnestedToast": ["Moved to top level", "已移到顶层"],
  "sidebar.renamedToast": ["Renamed", "已重命名"],
  "sidebar.recoloredToast": ["Color updated", "颜色已更新"],
  "sidebar.duplicatedToast": ["Duplicated", "已创建副本"],
  "sidebar.exportedToast": ["Exported", "已导出"],
  "sidebar.exportEmptyToast": ["This project has no assets to export", "此项目没有可导出的素材"],
  "sidebar.movedIntoToast": [
    (project: string, count: number) => `Moved into "${project}"${ifSeveral(count)}`,
    (project: string, count: number) => `已移入“${project}”${ifSeveral(count)}`,
  ],
  "sidebar.taggedToast": [
    (tag: string, count: number) => `Added tag "${tag}"${ifSeveral(count)}`,
    (tag: string, count: number) => `已添加标签“${tag}”${ifSeveral(count)}`,
  ],
  "sidebar.movedToTrashToast": [
    (count: Count) => `Moved to trash (${grouped(count)})`,
    (count: Count) => `已移到回收站（${grouped(count)}）`,
  ],

  "sidebar.renameTagTitle": ["Rename Tag", "重命名标签"],
  "sidebar.renameTagPrompt": [(tag: string) => `Rename tag "${tag}" to:`, (tag: string) => `将标签“${tag}”重命名为：`],
  "sidebar.tagRenamedToast": [
    (count: Count) => `Renamed, affecting ${counted(count, "asset")}`,
    (count: Count) => `已重命名，涉及 ${grouped(count)} 个素材`,
  ],
  "sidebar.deleteTagTitle": ["Delete Tag", "删除标签"],
  "sidebar.confirmDeleteTag": [
    (tag: string) => `Delete tag "${tag}"? It will be removed from all assets, without deleting the assets themselves.`,
    (tag: string) => `删除标签“${tag}”？它将从所有素材上移除，素材本身不会被删除。`,
  ],
  "sidebar.tagDeletedToast": [
    (count: Count) => `Deleted, affecting ${counted(count, "asset")}`,
    (count: Count) => `已删除，涉及 ${grouped(count)} 个素材`,
  ],

  "smartFolders.newTitle": ["New Smart View", "新建智能视图"],
  "smartFolders.editTitle": ["Edit Smart View", "编辑智能视图"],
  "smartFolders.fieldTag": ["Tag", "标签"],
  "smartFolders.fieldSource": ["Source", "来源"],
  "smartFolders.fieldRating": ["Rating", "评分"],
  "smartFolders.fieldAddedAfter": ["Added After", "添加时间晚于"],
  "smartFolders.fieldAddedBefore": ["Added Before", "添加时间早于"],
  "smartFolders.fieldHasFiles": ["Has Files", "有文件"],
  "smartFolders.opHas": ["Contains", "包含"],
  "smartFolders.opNot": ["Not Contains", "不包含"],
  "smartFolders.opEq": ["Equals", "等于"],
  "smartFolders.valuePlaceholder": ["Value", "值"],
  "smartFolders.field": ["Field", "字段"],
  "smartFolders.operator": ["Comparison", "比较方式"],
  "smartFolders.removeRule": ["Remove rule", "移除规则"],

  "smartFolders.detecting": ["Detecting…", "识别中…"],
  "smartFolders.noSeriesDetected": [
    "No series detected (exact-name duplicates should use the Duplicate Check feature instead)",
    "没有识别到系列（名称完全相同的重复素材请使用“检查重复”）",
  ],
  "smartFolders.seriesCount": [(count: Count) => `(${grouped(count)})`, (count: Count) => `（${grouped(count)}）`],
  "smartFolders.alreadyInSameCollection": ["Already in the same project", "已在同一项目中"],
  "smartFolders.createCollectionBtn": ["Create Project", "创建项目"],
  "smartFolders.createdBtn": ["Created", "已创建"],
  "smartFolders.errorPrefix": ["Error: ", "错误："],
} satisfies Texts;
