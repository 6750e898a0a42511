import type { AgentMemory, StructuredProfile } from "./memory-store.ts";

type PromptMemory = Pick<AgentMemory, "type" | "content">;

/** What is remembered, for the model's instructions; empty for nothing. */
export function buildPromptSection(
  memories: readonly PromptMemory[],
  structuredProfiles: readonly StructuredProfile[] = [],
  coreMemories: readonly Pick<AgentMemory, "content">[] = [],
): string {
  const contentOf = ({ content }: Pick<AgentMemory, "content">) => content;
  const ofType = (type: string) => memories.filter((memory) => memory.type === type).map(contentOf);
  const profiles = structuredProfiles.map(
    ({ preferenceKey, preferenceVal, hitCount }) => `${preferenceKey}: ${preferenceVal}（使用 ${hitCount} 次）`,
  );
  if (memories.length + profiles.length + coreMemories.length === 0) return "";
  const blocks = [
    block("始终记住（用户置顶）", coreMemories.map(contentOf)),
    block("操作偏好（直接拦截，高可信度）", profiles),
    block("蒸馏偏好（语义归纳）", ofType("preference")),
    block("近期操作", ofType("episode")),
  ];
  return `\n## 用户记忆上下文\n${blocks.join("")}`;
}

function block(heading: string, items: readonly string[]): string {
  return items.length === 0 ? "" : `### ${heading}\n${items.map((item) => `- ${item}\n`).join("")}`;
}
