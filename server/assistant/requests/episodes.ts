import type { AgentMemorySystem } from "../memory/memory-system.ts";

/** What requests need of the assistant's memory. */
export type AssistantMemory = Pick<
  AgentMemorySystem,
  "retrieveRelevant" | "getStructuredProfiles" | "getCoreMemories" | "buildPromptSection" | "recordEpisode"
>;

export interface MemoryServices {
  /** Without it, nothing is remembered. */
  memorySystem?: AssistantMemory;
}

const EXPLICIT_MEMORY_RE = /记住|记着|别忘了|请记得|remember (that|this|to)|don't forget|dont forget/i;

/** What the assistant knows that may help with a request. */
export async function recall({ memorySystem }: MemoryServices, message: string): Promise<string> {
  if (!memorySystem) return "";
  const memories = await memorySystem.retrieveRelevant(message, 6).catch(() => []); // it answers without them, too
  const profiles = memorySystem.getStructuredProfiles("global", 8);
  return memorySystem.buildPromptSection(memories, profiles, memorySystem.getCoreMemories());
}

/** Remembers what was done for a request. */
export async function rememberEpisode(
  { memorySystem }: MemoryServices,
  { message, modelIds = [], actionsCount }: { message: string; modelIds?: readonly string[]; actionsCount: number },
): Promise<void> {
  const explicit = EXPLICIT_MEMORY_RE.test(message);
  const episode = { action: message, modelIds, result: { actionsCount }, actorMessage: message, explicit };
  // The work is done by now, and the user has to hear of it whatever becomes of the memory.
  await memorySystem?.recordEpisode(episode).catch(() => {});
}
