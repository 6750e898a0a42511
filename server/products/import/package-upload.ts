import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import type { EventActor } from "../../../common/asset-events.ts";
import { Failure } from "../../../common/failure.ts";
import { measureFreeSpace } from "../../files/free-space.ts";
import { type CompositeImportContext, resolveCompositeImportContext } from "../../imports/request-run.ts";
import { findTargetCollection } from "../../imports/target-collection.ts";
import { inspectProductPackFile, openProductPackFile } from "../package/package-reader.ts";
import { packageFailure, refusePackage } from "../package/package-refusal.ts";
import { sanitizeFilename } from "../safe-file-name.ts";
import {
  createProductPackImportPlan,
  type ProductPackImportRequest,
  productPackDisplayName,
} from "./import-records.ts";
import { beginPackageImport, type ImportCall, type PackageImportLibrary, runPackageImport } from "./package-import.ts";
import { previewProductPack } from "./package-preflight.ts";
import { stagePackage } from "./package-staging.ts";
import { createUploadTickets, type ProductPackUploadTicket } from "./upload-tickets.ts";

interface PackageUpload {
  filename: string;
  collectionId: string;
  /** What the request says of its body. */
  declaredBytes: number;
  body: AsyncIterable<Uint8Array>;
  actor?: EventActor;
}

const MIB = 1024 ** 2;
const PRODUCTPACK_UPLOAD_MAX_BYTES = 2048 * MIB;
/** What the disk keeps beside the package. */
const RESERVED_BYTES = 256 * MIB;

const noPackage = () => new Failure(400, "Choose a .productpack file.", { code: "PRODUCTPACK_EXTENSION_REQUIRED" });
const sizeMissing = () => new Failure(411, "ProductPack file size is required.", { code: "CONTENT_LENGTH_REQUIRED" });
const tooLarge = () =>
  new Failure(413, "ProductPack exceeds the 2 GB desktop import limit.", { code: "PRODUCTPACK_TOO_LARGE" });
const diskTooFull = () =>
  new Failure(507, "Not enough temporary disk space for this ProductPack.", { code: "IMPORT_DISK_SPACE_LOW" });
const incomplete = (detail: { declaredBytes: number; receivedBytes: number }) =>
  refusePackage("PRODUCTPACK_UPLOAD_INCOMPLETE", "ProductPack upload was incomplete.", detail);
const ticketExpired = () =>
  new Failure(410, "ProductPack permission expired. Select the file again.", { code: "PRODUCTPACK_TICKET_EXPIRED" });

/** Packages of any size, which are checked as a whole and then wait for the user's word. */
export function createPackageUploads(library: PackageImportLibrary & { DATA_DIR: string }) {
  const { db, DATA_DIR } = library;
  const tickets = createUploadTickets();
  return { upload, discard: tickets.discard, importUploaded };

  async function upload({ filename, collectionId, declaredBytes, ...sent }: PackageUpload) {
    const name = sanitizeFilename(filename, "import.productpack");
    if (!/\.productpack$/i.test(name)) throw noPackage();
    const targetCollection = collectionId ? findTargetCollection(db, collectionId) : null;
    if (!(declaredBytes > 0)) throw sizeMissing();
    if (declaredBytes > PRODUCTPACK_UPLOAD_MAX_BYTES) throw tooLarge();
    const freeBytes = await measureFreeSpace(DATA_DIR);
    if (freeBytes !== null && freeBytes < declaredBytes + RESERVED_BYTES) throw diskTooFull();
    const request = { filename: productPackDisplayName(filename), targetCollection };
    return receive(request, { declaredBytes, ...sent }).catch((error) => {
      throw packageFailure(error, "PRODUCTPACK_INVALID");
    });
  }

  async function receive(
    request: ProductPackImportRequest,
    { declaredBytes, body, actor }: Pick<PackageUpload, "declaredBytes" | "body" | "actor">,
  ) {
    const pack = await stagePackage(DATA_DIR, body);
    try {
      const { size: receivedBytes } = await stat(pack.filePath);
      if (receivedBytes < declaredBytes) throw incomplete({ declaredBytes, receivedBytes });
      const plan = createProductPackImportPlan(request, actor, randomUUID());
      const preview = await previewProductPack(library, request, plan, await inspectProductPackFile(pack.filePath));
      tickets.add({ pack, request });
      return { serverTicketId: pack.id, ...preview };
    } catch (error) {
      await pack.remove();
      throw error;
    }
  }

  /** The package is gone afterwards, whatever became of it. */
  async function importUploaded(ticketId: string, call: ImportCall) {
    const ticket = tickets.take(ticketId);
    if (!ticket) throw ticketExpired();
    try {
      const composite = resolveCompositeImportContext(library.importRunStore, call.body);
      return await importTicket(ticket, composite, call).catch((error) => {
        throw packageFailure(error, "PRODUCTPACK_IMPORT_FAILED");
      });
    } finally {
      await ticket.pack.remove();
    }
  }

  async function importTicket(
    { pack: { filePath }, request }: ProductPackUploadTicket,
    composite: CompositeImportContext | null,
    call: ImportCall,
  ) {
    const pack = { filePath, contents: await openProductPackFile(filePath) };
    const begun = beginPackageImport(library, request, composite, call);
    return runPackageImport(library, begun, async () => pack);
  }
}
