import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Assets that stay where the user keeps them: whether their files are still there, and how to find them again. */
export const sourceHealth = {
  "sourceHealth.title": ["Source reference", "源文件引用"],
  "sourceHealth.checking": ["Checking the source reference…", "正在检查源文件引用…"],
  "sourceHealth.checkAgain": ["Check Again", "重新检查"],
  "sourceHealth.relink": ["Find Source…", "查找源文件…"],
  "sourceHealth.checkFailed": [
    (reason: string) => `Could not check the source: ${reason}`,
    (reason: string) => `无法检查源文件：${reason}`,
  ],
  "sourceHealth.healthyTitle": ["Source connected", "源文件已连接"],
  "sourceHealth.healthyDetail": [
    (available: Count, expected: Count) =>
      `${grouped(available)}/${grouped(expected)} referenced files are available. Plivora will not move or delete these source files.`,
    (available: Count, expected: Count) =>
      `${grouped(available)}/${grouped(expected)} 个引用的文件可用。Plivora 不会移动或删除这些源文件。`,
  ],
  "sourceHealth.missingTitle": ["Source disconnected", "源文件已断开"],
  "sourceHealth.missingDetail": [
    (missing: Count, expected: Count) =>
      `${grouped(missing)} of ${grouped(expected)} referenced files cannot be found. They may have been moved, renamed, or deleted.`,
    (missing: Count, expected: Count) =>
      `${grouped(expected)} 个引用的文件中有 ${grouped(missing)} 个找不到，可能已被移动、重命名或删除。`,
  ],
  "sourceHealth.changedTitle": ["Source content changed", "源文件内容已更改"],
  "sourceHealth.changedDetail": [
    (changed: Count) =>
      `${counted(changed, "referenced file no longer matches", "referenced files no longer match")} the imported size or content fingerprint.`,
    (changed: Count) => `${grouped(changed)} 个引用的文件与导入时的大小或内容指纹不一致。`,
  ],
  "sourceHealth.offlineTitle": ["Source drive is offline", "源文件所在磁盘已离线"],
  "sourceHealth.offlineDetail": [
    "Reconnect the external drive, network share, or storage device, then check again.",
    "请重新连接外接磁盘、网络共享或存储设备，然后重新检查。",
  ],
  "sourceHealth.inaccessibleTitle": ["Source access denied", "无权访问源文件"],
  "sourceHealth.inaccessibleDetail": [
    "Restore read permission for the source folder, then check again.",
    "请恢复源文件夹的读取权限，然后重新检查。",
  ],
  "sourceHealth.invalidTitle": ["Source reference is incomplete", "源文件引用不完整"],
  "sourceHealth.invalidDetail": [
    "This older reference has no verifiable file information. Use Find Source to reconnect it.",
    "这条较早的引用没有可验证的文件信息，请用“查找源文件”重新连接。",
  ],

  "sourceRelink.desktopOnly": [
    "Choose the source folder in the Plivora desktop app.",
    "请在 Plivora 桌面版中选择源文件夹。",
  ],
  "sourceRelink.scanning": ["Safely scanning the selected location…", "正在安全扫描所选位置…"],
  "sourceRelink.noCandidates": [
    "No safely verifiable match was found. The existing reference was not changed.",
    "没有找到可以安全确认的匹配，原有引用未更改。",
  ],
  "sourceRelink.truncated": [
    "The scan reached its safety limit. Choose a smaller folder and try again.",
    "扫描已达到安全上限，请选择更小的文件夹后重试。",
  ],
  "sourceRelink.resultSummary": [
    (files: Count, locations: Count) =>
      `Scanned ${counted(files, "file")} and found ${counted(locations, "verified location")}.`,
    (files: Count, locations: Count) => `已扫描 ${grouped(files)} 个文件，找到 ${grouped(locations)} 个已确认的位置。`,
  ],
  "sourceRelink.candidateDetail": [
    (matched: Count, expected: Count, methods: string) => `${grouped(matched)}/${grouped(expected)} files · ${methods}`,
    (matched: Count, expected: Count, methods: string) =>
      `${grouped(matched)}/${grouped(expected)} 个文件 · ${methods}`,
  ],
  "sourceRelink.matchHash": ["content match", "内容一致"],
  "sourceRelink.matchSize": ["size match", "大小一致"],
  "sourceRelink.matchRelative": ["relative-path match", "相对路径一致"],
  "sourceRelink.useCandidate": ["Use This Location", "使用此位置"],
  "sourceRelink.confirmTitle": ["Reconnect this source reference?", "重新连接此源文件引用？"],
  "sourceRelink.confirmBody": [
    "Plivora will only update the reference location. It will not move, copy, or delete source files.",
    "Plivora 只会更新引用位置，不会移动、复制或删除源文件。",
  ],
  "sourceRelink.confirm": ["Reconnect", "重新连接"],
  "sourceRelink.success": [
    "Source reconnected; files remain in their existing location",
    "源文件已重新连接，文件仍在原位置",
  ],
  "sourceRelink.failed": [
    (reason: string) => `Could not reconnect the source: ${reason}`,
    (reason: string) => `无法重新连接源文件：${reason}`,
  ],
} satisfies Texts;
