/*
 * Takes a plug-in's request from the raw body to the final answer in two stages. The first checks
 * the form, makes a plan with a new id and begins a run; what it returns is the input of the
 * second, which checks the addresses against the plug-in's manifest and passes the request to the
 * attach or the import code. The outcome then becomes a receipt, stored for the run and sent with
 * the answer. The plan's id also serves to ask whether the run is to be cancelled.
 */
import { randomUUID } from "node:crypto";
import type { Request } from "express";
import { ASSET_REMOTE_CONTRACT } from "../../../common/asset-contracts.ts";
import type { ImportPlan } from "../../../common/import-contracts.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { getPluginManifest } from "../plugin-entitlement.ts";
import { beginImportRun, persistImportReceipt, retryParentOf } from "../request-run.ts";
import type { FetchedLibrary } from "./fetched-asset.ts";
import { createRemoteAssetImportPlan, createRemoteAssetImportReceipt } from "./remote-asset-records.ts";
import { normalizeRemoteAssetRequest, type RemoteAssetRequest, type RemoteOperation } from "./remote-asset-request.ts";
import { attachRemoteFiles } from "./remote-attachment.ts";
import type { RemoteAnswer, RemoteCall } from "./remote-call.ts";
import { assertPluginRemoteUrl } from "./remote-download.ts";
import { importRemoteAsset } from "./remote-import.ts";

interface Library extends FetchedLibrary, Pick<AssetServices, "syncModelFile">, Pick<OutboundHttp, "downloadToFile"> {
  importRunStore: ImportRunStore;
  plugins: PluginDirectory;
}

/** A plug-in's request whose run has begun. */
export interface BegunRemoteRequest {
  request: RemoteAssetRequest;
  plan: ImportPlan;
  pluginId: string;
}

/** Checks the form of a plug-in's request, and starts its run. What fails here leaves nothing behind. */
export function beginRemoteRequest(
  { importRunStore }: Pick<Library, "importRunStore">,
  { body, importRetry }: Pick<Request, "body" | "importRetry">,
  pluginId: string,
  operation?: RemoteOperation,
): BegunRemoteRequest {
  const request = normalizeRemoteAssetRequest(body, operation);
  const plan = createRemoteAssetImportPlan(request, pluginId, randomUUID());
  beginImportRun(importRunStore, plan, null, retryParentOf({ body, importRetry }));
  return { request, plan, pluginId };
}

/** Downloads what the plug-in may have, and answers what became of it together with the receipt, which the run keeps too. */
export async function runRemoteRequest(library: Library, begun: BegunRemoteRequest) {
  const { importRunStore } = library;
  const { request, plan } = begun;
  // A refused permission comes back as an answer and not as an error, so that run gets its receipt
  // too.
  const { status, body, outcome } = await carryOut(library, begun);
  const receipt = createRemoteAssetImportReceipt(plan, outcome);
  persistImportReceipt(importRunStore, plan, receipt);
  const { operation } = request;
  // `receipt` stands after the spread, so nothing in the inner body can replace it.
  return { status, body: { contractVersion: ASSET_REMOTE_CONTRACT, operation, ...body, receipt } };
}

function carryOut(
  library: Library,
  { request, plan, pluginId }: BegunRemoteRequest,
): Promise<RemoteAnswer> | RemoteAnswer {
  const planId = plan.planId!;
  // Declared outside the `try` because the call below needs it after the check.
  let allowedDomains: readonly string[];
  try {
    ({ allowedDomains } = getPluginManifest(library, pluginId));
    // All addresses are checked before the first download, so one host that isn't allowed refuses
    // the whole request and leaves no half-made asset. An error while getting the manifest ends in
    // the same 403.
    for (const url of addressesOf(request)) assertPluginRemoteUrl(url, allowedDomains);
  } catch (error) {
    const outcome = { status: "failed", code: "REMOTE_PERMISSION_DENIED" } as const;
    return { status: 403, body: { error: (error as Error).message }, outcome };
  }
  const call: RemoteCall = {
    planId,
    actor: { type: "plugin", id: pluginId },
    allowedDomains,
    // Asks the store anew at each call, so a cancel that arrives during a download is noticed at
    // the next check.
    passCheckPoint: () => library.importRunStore.throwIfCancelRequested(planId),
  };
  return request.operation === "attach"
    ? attachRemoteFiles(library, request, call)
    : importRemoteAsset(library, request, call);
}

function addressesOf(request: RemoteAssetRequest): string[] {
  const files = request.files.map(({ url }) => url);
  if (request.operation === "attach") return files;
  const { sourceUrl, coverUrl, imageUrls } = request;
  // The model's page has to be on an allowed host as well, not just the files and pictures. A
  // missing cover adds nothing to the list.
  return [...files, sourceUrl, ...(coverUrl ? [coverUrl] : []), ...imageUrls];
}
