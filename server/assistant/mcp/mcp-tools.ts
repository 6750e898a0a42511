import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { NUMBER, TEXT, TEXTS } from "../tools/tool-arguments.ts";
import {
  createModel,
  deleteModel,
  findDuplicates,
  getModel,
  getStats,
  listCollections,
  searchModels,
  updateModel,
} from "./mcp-library.ts";

interface McpTool {
  name: string;
  description: string;
  inputSchema: object;
  /** Throws when the call came in vain. */
  run(db: Database, args: UnknownRecord): unknown;
}

const described = (type: object, description: string) => ({ ...type, description });
const ID = described(TEXT, "模型 UUID");

/** What outside assistants can do in the library, in the order in which it is listed. */
export const MCP_TOOLS: readonly McpTool[] = [
  {
    name: "search_models",
    description: "搜索3D模型库。支持关键词全文搜索、标签过滤、来源过滤、评分过滤、排序。",
    inputSchema: {
      type: "object",
      properties: {
        query: described(TEXT, "关键词搜索（FTS5全文搜索）"),
        tags: described(TEXTS, "按标签过滤（AND关系）"),
        source: described(TEXT, "来源过滤: makerworld|printables|thingiverse|local"),
        rating_min: described(NUMBER, "最低评分 (1-5)"),
        sort: described(TEXT, "排序: date|name|rating (默认 date)"),
        limit: described(NUMBER, "返回数量上限 (默认 20, 最多 100)"),
      },
    },
    run: searchModels,
  },
  {
    name: "get_model",
    description: "根据 ID 获取模型完整详情，包括文件列表和标签。",
    inputSchema: { type: "object", properties: { id: ID }, required: ["id"] },
    run: getModel,
  },
  {
    name: "update_model",
    description: "更新模型信息（名称、标签、备注、评分、合集）。",
    inputSchema: {
      type: "object",
      properties: {
        id: ID,
        name: TEXT,
        tags: TEXTS,
        notes: TEXT,
        rating: described(NUMBER, "评分 0-5"),
        collectionId: TEXT,
      },
      required: ["id"],
    },
    run: updateModel,
  },
  {
    name: "create_model",
    description: "在模型库中新建一个模型条目。",
    inputSchema: {
      type: "object",
      properties: {
        name: described(TEXT, "模型名称（必填）"),
        tags: TEXTS,
        notes: TEXT,
        sourceUrl: described(TEXT, "原始来源 URL"),
      },
      required: ["name"],
    },
    run: createModel,
  },
  {
    name: "delete_model",
    description: "软删除模型（移入回收站，可恢复）。",
    inputSchema: { type: "object", properties: { id: ID }, required: ["id"] },
    run: deleteModel,
  },
  {
    name: "get_stats",
    description: "获取模型库的统计信息（总数、来源分布等）。",
    inputSchema: { type: "object", properties: {} },
    run: getStats,
  },
  {
    name: "find_duplicates",
    description: "查找名称相同（忽略大小写）的可能重复模型。",
    inputSchema: { type: "object", properties: {} },
    run: findDuplicates,
  },
  {
    name: "list_collections",
    description: "列出所有模型合集。",
    inputSchema: { type: "object", properties: {} },
    run: listCollections,
  },
];
