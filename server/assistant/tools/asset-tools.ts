import type { Database } from "better-sqlite3";
import { fileToMime, fileToType, inferFromFiles } from "../../../common/asset-types.ts";
import { recordOrEmpty } from "../../../common/exact-record.ts";
import { firstText, listOf, numberOf } from "../../../common/product/loose-values.ts";
import type { ChangeServices } from "../../assets/asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import { ASSET_RELATIONS, addRelation, listRelations } from "../../assets/asset-relations.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { listFileRows } from "../../assets/files/file-rows.ts";
import { decideInboxAsset } from "../../assets/inbox.ts";
import { askLibrary } from "../../assets/library-questions.ts";
import { INBOX_STATES } from "../../assets/list/model-list-conditions.ts";
import { readMainPath } from "../../assets/main-file.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { findFileOfRow } from "../../files/asset-files.ts";
import type { BuiltinTool } from "./builtin-tool.ts";
import { BOOLEAN, countOf, NUMBER, oneOf, RECORD, schemaOf, TEXT, TEXTS } from "./tool-arguments.ts";
import { answeringRefusals, Refusal } from "./tool-refusal.ts";

export interface AssetToolLibrary extends ChangeServices, Pick<AssetServices, "getModelById"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  schedulePreview: SchedulePreview;
}

const ASSET_ID = { assetId: TEXT, id: TEXT };
const ASSET_FILE = { assetId: TEXT, modelId: TEXT, id: TEXT, fileId: TEXT, force: BOOLEAN };

