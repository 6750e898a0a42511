import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** Texts of the small built-in plugins, which look here for what their own manifests lack. */
export const plugins = {
  /** Stands for a button that a plug-in has given no name, in front of what went wrong. */
  "plugins.unnamedButton": ["Plugin", "插件"],

  "autoTagger.retagAllCmdLabel": ["Auto Tagger: Re-tag all models", "Auto Tagger：为所有模型重新打标签"],
  "autoTagger.retaggedToast": [
    (count: Count) => `Auto Tagger: Updated the tags of ${counted(count, "model")}`,
    (count: Count) => `Auto Tagger：已更新 ${grouped(count)} 个模型的标签`,
  ],

  "productionTracker.label": ["Production status", "生产状态"],
  "productionTracker.status.untried": ["Not tried yet", "未试打"],
  "productionTracker.status.tried": ["Test-printed", "已试打"],
  "productionTracker.status.readyToScale": ["Ready for production", "可量产"],
  "productionTracker.status.listed": ["Listed for sale", "已上架"],
  "productionTracker.status.discontinued": ["Discontinued", "已停产"],
  "productionTracker.statusChangedToast": [
    (status: string) => `Production status: ${status}`,
    (status: string) => `生产状态：${status}`,
  ],
  "productionTracker.statusSaveFailedPrefix": ["The status couldn't be saved: ", "状态保存失败："],
  "productionTracker.materialCost": [
    (grams: Count, cost: Count) => `Material ≈ ${grams} g · Cost ¥${cost}`,
    (grams: Count, cost: Count) => `耗材约 ${grams} g · 成本 ¥${cost}`,
  ],
  "productionTracker.noVolumeAnalyzed": ["Material — (volume not analyzed)", "耗材 —（体积未分析）"],
  "productionTracker.priceLabel": ["Sale price ¥", "售价 ¥"],
  "productionTracker.profitLabel": ["Profit ", "利润 "],
  "productionTracker.toolbarAll": ["All", "全部"],
  "productionTracker.allLabel": ["All", "全部"],
  "productionTracker.filterTooltip": ["Filter by production status (click to cycle)", "按生产状态筛选（点击切换）"],
  "productionTracker.showingAll": ["Showing all", "显示全部"],
  "productionTracker.onlyShowing": [
    (status: string) => `Showing only: ${status}`,
    (status: string) => `仅显示：${status}`,
  ],
  "productionTracker.autoLogNote": ["Opened in the slicer (recorded automatically)", "在切片软件中打开（自动记录）"],
  "productionTracker.autoLoggedToast": ["One slicing recorded automatically", "已自动记录一次切片"],
  "productionTracker.setCostCmdLabel": [
    (price: Count) => `Production tracker: Set material price (now ¥${price}/g)`,
    (price: Count) => `生产追踪：设置耗材单价（当前 ¥${price}/g）`,
  ],
  "productionTracker.costPrompt": [
    "Material price in yuan per gram (for PLA about 0.05–0.10):",
    "耗材单价（元/克，PLA 参考 0.05–0.10）：",
  ],
  "productionTracker.costSetToast": [
    (price: Count) => `Material price set to ¥${price}/g`,
    (price: Count) => `耗材单价已设为 ¥${price}/g`,
  ],

  "helloWorld.cmdLabel": ["Hello World: Say hello", "Hello World：打个招呼"],
  "helloWorld.toolbarTooltip": ["Say hello", "打个招呼"],
  "helloWorld.toolDescription": ["Greets someone by name", "按名字向某人问好"],
  "helloWorld.nameParamDescription": ["Name of the person to greet", "要问候的人的名字"],
  "helloWorld.friendFallback": ["friend", "朋友"],
  "helloWorld.greeting": [(name: string) => `Hello, ${name}!`, (name: string) => `你好，${name}！`],
  "helloWorld.greetToast": [
    (name: string) => `Hello World says hello to ${name}`,
    (name: string) => `Hello World 向${name}问好`,
  ],
  "helloWorld.newModelToast": [(name: string) => `New model: ${name}`, (name: string) => `新模型：${name}`],
  "helloWorld.unknownModel": ["unknown model", "未知模型"],

  "fileTypeDemo.cmdLabel": ["File types: Show what is registered", "文件类型：显示已注册的类型"],
  "fileTypeDemo.registeredToast": [
    (types: string) => `Registered file types: ${types}`,
    (types: string) => `已注册的文件类型：${types}`,
  ],
} satisfies Texts;
