import { type Count, counted, grouped, type Texts } from "./wording.ts";

/** The assistant: its chat, its suggestions, and the workflows that it runs. */
export const assistant = {
  // answers of the server
  "agentReply.executed": [
    (count: Count) => `Executed ${counted(count, "action")}.`,
    (count: Count) => `已执行 ${grouped(count)} 项操作`,
  ],
  "agentReply.needsConfirm": [
    (count: Count) => `This workflow needs your confirmation for ${counted(count, "high-risk action")}.`,
    (count: Count) => `需要确认 ${grouped(count)} 项高风险操作后才能继续。`,
  ],
  "agentReply.needsReview": [
    (count: Count) => `The agent wants to make ${counted(count, "change")}. Review before it runs.`,
    (count: Count) => `Agent 想执行 ${grouped(count)} 项修改，请先确认再运行。`,
  ],
  "agentReply.cannotHandle": ["I can't handle that request yet.", "暂时无法处理这个请求。"],
  "agentReply.cannotPlan": ["I couldn't turn that into a plan.", "无法将该请求转换为执行计划。"],
  "agentReply.compileFailed": [
    (reason: string) => `Plan compilation failed: ${reason}`,
    (reason: string) => `计划编译失败：${reason}`,
  ],
  "agentReply.error": [(reason: string) => `Something went wrong: ${reason}`, (reason: string) => `错误：${reason}`],

  // chat
  "copilot.readyMsg": [
    'Agent is ready. Tell me what to do in natural language, e.g. "tag all untagged models" or "search for recently added PDF files".',
    "Agent 已就绪。直接告诉我要做什么，例如“给所有没有标签的模型打标签”或“搜索最近添加的 PDF 文件”。",
  ],
  "copilot.noAiConfiguredMsg": [
    'AI service not configured yet. Open "Settings → AI Config" to enter your Ollama address or API key.',
    "尚未配置 AI 服务。请打开“设置 → AI 配置”，填写 Ollama 地址或 API Key。",
  ],
  "copilot.configureAiBtn": ["Set up AI", "配置 AI"],
  "copilot.stopBtn": ["Stop", "停止"],
  "copilot.requestAborted": ["Request stopped.", "请求已停止。"],
  "copilot.requestTimeout": [
    "Request timed out after 60s and was stopped. Check that your AI service is reachable.",
    "请求超过 60 秒未完成，已停止。请检查 AI 服务是否可以连接。",
  ],
  "copilot.requestFailedFallback": ["Request failed, please check your AI config", "请求失败，请检查 AI 配置"],
  "copilot.errorPrefix": [(reason: string) => `Error: ${reason}`, (reason: string) => `错误：${reason}`],
  "copilot.executionFailedPrefix": [
    (reason: string) => `Execution failed: ${reason}`,
    (reason: string) => `执行失败：${reason}`,
  ],

  "copilot.needsConfirmationFallback": [
    "This action needs confirmation through an Agent workflow first.",
    "此操作需要先通过 Agent 工作流确认。",
  ],
  "copilot.confirmPlanHeading": ["Review these actions before they run:", "执行前请确认以下操作："],
  "copilot.confirmActionCount": [
    (count: Count) => `Confirm ${counted(count, "high-risk action")}`,
    (count: Count) => `确认 ${grouped(count)} 项高风险操作`,
  ],
  "copilot.confirmDeleteCount": [
    (count: Count) => `Confirm moving ${counted(count, "asset")} to the trash`,
    (count: Count) => `确认将 ${grouped(count)} 个素材移到回收站`,
  ],
  "copilot.confirmAffectsLabel": ["Affects:", "涉及："],
  "copilot.confirmMoreAssets": [
    (count: Count) => `+${grouped(count)} more`,
    (count: Count) => `另有 ${grouped(count)} 个`,
  ],
  "copilot.operationCancelled": ["Operation cancelled.", "操作已取消。"],
  "copilot.proposeModeNotice": [
    (count: Count) => `${counted(count, "change")} proposed. Nothing runs until you confirm.`,
    (count: Count) => `提出了 ${grouped(count)} 项修改，确认后才会执行。`,
  ],
  "copilot.risk.L0": ["Safe / read-only", "安全 / 只读"],
  "copilot.risk.L1": ["Low risk", "低风险"],
  "copilot.risk.L2": ["Modifies data", "会修改数据"],
  "copilot.risk.L3": ["Destructive / high-risk", "破坏性 / 高风险"],

  "copilot.simulateBtn": ["Preview (dry-run)", "预演（不实际执行）"],
  "copilot.simulating": ["Simulating…", "预演中…"],
  "copilot.simulateSummary": [
    (steps: Count, highRisk: Count) =>
      `Dry-run: ${counted(steps, "step")}, ${grouped(highRisk)} high-risk. Nothing was changed.`,
    (steps: Count, highRisk: Count) =>
      `预演：共 ${grouped(steps)} 步，其中 ${grouped(highRisk)} 步为高风险。未做任何更改。`,
  ],
  "copilot.simulateTools": [(tools: string) => `Tools: ${tools}`, (tools: string) => `工具：${tools}`],
  "copilot.simulateBlocked": [
    (reason: string) => `This plan can't run: ${reason}`,
    (reason: string) => `此计划无法执行：${reason}`,
  ],
  "copilot.simulateFailed": ["Preview failed", "预演失败"],

  "copilot.actionsExecutedCount": [
    (count: Count) => `Executed ${counted(count, "action")}`,
    (count: Count) => `已执行 ${grouped(count)} 项操作`,
  ],
  "copilot.viewRunDetails": ["View details", "查看详情"],
  "copilot.runDetailsFailed": ["Failed to load details", "详情加载失败"],
  "copilot.updatedToast": [(name: string) => `Updated "${name}"`, (name: string) => `已更新“${name}”`],
  "copilot.createdToast": [(name: string) => `Created "${name}"`, (name: string) => `已创建“${name}”`],
  "copilot.removedToast": [(name: string) => `Removed "${name}"`, (name: string) => `已移除“${name}”`],
  "copilot.suggestionMovedToInbox": [
    "Suggestion expired — find it in the Agent Inbox",
    "建议已收起，可在 Agent 收件箱中查看",
  ],

  // marks on the cards that the assistant works on
  "copilot.actionLabel.tag": ["Tag", "打标签"],
  "copilot.actionLabel.archive": ["Archive", "归档"],
  "copilot.actionLabel.colorLabel": ["Color Label", "颜色标签"],
  "copilot.actionLabel.updated": ["Updated", "已更新"],
  "copilot.relatedAssets": ["Related Assets", "相关素材"],
  "agentCanvas.newLabel": ["+ New", "+ 新增"],
  "agentCanvas.suggestionLabel": ["Suggestion", "建议"],

  // suggestions
  "agentInbox.title": ["Agent Suggestions", "Agent 建议"],
  "agentInbox.close": ["Close", "关闭"],
  "agentInbox.loading": ["Loading…", "加载中…"],
  "agentInbox.viewHistory": ["View suggestion history", "查看历史建议"],
  "agentInbox.memoryManagerTitle": ["Agent memory", "Agent 记忆"],
  "agentInbox.noPendingSuggestions": ["No pending suggestions", "没有待处理的建议"],
  "agentInbox.impactText": [
    (count: Count, recoverable: string) => `Affects ${counted(count, "asset")}${recoverable}`,
    (count: Count, recoverable: string) => `涉及 ${grouped(count)} 个素材${recoverable}`,
  ],
  "agentInbox.recoverableSuffix": [(size: string) => ` · ${size} recoverable`, (size: string) => ` · 可释放 ${size}`],
  "agentInbox.executeBtn": ["Execute", "执行"],
  "agentInbox.dismissBtn": ["Dismiss ▾", "忽略 ▾"],
  "agentInbox.executing": ["Executing…", "执行中…"],
  "agentInbox.failedPrefix": ["Failed: ", "失败："],
  "agentInbox.dismissReason.notRelevant.label": ["Not relevant", "不相关"],
  "agentInbox.dismissReason.notRelevant.desc": ["Doesn't apply to my use case", "不适合我的使用场景"],
  "agentInbox.dismissReason.tooAggressive.label": ["Too aggressive", "过于激进"],
  "agentInbox.dismissReason.tooAggressive.desc": ["I'd like more conservative thresholds", "希望判断标准更保守"],
  "agentInbox.dismissReason.manualLater.label": ["Later", "稍后处理"],
  "agentInbox.dismissReason.manualLater.desc": ["I'll handle it myself", "我会自己处理"],
  "agentInbox.dismissReason.alwaysIgnore.label": ["Never remind me", "不再提醒"],
  "agentInbox.dismissReason.alwaysIgnore.desc": ["Don't show this type again", "不再显示这类建议"],

  "proactiveAgent.duplicates.title": [
    (count: Count) => `Found ${counted(count, "duplicate file")}`,
    (count: Count) => `发现 ${grouped(count)} 个重复文件`,
  ],
  "proactiveAgent.duplicates.body": [
    (groups: Count) =>
      `${counted(groups, "group")} of files are byte-identical (same SHA-256). Keep the newest version and archive the rest.`,
    (groups: Count) => `${grouped(groups)} 组文件内容完全相同（SHA-256 一致）。建议保留最新版本，归档其余副本。`,
  ],
  "proactiveAgent.cluster.title": [
    (label: string) => `Found a related asset group: "${label}"`,
    (label: string) => `发现语义相关资产群：「${label}」`,
  ],
  "proactiveAgent.cluster.body": [
    (count: Count) =>
      `${grouped(count)} assets are highly related by content — consider grouping them into one collection.`,
    (count: Count) => `${grouped(count)} 个资产在内容上高度相关，建议归入同一合集。`,
  ],
  "proactiveAgent.damage.title": [
    (count: Count) => `${counted(count, "file")} may be corrupted or incompletely downloaded`,
    (count: Count) => `${grouped(count)} 个文件可能损坏或未完成下载`,
  ],
  "proactiveAgent.damage.body": [
    "Detected zero-size files or missing local paths — re-download or remove them.",
    "检测到文件大小为 0 或本地路径缺失，建议重新下载或移除。",
  ],
  "proactiveAgent.action.viewDuplicates": ["View duplicates", "查看重复项"],
  "proactiveAgent.action.markPending": ["Mark as pending", "标记为待处理"],
  "proactiveAgent.action.markRed": ["Mark red", "标记为红色"],
  "proactiveAgent.action.createCollection": [
    (label: string) => `Create "${label}" collection`,
    (label: string) => `创建「${label}」合集`,
  ],

  // workflow cards
  "workflowPanel.runningTitle": ["Workflow Running", "工作流运行中"],
  "workflowPanel.completedTitle": ["Workflow Completed", "工作流已完成"],
  "workflowPanel.endedTitle": ["Workflow Ended", "工作流已结束"],
  "workflowPanel.inProgressBadge": ["In Progress", "进行中"],
  "workflowPanel.waitingApprovalBadge": ["Awaiting Approval", "等待批准"],
  "workflowPanel.status.done": ["Done", "完成"],
  "workflowPanel.status.failed": ["Failed", "失败"],
  "workflowPanel.status.partial": ["Partially Complete", "部分完成"],
  "workflowPanel.status.cancelled": ["Cancelled", "已取消"],
  "workflowPanel.closeTitle": ["Close", "关闭"],
  "workflowPanel.totalStepsLabel": [
    (steps: Count) => `${counted(steps, "step")} total`,
    (steps: Count) => `共 ${grouped(steps)} 步`,
  ],
  "workflowPanel.stepsCompleteLabel": [
    (done: Count, steps: Count) => `${grouped(done)} / ${grouped(steps)} steps complete`,
    (done: Count, steps: Count) => `已完成 ${grouped(done)} / ${grouped(steps)} 步`,
  ],
  "workflowPanel.retryingNote": [
    (attempt: Count, tries: Count, reason: string) => `Retrying ${grouped(attempt)}/${grouped(tries)}… ${reason}`,
    (attempt: Count, tries: Count, reason: string) => `重试中 ${grouped(attempt)}/${grouped(tries)}… ${reason}`,
  ],
  "workflowPanel.compensatedNote": ["Compensation executed", "已执行补偿操作"],
  "workflowPanel.approvalNeededMsg": [
    (step: string) => `Step "${step}" needs manual approval to continue`,
    (step: string) => `步骤“${step}”需要人工批准后才能继续`,
  ],
  "workflowPanel.approveBtn": ["Approve & Continue", "批准并继续"],
  "workflowPanel.ignoreBtn": ["Ignore", "忽略"],
  "workflowPanel.continuingMsg": ["Continuing…", "继续执行中…"],
  "workflowPanel.approveFailedMsg": ["Approval failed", "批准失败"],
  "workflowPanel.cancellingMsg": ["Cancelling…", "取消中…"],
  "workflowPanel.compileWarningsTitle": ["Plan Compile Warnings", "计划编译警告"],
} satisfies Texts;
