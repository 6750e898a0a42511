import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** What can be done with an asset: analysis, covers, kits, versions, slicers. */
export const modelActions = {
  "modelActions.unknownError": ["Unknown error", "未知错误"],
  "modelActions.failedPrefix": ["Failed: ", "失败："],
  "modelActions.openFailedPrefix": ["Failed to open: ", "打开失败："],
  "modelActions.noLocalFile": ["No local file", "没有本地文件"],
  "modelActions.noLocalFileToOpen": ["No local file to open", "没有可打开的本地文件"],

  "modelActions.allCoversExist": ["All local models already have covers", "所有本地模型都已有封面"],
  "modelActions.coverGenComplete": [
    (count: Count) => `Cover generation complete (${grouped(count)})`,
    (count: Count) => `封面生成完成（${grouped(count)}）`,
  ],

  "modelActions.analyzingBtn": ["Analyzing…", "分析中…"],
  "modelActions.addedToAnalysisQueue": ["Added to analysis queue", "已加入分析队列"],
  "modelActions.analysisComplete": ["Analysis complete", "分析完成"],
  "modelActions.analysisFailedPrefix": ["Analysis failed: ", "分析失败："],
  "modelActions.analysisErrorPrefix": ["Analysis error: ", "分析出错："],
  "modelActions.doneFilesCount": [
    (count: Count) => `Done: ${counted(count, "file")}`,
    (count: Count) => `完成：${grouped(count)} 个文件`,
  ],
  "modelActions.volumeLabel": ["Volume", "体积"],
  "modelActions.trianglesLabel": ["Triangles", "三角面"],
  "modelActions.healthLabel": ["Health", "健康状况"],
  "modelActions.noIssues": ["No issues", "没有问题"],

  "modelFindings.noTriangles": ["No triangles", "没有三角面"],
  "modelFindings.someDegenerate": ["Degenerate triangles", "有退化三角面"],
  "modelFindings.degenerate": [
    (count: Count) => counted(count, "degenerate triangle"),
    (count: Count) => `${grouped(count)} 个退化三角面`,
  ],
  "modelFindings.openEdges": [
    (count: Count) => counted(count, "non-manifold edge"),
    (count: Count) => `${grouped(count)} 条非流形边`,
  ],
  "modelFindings.tooSmall": ["The file is too small", "文件过小"],
  "modelFindings.cutOff": [
    (actual: Count, expected: Count) => `The file is cut off after ${grouped(actual)} of ${grouped(expected)} bytes`,
    (actual: Count, expected: Count) => `文件不完整：应有 ${grouped(expected)} 字节，实际 ${grouped(actual)} 字节`,
  ],
  "modelFindings.noStl": ["There is no STL file", "没有 STL 文件"],
  "modelFindings.fileMissing": ["The file doesn't exist", "文件不存在"],

  "modelActions.groupedIntoKit": [
    (count: Count, name: string) => `Grouped ${counted(count, "model")} into kit "${name}"`,
    (count: Count, name: string) => `已将 ${grouped(count)} 个模型组成套件“${name}”`,
  ],
  "modelActions.kitDisbanded": ["Kit disbanded", "套件已解散"],
  "modelActions.savingVersion": [
    "Saving the version. If another program is writing to the files, this takes up to a minute longer.",
    "正在保存版本。如果其他程序正在写入这些文件，最多会多花一分钟。",
  ],
  "modelActions.versionFilesInWork": [
    "No version was saved: another program is still writing to the files. Try again when it has finished.",
    "未保存版本：其他程序仍在写入这些文件。请等它完成后再试。",
  ],
  "modelActions.savedVersionToast": [
    (version: string) => `Saved version ${version}`,
    (version: string) => `已保存版本 ${version}`,
  ],

  "slicer.chooseFile": ["Choose the file to slice", "选择要切片的文件"],
  "slicer.remember": ["Set as default slicer", "设为默认切片软件"],
  "slicer.changeDefault": ["Change default slicer", "更改默认切片软件"],
} satisfies Texts;
