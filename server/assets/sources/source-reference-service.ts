import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import type { MatchMethod } from "./relink-search.ts";
import { inspectSourceReference, SOURCE_HEALTH_CONTRACT, type SourceHealthReport } from "./source-health.ts";
import {
  type RelinkCandidate,
  type RelinkPreview,
  relinkAsset,
  relinkFailure,
  SOURCE_RELINK_CONTRACT,
  searchSources,
} from "./source-relink.ts";

export interface RelinkResult {
  contractVersion: typeof SOURCE_RELINK_CONTRACT;
  modelId: string;
  status: "healthy";
  methods: MatchMethod[];
  matchedFiles: number;
  expectedFiles: number;
  sourcePathReturned: false;
}

/** Watches over the files that stay where the user keeps them. Each function answers null when no live asset has the id. */
interface SourceReferenceService {
  /** Notes in the asset what it finds. */
  check(modelId: string, actor?: EventActor): Promise<({ modelId: string } & SourceHealthReport) | null>;
  /** Looks for moved sources in a folder; what it finds can be confirmed for ten minutes. */
  previewRelink(modelId: string, rootPath: string): Promise<RelinkPreview | null>;
  commitRelink(modelId: string, candidateId: string, actor?: EventActor): Promise<RelinkResult | null>;
}

export function createSourceReferenceService(services: ChangeServices & { db: Database }): SourceReferenceService {
  const { db } = services;
  const relinkCandidates = new Map<string, RelinkCandidate>();
  const findLive = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 0");
  return { check, previewRelink, commitRelink };

  async function check(modelId: string, actor?: EventActor): ReturnType<SourceReferenceService["check"]> {
    const inspected = findLive.get(modelId);
    if (!inspected) return null;
    const report = await inspectSourceReference(inspected);
    if (report.applicable) {
      const asset = findLive.get(modelId);
      // What was found out about the old place says nothing about a new one.
      if (!asset || !refersToSame(asset, inspected)) return check(modelId, actor);
      storeVerdict(asset, report.status, actor);
    }
    return { modelId, ...report };
  }

  function storeVerdict({ id, sync_state }: ModelRow, verdict: string, actor?: EventActor): void {
    const previous = sync_state || "ok";
    const status = verdict === "healthy" ? "ok" : verdict;
    db.prepare(`
      UPDATE models
      SET sync_state = @status, last_seen_at = CASE @status WHEN 'ok' THEN datetime('now') ELSE last_seen_at END
      WHERE id = @id
    `).run({ id, status });
    if (previous === status) return;
    recordAssetChange(services, {
      actor,
      id,
      before: { sync_state: previous },
      after: { sync_state: status },
      audit: "SOURCE_HEALTH_CHANGED",
      event: {
        type: "model.source_health_changed",
        payload: { id, previous, status, sourceHealthContract: SOURCE_HEALTH_CONTRACT },
      },
    });
  }

  async function previewRelink(modelId: string, rootPath: string): Promise<RelinkPreview | null> {
    dropExpired();
    const asset = findLive.get(modelId);
    if (!asset) return null;
    const { candidates, preview } = await searchSources(asset, rootPath);
    for (const candidate of candidates) relinkCandidates.set(candidate.candidateId, candidate);
    return preview;
  }

  async function commitRelink(modelId: string, candidateId: string, actor?: EventActor): Promise<RelinkResult | null> {
    dropExpired();
    const asset = findLive.get(modelId);
    if (!asset) return null;
    const candidate = relinkCandidates.get(candidateId);
    if (candidate?.modelId !== modelId) throw relinkFailure("SOURCE_RELINK_CANDIDATE_EXPIRED");
    const { folder, files } = await relinkAsset(asset, candidate);
    // Files that came to the asset in the meantime must not be lost.
    const current = findLive.get(modelId);
    if (!current) return null;
    if (!refersToSame(current, asset)) throw relinkFailure("SOURCE_RELINK_CANDIDATE_EXPIRED");
    db.prepare(`
      UPDATE models
      SET folder = ?, files = ?, sync_state = 'ok', last_seen_at = datetime('now'), version = version + 1
      WHERE id = ?
    `).run(folder, files, modelId);
    relinkCandidates.delete(candidateId);
    const { methods, matchedFiles, expectedFiles } = candidate;
    recordAssetChange(services, {
      actor,
      id: modelId,
      before: { sync_state: current.sync_state || "ok" },
      after: { sync_state: "ok", methods },
      // A library that is rebuilt has to find the files where they are now.
      sidecarsOf: [modelId],
      audit: "SOURCE_RELINK",
      event: {
        type: "model.reanchored",
        payload: { id: modelId, method: methods, sourceRelinkContract: SOURCE_RELINK_CONTRACT },
      },
    });
    const result = { contractVersion: SOURCE_RELINK_CONTRACT, modelId, status: "healthy" } as const;
    return { ...result, methods, matchedFiles, expectedFiles, sourcePathReturned: false };
  }

  function dropExpired(): void {
    for (const { candidateId, expiresAt } of relinkCandidates.values()) {
      if (expiresAt <= Date.now()) relinkCandidates.delete(candidateId);
    }
  }
}

function refersToSame(one: ModelRow, other: ModelRow): boolean {
  return one.folder === other.folder && one.files === other.files;
}
