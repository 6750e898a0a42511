/*
 * Handles a package whose content is part of the request body, either to preview its import or to
 * carry it out. Both ways read the request, decode the content and work on a staged file for which
 * withStagedPackage gives the path. A preview makes a plan but begins no run; an import begins one
 * and leaves the rest to runPackageImport.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { resolveCompositeImportContext } from "../../imports/request-run.ts";
import { findTargetCollection } from "../../imports/target-collection.ts";
import { inspectProductPackFile, readProductPackFile } from "../package/package-reader.ts";
import { packageFailure, refusePackage } from "../package/package-refusal.ts";
import {
  createProductPackImportPlan,
  type ProductPackImportRequest,
  productPackDisplayName,
} from "./import-records.ts";
import { beginPackageImport, type ImportCall, type PackageImportLibrary, runPackageImport } from "./package-import.ts";
import { previewProductPack, previewRefusedPack } from "./package-preflight.ts";
import { withStagedPackage } from "./package-staging.ts";

// Small packages, which come as base64 text within the request of a page that has no desktop to send them.

const dataMissing = () => new Failure(400, "data is required.");

/** Tells what an import would do, also of a package that can't be imported. */
export function previewSentPack(
  library: { db: Database; DIRS: { downloads: string }; DATA_DIR: string },
  { body, actor }: Pick<ImportCall, "body" | "actor">,
) {
  // Stands outside the try below: a problem with the request itself, such as missing data, is
  // thrown and not answered as a refused package.
  const request = readRequest(library.db, body);
  const plan = createProductPackImportPlan(request, actor, randomUUID());
  return withStagedPackage(library.DATA_DIR, readContent(body), async (filePath) => {
    try {
      // Awaited within the try, so that failures of reading and of previewing both become a
      // refused preview with a code.
      const preview = await previewProductPack(library, request, plan, await inspectProductPackFile(filePath));
      return { ...preview, package: { ...preview.package, compatibility: preview.compatibility } };
    } catch (error) {
      const code = packageFailure(error, "PRODUCTPACK_INVALID").code!;
      return { preflight: previewRefusedPack(plan, code), code };
    }
  });
}

/** The package is looked for in the library before it is checked: what is there already needn't be. */
export function importSentPack(library: PackageImportLibrary & { DATA_DIR: string }, call: ImportCall) {
  const { body } = call;
  const request = readRequest(library.db, body);
  return withStagedPackage(library.DATA_DIR, readContent(body), (filePath) => {
    const composite = resolveCompositeImportContext(library.importRunStore, body);
    const begun = beginPackageImport(library, request, composite, call);
    // Passed as a function, so that the package is read after the run has begun and a failure is
    // recorded in its receipt.
    return runPackageImport(library, begun, async () => ({ filePath, contents: await readContents(filePath, body) }));
  });
}

function readRequest(db: Database, { filename, collectionId }: UnknownRecord): ProductPackImportRequest {
  const id = textOf(collectionId);
  // An empty or missing collection id means no target collection, and no lookup is made.
  return { filename: productPackDisplayName(filename), targetCollection: id ? findTargetCollection(db, id) : null };
}

/** The text may be a data address. */
function readContent({ data }: UnknownRecord): Buffer[] {
  if (typeof data !== "string" || !data) throw dataMissing();
  // Keeps what follows the last comma: "data:application/zip;base64,UEsD" gives "UEsD". Without a
  // comma, lastIndexOf gives -1 and the slice starts at 0, which is the whole text. Base64 itself
  // has no commas.
  return [Buffer.from(data.slice(data.lastIndexOf(",") + 1), "base64")];
}

async function readContents(filePath: string, { filename = "import.productpack" }: UnknownRecord) {
  try {
    // Without the await, a rejection would pass by the catch below.
    return await readProductPackFile(filePath);
  } catch (error) {
    const { message, code } = packageFailure(error, "PRODUCTPACK_IMPORT_FAILED");
    // Only an invalid package is refused anew, with the file name added; other errors, such as a
    // checksum mismatch, go on unchanged and keep their own code.
    throw code === "PRODUCTPACK_INVALID" ? refusePackage(code, message, { filename: String(filename) }) : error;
  }
}
