import { exactRecord, isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../../common/exact-record.ts";
import { orFail } from "../../../common/fixed-failures.ts";
import type { ChatMessage, ChatOptions } from "../llm.ts";
import { type ServerSentEvent, serverSentEvents } from "../transports/sse-data-parser.ts";

export const BRAIN_PROVIDER_SPEC_VERSION = 1;
export const BRAIN_PROVIDER_KINDS = Object.freeze(["local", "ollama", "api"] as const);
export const BRAIN_CAPABILITIES = Object.freeze([
  "text",
  "stream",
  "tool_calls",
  "structured_output",
  "health_check",
] as const);
type BrainCapability = (typeof BRAIN_CAPABILITIES)[number];

/** What an adapter tells of itself, and how it is asked. */
export interface BrainProviderDefinition {
  id: string;
  kind: (typeof BRAIN_PROVIDER_KINDS)[number];
  capabilities?: readonly BrainCapability[];
  complete: (messages: readonly ChatMessage[], options: ChatOptions) => Promise<string | BrainAnswer>;
  /** Answers `{ events }` when the whole stream is there. */
  stream?: (messages: readonly ChatMessage[], options: ChatOptions) => Promise<unknown>;
  maxStreamEvents?: number;
  healthCheck?: (options: ChatOptions) => Promise<UnknownRecord>;
  metadata?: UnknownRecord;
}

export interface BrainResult {
  text: string;
  providerId: string;
  model: string;
  toolCalls: readonly unknown[];
  /** This and the usage are missing where an adapter answers nothing but a text. */
  finishReason?: string;
  usage?: UnknownRecord;
}

/** What an adapter may answer in place of a text; some services call the text `content`. */
type BrainAnswer = Partial<BrainResult> & { content?: string };

export interface BrainStreamResult {
  readonly providerId: string;
  readonly model: string;
  readonly events: readonly ServerSentEvent[];
}

export type BrainProvider = ReturnType<typeof createBrainProvider>;

/** Carries the status where a service has refused a request. */
export class BrainProviderError extends Error {
  override readonly name = "BrainProviderError";
  readonly code: string;
  readonly status?: number;

  constructor(code: string, message: string, status?: number) {
    super(message);
    this.code = code;
    if (status !== undefined) this.status = status;
  }
}

const PROVIDER_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const MAX_STREAM_EVENTS = 10_000;

const streamConfigInvalid = () =>
  new BrainProviderError("BRAIN_PROVIDER_STREAM_CONFIG_INVALID", "brain provider stream configuration is invalid");
const streamUnsupported = () =>
  new BrainProviderError("BRAIN_PROVIDER_STREAM_UNSUPPORTED", "brain provider stream is unsupported");
const streamInvalid = () =>
  new BrainProviderError("BRAIN_PROVIDER_STREAM_INVALID", "brain provider stream result is invalid");
const messageInvalid = (fault: string) => new BrainProviderError("INVALID_MESSAGE", `each message requires ${fault}`);

/** Makes an adapter one of the brains that can be asked alike, whatever service stands behind it. */
export function createBrainProvider(definition: BrainProviderDefinition) {
  const { kind, complete: ask, stream: askForStream, maxStreamEvents = 1_000, healthCheck: examine } = definition;
  if (!Number.isInteger(maxStreamEvents) || maxStreamEvents < 1 || maxStreamEvents > MAX_STREAM_EVENTS) {
    throw streamConfigInvalid();
  }
  const id = definition.id.trim();
  if (!PROVIDER_ID.test(id)) throw new BrainProviderError("INVALID_PROVIDER_ID", `Invalid brain provider id: ${id}`);
  if (!BRAIN_PROVIDER_KINDS.includes(kind)) {
    throw new BrainProviderError("INVALID_PROVIDER_KIND", `Invalid brain provider kind: ${kind}`);
  }
  const capabilities = readCapabilities(definition);
  const readStream = exactRecord({ events: serverSentEvents(maxStreamEvents) });
  return Object.freeze({
    specVersion: BRAIN_PROVIDER_SPEC_VERSION,
    id,
    kind,
    capabilities,
    metadata: Object.freeze({ ...definition.metadata }),
    supports: (capability: BrainCapability) => capabilities.includes(capability),
    complete,
    stream,
    healthCheck,
  });

  async function complete(messages: readonly ChatMessage[], options: ChatOptions = {}): Promise<BrainResult> {
    requireMessages(messages);
    const answer = await ask(messages, options);
    const model = options.model || "";
    if (typeof answer === "string") return { text: answer, providerId: id, model, toolCalls: [] };
    if (!isPlainRecord(answer)) {
      throw new BrainProviderError("INVALID_RESPONSE", "provider response must be a string or object");
    }
    const { text, content, providerId, finishReason, toolCalls, usage } = answer;
    return {
      text: text ?? content ?? "",
      providerId: providerId || id,
      model: answer.model || model,
      finishReason: finishReason || "",
      toolCalls: toolCalls ?? [],
      usage: Object.freeze({ ...usage }),
    };
  }

  async function stream(messages: readonly ChatMessage[], options: ChatOptions = {}): Promise<BrainStreamResult> {
    if (!askForStream) throw streamUnsupported();
    requireMessages(messages);
    const answer = await askForStream(messages, options);
    const { events } = orFail(streamInvalid, () => readStream(answer));
    return Object.freeze({ providerId: id, model: options.model || "", events });
  }

  /** Without an examination of its own, a provider counts as well. */
  async function healthCheck(options: ChatOptions = {}): Promise<Readonly<UnknownRecord>> {
    const findings = examine ? await examine(options) : { model: options.model || "" };
    return Object.freeze({ ok: true, providerId: id, ...findings });
  }
}

/** "text" is what every provider can do, and "stream" whoever has a function for it. */
function readCapabilities({ capabilities: given = ["text"], stream }: BrainProviderDefinition) {
  const unknown = given.find((capability) => !BRAIN_CAPABILITIES.includes(capability));
  if (unknown !== undefined) {
    throw new BrainProviderError("INVALID_CAPABILITY", `Invalid brain provider capability: ${unknown}`);
  }
  if (given.includes("stream") && !stream) throw streamConfigInvalid();
  const able: BrainCapability[] = given.includes("text") ? [...given] : ["text", ...given];
  return Object.freeze([...new Set(stream ? [...able, "stream" as const] : able)]);
}

function requireMessages(messages: readonly ChatMessage[]): void {
  if (!Array.isArray(messages) || messages.length === 0) {
    throw new BrainProviderError("INVALID_MESSAGES", "messages must be a non-empty array");
  }
  for (const message of messages) {
    const { role, content } = recordOrEmpty(message);
    if (typeof role !== "string" || role.trim() === "") throw messageInvalid("a role");
    if (typeof content !== "string" && !Array.isArray(content)) throw messageInvalid("string or array content");
  }
}
