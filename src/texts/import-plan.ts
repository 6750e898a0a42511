import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The read-only plan that is shown before an import writes anything. */
export const importPlan = {
  "importPreflight.title": ["Review Import Plan", "确认导入计划"],
  "importPreflight.readOnlyHint": [
    "Nothing has been written yet. Confirm the plan before continuing.",
    "尚未写入任何内容，请确认计划后再继续。",
  ],
  "importPreflight.reviewBtn": ["Review Import", "预览导入"],
  "importPreflight.confirmBtn": ["Import Now", "立即导入"],
  "importPreflight.preparing": ["Preparing a read-only preview…", "正在准备只读预览…"],
  "importPreflight.loadFailed": [
    (reason: string) => `Could not prepare the import preview: ${reason}`,
    (reason: string) => `无法准备导入预览：${reason}`,
  ],
  "importPreflight.status.ready": ["Ready", "就绪"],
  "importPreflight.status.review": ["Review needed", "需要确认"],
  "importPreflight.status.blocked": ["Blocked", "已阻止"],

  "importPreflight.metric.items": ["Items", "条目"],
  "importPreflight.metric.files": ["Files", "文件"],
  "importPreflight.metric.bytes": ["Total size", "总大小"],
  "importPreflight.metric.create": ["New", "新建"],
  "importPreflight.metric.reused": ["Reused", "复用"],
  "importPreflight.metric.ignored": ["Ignored", "忽略"],
  "importPreflight.metric.review": ["Review", "待确认"],
  "importPreflight.metric.failed": ["Failed", "失败"],

  "importPreflight.target": ["Target", "目标"],
  "importPreflight.libraryRoot": ["Library root", "素材库根目录"],
  "importPreflight.requiredSpace": ["Space required", "所需空间"],
  "importPreflight.availableSpace": ["Space available", "可用空间"],
  "importPreflight.unknownSpace": ["Unavailable", "无法获取"],

  "importPreflight.groupingLabel": ["Project grouping", "项目分组"],
  "importPreflight.groupingAuto": ["Recommended: child folders are projects", "推荐：每个子文件夹作为一个项目"],
  "importPreflight.groupingSingle": ["Keep the selected folder as one project", "将所选文件夹作为一个项目"],
  "importPreflight.groupingFiles": ["Create one asset per supported file", "每个支持的文件创建一个素材"],
  "importPreflight.groupingHint": [
    (count: Count) =>
      `This plan creates ${counted(count, "asset")}. Changing it reruns preflight and does not import yet.`,
    (count: Count) => `此计划将创建 ${grouped(count)} 个素材。更改分组会重新预检，不会立即导入。`,
  ],

  "importPreflight.risk.review_required": [
    "Some items conflict with existing assets and will need review in the receipt.",
    "部分条目与已有素材冲突，需要在导入结果中确认。",
  ],
  "importPreflight.risk.failed_items": [
    "One or more items are invalid or unreadable and must be resolved first.",
    "有条目无效或无法读取，请先处理。",
  ],
  "importPreflight.risk.damaged_items": [
    "Damaged items stay out. All others can be imported.",
    "损坏的条目不会导入，其余条目可以正常导入。",
  ],
  "importPreflight.risk.insufficient_space": [
    "There is not enough free disk space. Import is blocked.",
    "磁盘可用空间不足，无法导入。",
  ],
  "importPreflight.risk.large_import": [
    "This is a large import and may take a while.",
    "导入内容较多，可能需要一些时间。",
  ],
  "importPreflight.risk.legacy_productpack_unverified": [
    "This legacy ProductPack declares no schema/version and has no complete integrity guarantee. Import only from a trusted source and review its product data and media afterward.",
    "此旧版 ProductPack 未声明格式与版本，完整性无法完全保证。请仅从可信来源导入，并在导入后检查商品资料和媒体。",
  ],
  "importPreflight.risk.unknown": [
    (code: string) => `Attention required: ${code}`,
    (code: string) => `需要注意：${code}`,
  ],

  "importPreflight.decisionCreate": [
    (count: Count) => counted(count, "item will be created as a new asset.", "items will be created as new assets."),
    (count: Count) => `${grouped(count)} 个条目将创建为新素材。`,
  ],
  "importPreflight.decisionReuse": [
    (count: Count) =>
      `${counted(count, "byte-identical item")} will reuse existing assets; no duplicates will be created.`,
    (count: Count) => `${grouped(count)} 个内容完全相同的条目将复用已有素材，不会产生重复。`,
  ],
  "importPreflight.decisionMixed": [
    (_count: Count) =>
      "Files that are there already, or look like another asset, stay out. Only what is new will be imported.",
    (_count: Count) => "已存在或与其他素材相似的文件不会导入，只导入新文件。",
  ],
  "importPreflight.decisionIgnore": [
    (count: Count) =>
      `${counted(count, "item")} will be ignored by the current incremental rule; source files stay unchanged.`,
    (count: Count) => `${grouped(count)} 个条目将按当前增量规则忽略，源文件保持不变。`,
  ],
  "importPreflight.decisionUnsupported": [
    (count: Count) => `${counted(count, "item")} can't be imported and will be ignored; source files stay unchanged.`,
    (count: Count) => `${grouped(count)} 个条目无法导入，将被忽略，源文件保持不变。`,
  ],
  "importPreflight.decisionReview": [
    (count: Count) =>
      counted(
        count,
        "item looks like another asset. It won't be imported unless you choose “Keep both”.",
        "items look like other assets. They won't be imported unless you choose “Keep both”.",
      ),
    (count: Count) => `${grouped(count)} 个条目与其他素材相似。除非选择“两者都保留”，否则不会导入。`,
  ],
  "importPreflight.decisionConflict": [
    (count: Count) =>
      counted(
        count,
        "item looks like another asset. It won't be imported.",
        "items look like other assets. They won't be imported.",
      ),
    (count: Count) => `${grouped(count)} 个条目与其他素材相似，不会导入。`,
  ],
  "importPreflight.decisionIncomplete": [
    (count: Count) =>
      counted(
        count,
        "item seems to be damaged or incomplete. It will be imported as it is.",
        "items seem to be damaged or incomplete. They will be imported as they are.",
      ),
    (count: Count) => `${grouped(count)} 个条目可能已损坏或不完整，将按原样导入。`,
  ],
  "importPreflight.seePackages": ["What is missing stands below, under “Packages”.", "缺少的内容见下方“模型包”。"],

  "importPreflight.keepAllTitle": ["New, but with the name of another asset", "内容是新的，但与其他素材同名"],
  "importPreflight.keepAllHint": [
    "Answers for all of them, listed or not. Likely copies still ask.",
    "一次回答所有此类条目，包括未列出的。可能的副本仍会逐个询问。",
  ],
  "importPreflight.moreQuestions": [
    (count: Count) => `…${counted(count, "more question")}`,
    (count: Count) => `…另有 ${grouped(count)} 个问题`,
  ],
  "importPreflight.duplicateTitle": ["Possible duplicate found", "发现可能的重复项"],
  "importPreflight.duplicateIncoming": [(name: string) => `Incoming: ${name}`, (name: string) => `导入：${name}`],
  "importPreflight.duplicateExisting": [(name: string) => `Existing: ${name}`, (name: string) => `已有：${name}`],
  "importPreflight.duplicateInImport": [
    (name: string) => `Also in this import: ${name}`,
    (name: string) => `同在此次导入中：${name}`,
  ],
  "importPreflight.duplicateUseExisting": ["Use existing", "使用已有素材"],
  "importPreflight.duplicateKeepBoth": ["Keep both", "两者都保留"],
  "importPreflight.duplicateCompare": ["Compare differences", "比较差异"],
  "importPreflight.duplicateComparing": ["Loading the existing asset…", "正在加载已有素材…"],
  "importPreflight.duplicateCompareResult": [
    (incomingFiles: Count, incomingSize: string, existingFiles: Count, existingSize: string) =>
      `Incoming: ${counted(incomingFiles, "file")} / ${incomingSize}; existing: ${counted(existingFiles, "file")} / ${existingSize}`,
    (incomingFiles: Count, incomingSize: string, existingFiles: Count, existingSize: string) =>
      `导入：${grouped(incomingFiles)} 个文件 / ${incomingSize}；已有：${grouped(existingFiles)} 个文件 / ${existingSize}`,
  ],
  "importPreflight.duplicateCompareFailed": [
    "The existing asset could not be loaded. You can still keep both.",
    "无法加载已有素材，你仍可选择两者都保留。",
  ],

  "importPreflight.packageDetails": ["Packages", "模型包"],
  "importPreflight.packageObj": ["OBJ project", "OBJ 项目"],
  "importPreflight.package3mf": ["3MF project", "3MF 项目"],
  "importPreflight.packageZip": ["ZIP package", "ZIP 压缩包"],
  "importPreflight.packageProject": ["Project folder", "项目文件夹"],
  "importPreflight.packageReady": ["Dependencies complete", "依赖完整"],
  "importPreflight.packageReview": ["Action needed", "需要处理"],
  "importPreflight.packageMissing": [(files: string) => `Missing: ${files}`, (files: string) => `缺少：${files}`],
  "importPreflight.packageUnsafe": [
    (references: string) => `Unsafe external references: ${references}`,
    (references: string) => `不安全的外部引用：${references}`,
  ],
  "importPreflight.packageDamaged3mf": [
    "The 3MF structure is damaged or missing model data. Export it again from the source app.",
    "3MF 结构已损坏或缺少模型数据，请从原软件重新导出。",
  ],
  "importPreflight.packageDamagedZip": [
    "The ZIP cannot be read or is damaged. Download it again or inspect it after extraction.",
    "ZIP 无法读取或已损坏，请重新下载，或解压后检查。",
  ],
  "importPreflight.packageEmptyZip": ["The ZIP is empty and has nothing to import.", "ZIP 是空的，没有可导入的内容。"],
  "importPreflight.packageOpaque": [
    "This package is large. Plivora will preserve the original and generate previews after import.",
    "此文件包较大，Plivora 会保留原文件，并在导入后生成预览。",
  ],
  "importPreflight.package3mfCounts": [
    (parts: Count, objects: Count, buildItems: Count) =>
      `${counted(parts, "model part")}, ${counted(objects, "object")}, ${counted(buildItems, "build item")}`,
    (parts: Count, objects: Count, buildItems: Count) =>
      `${grouped(parts)} 个模型部件，${grouped(objects)} 个对象，${grouped(buildItems)} 个构建项`,
  ],
  "importPreflight.packageCounts": [
    (files: Count, models: Count) => `${counted(files, "file")}, including ${counted(models, "model")}`,
    (files: Count, models: Count) => `${grouped(files)} 个文件，其中 ${grouped(models)} 个模型`,
  ],
} satisfies Texts;
