import { type Count, counted, grouped, ifGiven, type Texts } from "./wording.ts";

/** Export to a folder of this computer: the options, the questions before, the progress and the receipt. */
export const exportToComputer = {
  "export.toComputer": ["Export to Computer", "导出到电脑"],
  "export.filesToComputer": ["Export Asset Files to Computer", "将素材文件导出到电脑"],
  "export.metadataCsv": ["Export metadata table (CSV)", "导出元数据表（CSV）"],
  "export.openFolder": ["Show in Folder", "在文件夹中显示"],
  "export.selectionFolder": ["Plivora batch export", "Plivora 批量导出"],

  "export.optionsTitle": ["Export options", "导出选项"],
  "export.conflictLabel": ["If the destination name already exists", "如果目标位置已有同名内容"],
  "export.conflictRename": ["Create a safe numbered copy", "另存为带编号的副本"],
  "export.conflictSkip": ["Skip this export", "跳过本次导出"],
  "export.conflictOverwrite": ["Replace the existing export", "替换已有的导出"],
  "export.includeManifest": ["Include Plivora metadata manifest", "附带 Plivora 元数据清单"],
  "export.manifestHint": [
    "The manifest keeps names, tags, notes, ratings, asset types, and exported file mappings.",
    "清单会保留名称、标签、备注、评分、素材类型以及导出文件的对应关系。",
  ],

  // questions before the export
  "export.preflightTitle": ["Confirm export", "确认导出"],
  "export.preflightSummary": [
    (files: Count, size: string, folder: string) =>
      `${counted(files, "file")} (${size}) will be exported to “${folder}”. Continue?`,
    (files: Count, size: string, folder: string) => `将 ${grouped(files)} 个文件（${size}）导出到“${folder}”。继续吗？`,
  ],
  "export.preflightCollision": [
    (files: Count, size: string, name: string) =>
      `${counted(files, "file")} (${size}) will be exported. The destination already has something of that name, so this one will be saved as “${name}”. Continue?`,
    (files: Count, size: string, name: string) =>
      `将导出 ${grouped(files)} 个文件（${size}）。目标位置已有同名内容，因此会安全地另存为“${name}”。继续吗？`,
  ],
  "export.preflightSkip": [
    (name: string) =>
      `The destination already has “${name}”, so this export will be skipped, as set in the options. Continue?`,
    (name: string) => `目标位置已有“${name}”，按当前选项将跳过本次导出。继续吗？`,
  ],
  "export.preflightMissing": [
    (count: Count) =>
      `${counted(count, "source file is", "source files are")} missing or can't be read. Restore or relink first.`,
    (count: Count) => `${grouped(count)} 个源文件缺失或无法读取，请先恢复或重新连接。`,
  ],
  "export.start": ["Start export", "开始导出"],
  "export.overwriteTitle": ["Replace the existing export?", "替换已有的导出？"],
  "export.overwriteBody": [
    (name: string) =>
      `The new export takes the place of “${name}”. Every file there is part of the new export, too. Continue?`,
    (name: string) => `新的导出将替换“${name}”。该文件夹中的所有内容也都包含在新的导出中。继续吗？`,
  ],
  "export.overwriteRemoves": [
    (name: string, count: Count, files: string) =>
      `The new export takes the place of “${name}”. ${counted(count, "file")} there will be deleted for good, since the new export lacks what is in them: ${files}`,
    (name: string, count: Count, files: string) =>
      `新的导出将替换“${name}”。其中 ${grouped(count)} 个文件的内容不在新的导出中，将被永久删除：${files}`,
  ],
  "export.overwriteConfirm": ["Replace and export", "替换并导出"],

  // why an export can't begin
  "export.noFiles": ["The selection has no local files to export", "所选内容没有可导出的本地文件"],
  "export.desktopRequired": [
    "Export to computer is only available in the Plivora desktop app",
    "只有 Plivora 桌面版才能导出到电脑",
  ],
  "export.alreadyRunning": ["An export is already running", "已有导出正在进行"],
  "export.mixedProductPackUnsupported": [
    "Product packages can't be exported together with other assets. Export each product package separately.",
    "商品包不能与普通素材一起导出，请单独导出每个商品包。",
  ],
  "export.productPackMissing": [
    (count: Count) =>
      `ProductPack export is blocked: ${grouped(count)} attachment(s) are missing. Restore or re-link them first.`,
    (count: Count) => `无法导出 ProductPack：缺少 ${grouped(count)} 个附件，请先恢复或重新关联。`,
  ],
  "export.selectionChanged": [
    (missing: Count) =>
      `${counted(missing, "selected asset was deleted or is", "selected assets were deleted or are")} no longer available. Refresh the library and select again.`,
    (missing: Count) => `${grouped(missing)} 个所选素材已被删除或不再可用，请刷新素材库后重新选择。`,
  ],
  "export.collectionChanged": [
    (expected: Count, read: Count) =>
      `The project changed while the export was being prepared: ${counted(expected, "asset")} expected, ${grouped(read)} read. Please try again.`,
    (expected: Count, read: Count) =>
      `准备导出时项目内容发生了变化：应有 ${grouped(expected)} 个素材，实际读取 ${grouped(read)} 个。请重试。`,
  ],
  "export.tooManyAssets": [
    (count: Count, limit: Count) =>
      `This export has ${counted(count, "asset")}; the limit is ${grouped(limit)} per export. Split it into several projects.`,
    (count: Count, limit: Count) =>
      `本次导出包含 ${grouped(count)} 个素材，超过单次上限 ${grouped(limit)} 个，请拆分为多个项目。`,
  ],
  "export.unknownError": ["Unknown error", "未知错误"],

  // progress and receipt
  "export.progressLabel": ["Export progress", "导出进度"],
  "export.status.running": ["Exporting…", "导出中…"],
  "export.status.completed": ["Export complete", "导出完成"],
  "export.status.partial": ["Partly exported", "部分导出"],
  "export.status.failed": ["Export failed", "导出失败"],
  "export.status.cancelled": ["Export cancelled", "导出已取消"],
  "export.status.empty": ["No files to export", "没有可导出的文件"],
  "export.status.skipped": ["Skipped: the name already exists", "已跳过：已有同名内容"],
  "export.progressDetail": [
    (done: Count, total: Count, file: string) => `${grouped(done)} / ${counted(total, "file")}${ifGiven(" · ", file)}`,
    (done: Count, total: Count, file: string) => `${grouped(done)} / ${grouped(total)} 个文件${ifGiven(" · ", file)}`,
  ],
  "export.productPackProgress": [
    (files: Count, size: string) =>
      `Compressing ${counted(files, "source file")} (${size}). The size of the package is shown when it is done.`,
    (files: Count, size: string) => `正在压缩 ${grouped(files)} 个源文件（${size}），完成后显示实际大小。`,
  ],
  "export.settling": ["Waiting until the disk has written everything…", "正在等待磁盘写入全部内容…"],
  "export.receiptDetail": [
    (exported: Count, failed: Count, withoutFiles: Count) =>
      `Exported ${grouped(exported)} · Failed ${grouped(failed)} · Assets without local files ${grouped(withoutFiles)}`,
    (exported: Count, failed: Count, withoutFiles: Count) =>
      `已导出 ${grouped(exported)} · 失败 ${grouped(failed)} · 无本地文件的素材 ${grouped(withoutFiles)}`,
  ],
  "export.placeForgotten": [
    "Plivora has forgotten where this export is. Look in the folder that you chose.",
    "Plivora 已不记得此次导出的位置，请到您选择的文件夹中查看。",
  ],
  "export.failureDetails": ["Show failed files", "显示失败的文件"],
  "export.cancel": ["Cancel Export", "取消导出"],
  "export.dismiss": ["Dismiss", "关闭"],
  "export.completedToast": [
    (count: Count) => `${counted(count, "file")} exported`,
    (count: Count) => `已导出 ${grouped(count)} 个文件`,
  ],
  "export.partialToast": [
    (exported: Count, failed: Count) => `${counted(exported, "file")} exported, ${grouped(failed)} failed`,
    (exported: Count, failed: Count) => `已导出 ${grouped(exported)} 个文件，${grouped(failed)} 个失败`,
  ],
  "export.cancelledToast": [
    "Export cancelled. Nothing unfinished was left behind.",
    "导出已取消，没有留下未完成的文件。",
  ],
  "export.skippedToast": [
    "Export skipped: the destination already has that name",
    "已按所选方式跳过导出：目标位置已有同名内容",
  ],
  "export.failedToast": [(reason: string) => `Export failed: ${reason}`, (reason: string) => `导出失败：${reason}`],
} satisfies Texts;
