import { type Count, grouped, type Texts } from "./wording.ts";

/** What has happened lately: the activity list of the top bar and the activity timeline. */
export const activity = {
  "activityCenter.title": ["Activity", "活动"],
  "activityCenter.empty": ["No activity yet", "暂无活动"],
  "activityCenter.jobLabel": [(type: string) => `Background task: ${type}`, (type: string) => `后台任务：${type}`],
  "activityCenter.justNow": ["just now", "刚刚"],
  "activityCenter.minutesAgo": [
    (minutes: Count) => `${grouped(minutes)} min ago`,
    (minutes: Count) => `${grouped(minutes)} 分钟前`,
  ],
  "activityCenter.hoursAgo": [
    (hours: Count) => `${grouped(hours)} h ago`,
    (hours: Count) => `${grouped(hours)} 小时前`,
  ],

  "activityTimeline.title": ["Activity Timeline", "活动时间线"],
  "activityTimeline.loading": ["Loading…", "加载中…"],
  "activityTimeline.noActivity": ["No activity yet", "暂无活动"],
  "activityTimeline.loadFailedPrefix": ["Failed to load: ", "加载失败："],
  "activityTimeline.refresh": ["Refresh", "刷新"],
  "activityTimeline.filterLabel": ["What to show", "显示内容"],
  "activityTimeline.filterAll": ["All", "全部"],
  "activityTimeline.filterModel": ["Asset Changes", "素材变更"],
  "activityTimeline.filterAgent": ["Agent Events", "Agent 事件"],
  "activityTimeline.filterWorkflow": ["Workflow", "工作流"],
  "activityTimeline.type.modelUpdated": ["Updated Asset", "更新素材"],
  "activityTimeline.type.modelCreated": ["Created Asset", "新建素材"],
  "activityTimeline.type.modelDeleted": ["Deleted Asset", "删除素材"],
  "activityTimeline.type.agentSuggestion": ["Agent Suggestion", "Agent 建议"],
  "activityTimeline.type.suggestionResolved": ["Suggestion Executed", "已执行建议"],
  "activityTimeline.type.suggestionDismissed": ["Suggestion Dismissed", "已忽略建议"],
  "activityTimeline.type.workflowStarted": ["Workflow Started", "工作流开始"],
  "activityTimeline.type.workflowCompleted": ["Workflow Completed", "工作流完成"],
  "activityTimeline.type.stepDone": ["Step Done", "步骤完成"],
  "activityTimeline.type.stepFailed": ["Step Failed", "步骤失败"],
} satisfies Texts;