/** What an assistant does with single assets: look into their files, relate them, clear the inbox. */
export function createAssetTools(library: AssetToolLibrary): Record<string, BuiltinTool> {
  const { db, DIRS, emitEvent, getModelById, schedulePreview } = library;
  return answeringRefusals({
    "asset.type.detect": {
      description: "检测资产类型（assetType、MIME）。支持 filename、files[]、assetId 三种输入模式。",
      parameters: schemaOf({ filename: TEXT, files: TEXTS, ...ASSET_ID }),
      run({ filename, files, assetId, id }) {
        const name = firstText(filename);
        if (name) return { ok: true, ...describeFile(name) };
        const names = listOf(files).map((file) => firstText(recordOrEmpty(file).name, file) ?? "");
        if (names.length > 0) return { ok: true, assetType: inferFromFiles(names), files: names.map(describeFile) };
        const wanted = firstText(assetId, id);
        if (!wanted) throw new Refusal("Provide filename, files[], or assetId");
        const asset = requireAsset(wanted);
        const localName = listDownloads(asset.id)[0]?.localName;
        return {
          ok: true,
          id: asset.id,
          assetType: asset.assetType,
          mimeType: asset.mime_type ?? fileToMime(localName),
          detectedAssetType: localName ? fileToType(localName) : null,
          detectedMimeType: localName ? fileToMime(localName) : null,
        };
      },
    },
    "asset.analyze": {
      description: "将资产加入分析队列（Worker Thread）",
      parameters: schemaOf(ASSET_FILE),
      run({ assetId, modelId, id, fileId, force }) {
        const asset = requireAsset(assetId, modelId, id);
        const { assetType, analysis_status: status } = asset;
        if (force !== true && (status === "done" || status === "processing")) {
          return { ok: true, jobId: null, status, skipped: true };
        }
        const { filePath, filename } = requireFile(asset, fileId);
        const jobId = enqueueAnalysis({ db, DIRS, modelId: asset.id, filePath, filename, assetType });
        if (jobId === null) throw new Refusal("The analysis could not be queued");
        return { ok: true, jobId, status: "pending", enqueued: true };
      },
    },
    "asset.preview": {
      description: "为资产触发预览图生成",
      parameters: schemaOf(ASSET_FILE),
      run({ assetId, modelId, id, fileId, force }) {
        const asset = requireAsset(assetId, modelId, id);
        if (force !== true && asset.preview_status === "done") return { ok: true, status: "done", skipped: true };
        const { filePath } = requireFile(asset, fileId);
        schedulePreview({ db, DIRS, modelId: asset.id, filePath, emitEvent });
        return { ok: true, status: "scheduled", filePath };
      },
    },
    "asset.relations.list": {
      description: "列出资产关联边（asset_edges）",
      parameters: schemaOf({
        ...ASSET_ID,
        direction: oneOf(["in", "out", "both", "source", "target"]),
        relation: TEXT,
      }),
      run({ assetId, id, direction, relation }) {
        const begins = direction !== "in" && direction !== "target";
        const ends = direction !== "out" && direction !== "source";
        return { edges: listRelations(db, requireId(assetId, id), { begins, ends, relation: firstText(relation) }) };
      },
    },
    "asset.relations.add": {
      description: "在两个资产间添加关联关系",
      parameters: schemaOf({
        sourceAssetId: TEXT,
        targetAssetId: TEXT,
        sourceId: TEXT,
        targetId: TEXT,
        relation: oneOf(ASSET_RELATIONS.filter((relation) => relation !== "product_asset")),
        confidence: NUMBER,
        provenance: RECORD,
      }),
      run(args, actor) {
        const source = firstText(args.sourceAssetId, args.sourceId);
        const target = firstText(args.targetAssetId, args.targetId);
        const wanted = firstText(args.relation);
        if (!source || !target || !wanted) {
          throw new Refusal("sourceAssetId, targetAssetId, and relation required");
        }
        const relation = ASSET_RELATIONS.find((known) => known === wanted);
        if (!relation) throw new Refusal(`Unknown relation "${wanted}". Valid: ${ASSET_RELATIONS.join(", ")}`);
        if (!findAsset(source)) throw new Refusal(`Source asset "${source}" not found`);
        if (!findAsset(target)) throw new Refusal(`Target asset "${target}" not found`);
        const { provenance } = args;
        const confidence = numberOf(args.confidence) ?? 1;
        return { ok: true, edge: addRelation(library, { source, target, relation, confidence, provenance }, actor) };
      },
    },
    "asset.inbox.list": {
      description: "列出收件箱资产（按状态筛选）。默认 status=inbox。",
      parameters: schemaOf({ status: oneOf(INBOX_STATES), limit: NUMBER, offset: NUMBER }),
      async run(args) {
        const status = INBOX_STATES.find((state) => state === args.status) ?? "inbox";
        const limit = countOf(args.limit, { usual: 50, most: 200 });
        const offset = countOf(args.offset, { usual: 0, most: Number.MAX_SAFE_INTEGER });
        const assets = await askLibrary(db, "findModels", { inbox_status: status }, { limit, offset });
        return { assets, status, total: assets.length };
      },
    },
    "asset.inbox.archive": {
      description: "将资产从收件箱移入主库（inbox_status → active）",
      parameters: schemaOf(ASSET_ID),
      run: ({ assetId, id }, actor) => ({
        ok: true,
        ...decideInboxAsset(library, requireAsset(assetId, id), "archive", actor),
      }),
    },
    "asset.inbox.ignore": {
      description: "将资产标记为忽略（inbox_status → ignored）",
      parameters: schemaOf(ASSET_ID),
      run: ({ assetId, id }, actor) => ({
        ok: true,
        ...decideInboxAsset(library, requireAsset(assetId, id), "ignore", actor),
      }),
    },
  });

  /** The first id that is given. */
  function requireId(...ids: unknown[]): string {
    const id = firstText(...ids);
    if (!id) throw new Refusal("assetId required");
    return id;
  }

  function requireAsset(...ids: unknown[]): ThinAssetRecord {
    const asset = findAsset(requireId(...ids));
    if (!asset) throw new Refusal("Asset not found");
    return asset;
  }

  /** Null for one in the trash, too. */
  function findAsset(id: string): ThinAssetRecord | null {
    const asset = getModelById(id);
    return asset?.deleted ? null : asset;
  }

  /** The named file of an asset, else the one that decides what it shows. */
  function requireFile(asset: ThinAssetRecord, fileId: unknown): { filePath: string; filename: string } {
    const files = listDownloads(asset.id).map((file) => ({ ...file, filePath: findFileOfRow(DIRS, asset, file) }));
    const wanted = firstText(fileId);
    const main = readMainPath(library, asset.id);
    const file = files.find(({ id, filePath }) => (wanted ? id === wanted : filePath === main));
    if (!file?.filePath) throw new Refusal("No local file found for asset");
    return { filePath: file.filePath, filename: file.name };
  }

  function listDownloads(assetId: string): ModelFileRow[] {
    return listFileRows(db, assetId).filter(({ downloaded }) => downloaded === 1);
  }
}

function describeFile(filename: string) {
  return {
    filename,
    fileType: filename.split(".").at(-1)!.toLowerCase(),
    assetType: fileToType(filename),
    mimeType: fileToMime(filename),
  };
}
