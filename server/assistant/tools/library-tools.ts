import type { Database } from "better-sqlite3";
import { Failure } from "../../../common/failure.ts";
import { firstText } from "../../../common/product/loose-values.ts";
import type { ChangeServices } from "../../assets/asset-change.ts";
import { createAsset } from "../../assets/asset-creation.ts";
import { editAsset } from "../../assets/asset-edit.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { listCollectionRows } from "../../assets/collections/collections.ts";
import type { CoverServices } from "../../assets/covers/first-cover.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import { trashAsset } from "../../assets/trash/asset-trashing.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { BuiltinTool } from "./builtin-tool.ts";
import { countOf, LIST, NUMBER, patchOf, requireCollection, schemaOf, TEXT, textsOf } from "./tool-arguments.ts";

export interface LibraryToolLibrary
  extends ChangeServices,
    CoverServices,
    Pick<AssetServices, "getModelById" | "insertAsset" | "syncModelTags"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
}

/** What an assistant does with the library as a whole, and with the records of its assets. */
export function createLibraryTools(library: LibraryToolLibrary): Record<string, BuiltinTool> {
  const { db, getModelById } = library;
  return {
    search_models: {
      description: "搜索模型库",
      inEnglish: "Search the model library",
      forPlanner: "搜索模型库，返回 models 数组",
      outputs: ["models", "count"],
      parameters: schemaOf({ q: TEXT, limit: NUMBER, tags: LIST, sort: TEXT }),
      mcpExposed: true,
      async run({ q, tags, sort, limit }) {
        const query = { q: firstText(q), tags: textsOf(tags).join(","), sort };
        const models = await askLibrary(db, "findModels", query, { limit: countOf(limit, { usual: 20, most: 100 }) });
        return { models, count: models.length };
      },
    },
    get_model: {
      description: "获取模型详情",
      inEnglish: "Get model details",
      forPlanner: "获取单个模型详情",
      outputs: ["id", "name", "tags"],
      parameters: schemaOf({ id: TEXT }, ["id"]),
      mcpExposed: true,
      run: ({ id }) => requireAsset(id),
    },
    update_model: {
      description: "更新模型信息（名称/标签/备注）",
      inEnglish: "Update model information",
      forPlanner: "更新模型属性（tags/notes/rating/collectionId等）",
      outputs: ["id", "name"],
      parameters: schemaOf({ id: TEXT, name: TEXT, tags: LIST, notes: TEXT, rating: NUMBER }, ["id"]),
      mcpExposed: true,
      run(args, actor) {
        const [asset, patch] = [requireAsset(args.id), patchOf(args)];
        requireCollection(db, patch);
        return editAsset(library, asset, patch, actor, { keepsOtherCollections: true });
      },
    },
    create_model: {
      description: "在库中新建一个模型条目",
      inEnglish: "Create a model entry",
      forPlanner: "新建模型条目",
      outputs: ["id", "name"],
      parameters: schemaOf({ name: TEXT, tags: LIST, notes: TEXT, sourceUrl: TEXT }, ["name"]),
      mcpExposed: true,
      async run(args, actor) {
        const { name, tags = [], notes } = patchOf(args);
        if (!name) throw new Failure(400, "name is required");
        const [source, sourceUrl] = [firstText(args.source) ?? "agent", firstText(args.sourceUrl)];
        const { id } = await createAsset(library, { name, tags, notes: notes ?? "", source, sourceUrl }, actor);
        return getModelById(id);
      },
    },
    delete_model: {
      description: "软删除模型（移入回收站）",
      inEnglish: "Soft-delete a model",
      forPlanner: "软删除模型",
      outputs: ["ok"],
      parameters: schemaOf({ id: TEXT }, ["id"]),
      mcpExposed: true,
      run({ id }, actor) {
        trashAsset(library, requireAsset(id), actor, { keepsJobs: true }); // an undo brings the asset back as it was
        return { ok: true };
      },
    },
    get_stats: {
      description: "获取库统计信息",
      inEnglish: "Get library statistics",
      forPlanner: "获取库统计信息",
      outputs: ["total", "printed", "withFiles"],
      parameters: schemaOf({}),
      mcpExposed: true,
      run: () => askLibrary(db, "countAssets"),
    },
    find_duplicates: {
      description: "查找可能重复的模型",
      inEnglish: "Find duplicate models",
      forPlanner: "查找重复模型名称",
      outputs: ["duplicates"],
      parameters: schemaOf({}),
      mcpExposed: true,
      run: async () => ({ duplicates: await askLibrary(db, "listSharedNames") }),
    },
    list_collections: {
      description: "列出所有合集",
      inEnglish: "List all collections",
      forPlanner: "列出所有合集",
      outputs: ["collections"],
      parameters: schemaOf({}),
      mcpExposed: true,
      run: () => ({ collections: listCollectionRows(db) }),
    },
  };

  /** Also one in the trash. */
  function requireAsset(id: unknown): ThinAssetRecord {
    const asset = getModelById(firstText(id) ?? "");
    if (!asset) throw new Failure(400, "Model not found");
    return asset;
  }
}
