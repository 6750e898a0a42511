import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Import runs: the progress dock and the receipt afterwards. */
export const importRuns = {
  // dock
  "importDock.title": ["Import progress", "导入进度"],
  "importDock.activeSummary": [
    (count: Count) => counted(count, "active import"),
    (count: Count) => `${grouped(count)} 个导入进行中`,
  ],
  "importDock.finishedSummary": ["Latest import result", "最近一次导入结果"],
  "importDock.genericImport": ["Local import", "本地导入"],
  "importDock.progressLabel": ["Import progress", "导入进度"],
  "importDock.expand": ["Expand import progress", "展开导入进度"],
  "importDock.collapse": ["Collapse import progress", "收起导入进度"],
  "importDock.pause": ["Pause", "暂停"],
  "importDock.resume": ["Resume", "继续"],
  "importDock.cancel": ["Cancel", "取消"],
  "importDock.cancelling": ["Cancelling…", "取消中…"],
  "importDock.dismiss": ["Dismiss", "关闭"],
  "importDock.actionFailed": [
    (reason: string) => `Could not update import: ${reason}`,
    (reason: string) => `无法更新导入状态：${reason}`,
  ],

  // receipt
  "importReceipt.view": ["View", "查看"],
  "importReceipt.loading": ["Loading receipt…", "正在加载导入结果…"],
  "importReceipt.loadFailed": [
    (reason: string) => `Could not load import receipt: ${reason}`,
    (reason: string) => `无法加载导入结果：${reason}`,
  ],
  "importReceipt.noItems": ["This receipt has no items.", "此次导入没有任何条目。"],
  "importReceipt.processed": [
    (processed: Count, total: Count) => `Processed ${grouped(processed)}/${grouped(total)}`,
    (processed: Count, total: Count) => `已处理 ${grouped(processed)}/${grouped(total)}`,
  ],
  "importReceipt.imported": [
    (count: Count) => `${grouped(count)} added`,
    (count: Count) => `新增 ${grouped(count)} 个`,
  ],
  "importReceipt.review": [
    (count: Count) => `${grouped(count)} not imported`,
    (count: Count) => `未导入 ${grouped(count)} 个`,
  ],
  "importReceipt.failed": [(count: Count) => `${grouped(count)} failed`, (count: Count) => `失败 ${grouped(count)} 个`],
  "importReceipt.files": [(count: Count) => counted(count, "file"), (count: Count) => `${grouped(count)} 个文件`],
  "importReceipt.lookalikes": [
    "(without files that look like another asset: these weren't imported)",
    "（部分文件与其他素材相似，未导入）",
  ],
  "importReceipt.unsupported": [
    (kinds: string) => `Unsupported files: ${kinds}`,
    (kinds: string) => `不支持的文件：${kinds}`,
  ],
  "importReceipt.otherFiles": [
    (count: Count) => counted(count, "other", "others"),
    (count: Count) => `${grouped(count)} 个其他文件`,
  ],
  "importReceipt.reviewHint": [
    "Some items weren't imported, since they look like other assets. To add them, import them again and choose “Keep both”.",
    "有条目因与其他素材相似而未导入。要添加它们，请重新导入并选择“两者都保留”。",
  ],
  "importReceipt.outcome.imported": ["Added", "已新增"],
  "importReceipt.outcome.deleted": ["Added, now deleted", "已新增，现已删除"],
  "importReceipt.outcome.reused": ["Reused", "已复用"],
  "importReceipt.outcome.ignored": ["Ignored", "已忽略"],
  "importReceipt.outcome.review": ["Needs review", "待确认"],
  "importReceipt.outcome.failed": ["Failed", "失败"],
  "importReceipt.outcome.pending": ["Not processed", "未处理"],
  "importReceipt.retry": ["Retry Failed Items", "重试失败的条目"],
  "importReceipt.retryStarted": ["Retry started with the reselected source", "已用重新选择的来源开始重试"],
  "importReceipt.retryFailed": [
    (reason: string) => `Retry failed: ${reason}`,
    (reason: string) => `重试失败：${reason}`,
  ],
  "importReceipt.retryReconnect": [
    "This source cannot be restored automatically. Reselect the original source from the Add menu.",
    "无法自动恢复此来源，请从“添加”菜单重新选择原来源。",
  ],
  "importReceipt.undo": ["Undo Added Assets", "撤销新增的素材"],
  "importReceipt.undoConfirmTitle": ["Undo this import?", "撤销此次导入？"],
  "importReceipt.undoConfirmBody": [
    "Only assets newly created by this run will move to Trash. Reused assets and source files will not be deleted.",
    "只有此次导入新建的素材会移到回收站，复用的素材和源文件不会被删除。",
  ],
  "importReceipt.undoSuccess": [
    (count: Count) => `Undid ${counted(count, "added asset")}`,
    (count: Count) => `已撤销 ${grouped(count)} 个新增素材`,
  ],
  "importReceipt.undoPartial": [
    (undone: Count, kept: Count) =>
      `Undid ${grouped(undone)}; kept ${counted(kept, "asset")} changed or referenced after import. Review them in asset details.`,
    (undone: Count, kept: Count) =>
      `已撤销 ${grouped(undone)} 个；保留了 ${grouped(kept)} 个导入后已更改或被引用的素材，请在素材详情中查看。`,
  ],
  "importReceipt.undoFailed": [
    (reason: string) => `Could not undo: ${reason}`,
    (reason: string) => `无法撤销：${reason}`,
  ],
  "importReceipt.diagnostics": ["Export Diagnostics", "导出诊断信息"],
  "importReceipt.diagnosticsStarted": [
    "Exporting a redacted JSON + CSV diagnostic package",
    "正在导出已脱敏的 JSON + CSV 诊断包",
  ],
} satisfies Texts;
