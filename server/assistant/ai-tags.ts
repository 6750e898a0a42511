import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { Failure } from "../../common/failure.ts";
import { chatRequest, type LanguageModel, replyIn } from "../ai/llm.ts";
import { type ChangeServices, recordAssetChange } from "../assets/asset-change.ts";
import { writeAssetFields } from "../assets/asset-edit.ts";
import type { AssetServices } from "../assets/asset-services.ts";
import type { OutboundHttp } from "../core/outbound-http.ts";
import type { ThinAssetRecord } from "../db/asset-record.ts";

interface Services
  extends ChangeServices,
    Pick<AssetServices, "getModelById" | "syncModelTags">,
    Pick<OutboundHttp, "httpPost"> {
  db: Database;
  languageModel: Pick<LanguageModel, "resolveChatTransport">;
}

const MAX_NEW_TAGS = 8;

/** Adds the tags to an asset that the language model suggests for its name; answers all that it has then. */
export async function addSuggestedTags(services: Services, id: string, actor?: EventActor): Promise<string[]> {
  const { db, languageModel, httpPost } = services;
  const transport = languageModel.resolveChatTransport();
  const question = [{ role: "user", content: promptFor(requireAsset(services, id)) }];
  const { url, headers, body } = chatRequest(transport, question, { maxTokens: 200 });
  const answer = await httpPost(url, JSON.stringify(body), headers);
  const suggested = readTags(replyIn(JSON.parse(answer.body)));

  const addTags = db.transaction(() => {
    const asset = requireAsset(services, id); // somebody may have edited its tags while the model was thinking
    const tags = [...new Set([...asset.tags, ...suggested])];
    writeAssetFields(services, asset, { tags });
    return { before: { tags: asset.tags }, after: { tags } };
  });
  const change = addTags.immediate();
  recordAssetChange(services, {
    ...change,
    actor,
    id,
    sidecarsOf: [id],
    pluginAudit: { operation: "AI_CLASSIFY", metadata: { aiModel: transport.model } },
    event: { type: "model.updated", payload: { id, field: "tags" } },
  });
  return change.after.tags;
}

function promptFor({ name }: ThinAssetRecord): string {
  return [
    `You are a 3D model classifier. Model name: "${name}". Suggest up to 6 descriptive tags (in Chinese preferred).`,
    "Pick from: 人物/手办, 建筑/房屋, 动物, 机械/工具, 装饰/摆件, 功能件, 游戏/动漫, 交通工具.",
    'Also add specific descriptors. Return ONLY a JSON array of strings like ["tag1","tag2"].',
  ].join(" ");
}

/** The first list in the reply, which may have other words around it. */
function readTags(reply: string): string[] {
  const start = reply.indexOf("[");
  const end = reply.indexOf("]", start);
  if (start < 0 || end < 0) throw new Failure(500, `无法解析 AI 响应: ${reply.slice(0, 100)}`);
  const tags: unknown[] = JSON.parse(reply.slice(start, end + 1));
  return tags
    .filter((tag) => typeof tag === "string")
    .filter((tag) => tag.trim() !== "")
    .slice(0, MAX_NEW_TAGS);
}

function requireAsset({ getModelById }: Pick<Services, "getModelById">, id: string): ThinAssetRecord {
  const asset = getModelById(id);
  if (!asset) throw new Failure(404, "Model not found");
  return asset;
}
