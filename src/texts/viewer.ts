import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Previews of all kinds of files, the folder view of an asset, and the print estimate. */
export const viewer = {
  "mediaPreview.label": ["Media Preview", "媒体预览"],
  "fallbackPreview.label": ["Generic Preview", "通用预览"],
  "viewerDom.load3dModelBtn": ["Load 3D model", "加载 3D 模型"],

  // 3D models
  "viewer.webglUnavailable": [
    "3D preview unavailable on this device (WebGL not enabled)",
    "此设备无法进行 3D 预览（未启用 WebGL）",
  ],
  "viewer.modelLoadFailed": ["3D model failed to load", "3D 模型加载失败"],
  "viewer.unsupportedCadHint": [
    (format: string, product: string) =>
      `Detected a ${format} file — direct preview isn't supported. Export it as STEP (.step/.stp) from ${product} and re-add it for a full preview.`,
    (format: string, product: string) =>
      `检测到 ${format} 文件，暂不支持直接预览。请在 ${product} 中导出为 STEP（.step/.stp）后重新添加，即可完整预览。`,
  ],
  "viewer.solidLabel": ["Solid", "实体"],
  "viewer.showWhole": ["Show All", "显示全部"],
  "viewer.unnamedPart": ["Unnamed Part", "未命名零件"],
  "viewer.partFallbackName": [(number: Count) => `Part ${number}`, (number: Count) => `零件 ${number}`],
  "viewer.splittingLabel": ["Splitting…", "拆分中…"],
  "viewer.totalVolume": [
    (volume: Count, parts: Count) => `Total Volume: ${grouped(volume)} cm³ (${counted(parts, "part")})`,
    (volume: Count, parts: Count) => `总体积：${grouped(volume)} cm³（${grouped(parts)} 个零件）`,
  ],
  "viewer.partVolume": [
    (volume: Count) => `Part Volume: ${grouped(volume)} cm³`,
    (volume: Count) => `零件体积：${grouped(volume)} cm³`,
  ],
  "viewer.meshVolume": [
    (volume: Count) => `Mesh Volume: ${grouped(volume)} cm³`,
    (volume: Count) => `网格体积：${grouped(volume)} cm³`,
  ],

  // print estimate
  "viewer.minutesUnit": [(minutes: Count) => `${minutes} min`, (minutes: Count) => `${minutes} 分钟`],
  "viewer.hoursUnit": [(hours: Count) => `${hours}h`, (hours: Count) => `${hours} 小时`],
  "viewer.materialFillLabel": [
    (material: string, infill: Count) => `${material} · ${infill}% infill`,
    (material: string, infill: Count) => `${material} · 填充 ${infill}%`,
  ],
  "viewer.estimateSummary": [
    (material: string, infill: Count, time: string) => `${material} · ${infill}% infill · ~${time} print time`,
    (material: string, infill: Count, time: string) => `${material} · 填充 ${infill}% · 打印约 ${time}`,
  ],
  "estimate.needsModel": [
    "The material estimate appears here as soon as a 3D model is shown above.",
    "上方显示 3D 模型后，这里会给出耗材估算。",
  ],
  "estimate.material": ["Material", "材料"],
  "estimate.basis": ["Price basis", "计价方式"],
  "estimate.perKg": ["Per kilogram", "按千克"],
  "estimate.perSpool": ["Per spool", "按卷"],
  "estimate.kgPrice": ["Price per kg", "每千克价格"],
  "estimate.spoolPrice": ["Price per spool", "每卷价格"],
  "estimate.netWeight": ["Net filament weight per spool (g)", "每卷耗材净重（克）"],
  "estimate.enterPrice": ["Enter a valid price", "请输入有效的价格"],
  "estimate.enterWeight": ["Enter a net spool weight above zero", "请输入大于零的每卷净重"],
  "estimate.cost": [
    (cost: string, kilogramPrice: string) => `Estimated material cost: ${cost} · ${kilogramPrice}/kg`,
    (cost: string, kilogramPrice: string) => `预计材料成本：${cost} · ${kilogramPrice}/kg`,
  ],

  // pictures, sound, video, documents
  "viewer.imagePreviewSuffix": [
    (format: string) => `${format} Image Preview`,
    (format: string) => `${format} 图片预览`,
  ],
  "viewer.psbNotSupportedHint": [
    "Detected a PSB file (Photoshop's Large Document Format) — direct preview isn't supported. Regular PSD files preview fine.",
    "检测到 PSB 文件（Photoshop 大型文档格式），暂不支持直接预览。普通 PSD 文件可以正常预览。",
  ],
  "viewer.pdfPreviewLabel": ["PDF Document Preview", "PDF 文档预览"],
  "viewer.videoPreviewLabel": ["Video Preview", "视频预览"],
  "viewer.videoNotSupported": ["Browser doesn't support this video format", "浏览器不支持此视频格式"],
  "viewer.audioPreviewLabel": ["Audio File Preview", "音频文件预览"],
  "viewer.noBuiltinPreview": [
    (format: string) => `${format} file (no built-in preview)`,
    (format: string) => `${format} 文件（无内置预览）`,
  ],

  // spreadsheets and texts
  "viewer.spreadsheetPreviewLabel": [
    (format: string) => `${format} Spreadsheet Preview`,
    (format: string) => `${format} 表格预览`,
  ],
  "viewer.spreadsheetTruncated": [
    (shown: Count, total: Count) => `Showing first ${grouped(shown)} of ${grouped(total)} rows`,
    (shown: Count, total: Count) => `仅显示前 ${grouped(shown)} 行，共 ${grouped(total)} 行`,
  ],
  "viewer.spreadsheetParseFailedHint": [
    "Failed to parse this spreadsheet — the file may be corrupt or in an unsupported variant.",
    "无法解析此表格，文件可能已损坏或属于不支持的变体。",
  ],
  "viewer.numbersNotSupportedHint": [
    "Detected an Apple Numbers file — direct preview isn't supported. Export as XLSX or CSV and re-add it to preview normally.",
    "检测到 Apple Numbers 文件，暂不支持直接预览。请导出为 XLSX 或 CSV 后重新添加，即可正常预览。",
  ],
  "viewer.textPreviewLabel": ["Text Preview", "文本预览"],
  "viewer.textTruncated": [
    (limit: Count) => `Content too long — showing first ${grouped(limit)} characters`,
    (limit: Count) => `内容过长，仅显示前 ${grouped(limit)} 个字符`,
  ],
  "viewer.textParseFailedHint": ["Failed to read this text file.", "无法读取此文本文件。"],
  "viewer.editBtn": ["Edit", "编辑"],
  "viewer.saveBtn": ["Save", "保存"],
  "viewer.cancelBtn": ["Cancel", "取消"],
  "viewer.savingLabel": ["Saving…", "保存中…"],
  "viewer.saveSuccessToast": ["Saved", "已保存"],
  "viewer.saveFailedPrefix": ["Save failed: ", "保存失败："],
  "viewer.changedMeanwhile": [
    "Not saved: another program has changed this file. Copy what you have typed, and open the file again.",
    "未保存：此文件已被其他程序修改。请先复制你输入的内容，再重新打开该文件。",
  ],

  // folder view
  "folderView.selectAll": ["Select All", "全选"],
  "folderView.deselectAll": ["Deselect All", "取消全选"],
  "folderView.clickToPreview": ["Click to preview", "点击预览"],
  "folderView.pathCopied": ["Path copied", "路径已复制"],
  "folderView.coverLabel": ["Cover", "封面"],
  "folderView.fileLabel": ["File", "文件"],
  "folderView.fileNameLabel": ["File Name", "文件名"],
  "folderView.fileSizeLabel": ["File size", "文件大小"],
  "folderView.formatLabel": ["Format", "格式"],
  "folderView.sizeLabel": ["Size", "大小"],
  "folderView.dimXLabel": ["Width", "宽"],
  "folderView.dimYLabel": ["Depth", "深"],
  "folderView.dimZLabel": ["Height", "高"],
  "folderView.triangleCountLabel": ["Triangles", "三角面数"],
  "folderView.loading": ["Loading…", "加载中…"],
  "folderView.loadFailed": ["Failed to load", "加载失败"],
  "folderView.parse3mfFailed": ["The 3MF file couldn't be read", "无法读取此 3MF 文件"],
  "folderView.showHideDims": ["Show/hide dimensions", "显示/隐藏尺寸"],
  "folderView.wireframe": ["Wireframe", "线框"],
  "folderView.resetView": ["Reset view", "重置视图"],
} satisfies Texts;
