import { fixedFailures } from "../../../common/fixed-failures.ts";

/** A model that the translation of pictures may use one day, and what was found out about the right to it. */
interface ModelRow {
  id: string;
  kind: "ocr" | "ocr-compatibility" | "translator";
  version: string;
  /** Where the publisher offers it; null until somebody has entered that. */
  sourceUrl: string | null;
  files: readonly ModelFile[];
  license: string;
  territory: string;
  redistribution: string;
  offlinePackaging: string;
  licenseApproved: boolean;
}

/** A file is one of a kind only by its address, entity tag and digest. They come from the publisher and from nowhere else. */
interface ModelFile {
  filename: string;
  sizeBytes: number;
  sourceUrl?: string;
  /** With its quotes. */
  etag?: string;
  /** In lower-case hexadecimal. */
  sha256?: string;
}

const CATALOGUE: readonly ModelRow[] = [
  {
    id: "pp-ocrv6",
    kind: "ocr",
    version: "paddle3.0.0",
    sourceUrl: null,
    files: [
      { filename: "PP-OCRv6_small_det_infer.tar", sizeBytes: 10_055_680 },
      { filename: "PP-OCRv6_small_rec_infer.tar", sizeBytes: 21_442_560 },
      { filename: "PP-LCNet_x0_25_textline_ori_infer.tar", sizeBytes: 1_095_680 },
    ],
    license: "Apache-2.0-local-acquisition-and-evaluation-only",
    territory: "local-evaluation-approved-no-redistribution-conclusion",
    redistribution: "blocked-pending-weight-rights",
    offlinePackaging: "blocked-pending-redistribution-approval",
    licenseApproved: true,
  },
  {
    id: "pp-ocrv5-server",
    kind: "ocr",
    version: "3.5.0",
    sourceUrl: null,
    files: [],
    license: "Apache-2.0-code; model-artifact-rights-pending",
    territory: "pending-review",
    redistribution: "blocked-pending-weight-rights",
    offlinePackaging: "blocked-pending-hash-size-provenance",
    licenseApproved: false,
  },
  {
    id: "rapidocr-compatibility",
    kind: "ocr-compatibility",
    version: "3.8.1",
    sourceUrl: null,
    files: [],
    license: "Apache-2.0-code; converted-model-rights-pending",
    territory: "pending-review",
    redistribution: "blocked-pending-converted-model-provenance",
    offlinePackaging: "blocked-pending-hash-size-provenance",
    licenseApproved: false,
  },
  {
    id: "hy-mt1.5-1.8b-license-pending",
    kind: "translator",
    version: "2025-12-30",
    sourceUrl: null,
    files: [],
    license: "Tencent-HY-Community-License",
    territory: "blocked-excludes-eu-uk-south-korea-and-requires-review",
    redistribution: "blocked-pending-legal-approval",
    offlinePackaging: "blocked-pending-legal-hash-size-provenance",
    licenseApproved: false,
  },
];

const MESSAGE = "OCR model artifact manifest request is invalid.";
const failures = fixedFailures("ocr_model_artifact_manifest", { unknown: MESSAGE, not_approved: MESSAGE });

/** Tells which models there are. Whoever wants to run one asks `activationManifest` first, which refuses them all so far. */
export function createOcrModelArtifactManifest() {
  return Object.freeze({ list, get, activationManifest, metadata });
}

/** An overview, without files and approvals. */
function list() {
  return Object.freeze(CATALOGUE.map((row) => describe({ ...row, files: [], licenseApproved: false })));
}

function get(id: unknown) {
  const row = CATALOGUE.find((row) => row.id === id);
  if (!row) throw failures.unknown();
  return describe(row);
}

function activationManifest(id: unknown) {
  const model = get(id);
  if (!Object.values(model.approval).every(Boolean)) throw failures.not_approved();
  return model;
}

function metadata() {
  return Object.freeze({
    candidateOrder: Object.freeze(CATALOGUE.map(({ id }) => id)),
    requiredArtifactFields: Object.freeze(["filename", "sourceUrl", "sizeBytes", "sha256"]),
    sha256Format: "lowercase-hex-64",
    mutableAliasesAllowed: false,
    productionSupported: false,
  });
}

/** Files of which anything is missing count as not there. */
function describe({ licenseApproved, files, ...row }: ModelRow) {
  const isComplete = files.length > 0 && files.every(({ sourceUrl, etag, sha256 }) => sourceUrl && etag && sha256);
  return Object.freeze({
    id: row.id,
    kind: row.kind,
    version: row.version,
    sourceUrl: row.sourceUrl,
    files: Object.freeze(isComplete ? files.map((file) => Object.freeze({ ...file })) : []),
    artifactSpecificationStatus: isComplete
      ? "integrity-verified-local-evaluation-only"
      : "blocked-unresolved-hash-size-file-list",
    license: row.license,
    territory: row.territory,
    redistribution: row.redistribution,
    offlinePackaging: row.offlinePackaging,
    approval: Object.freeze({
      catalogued: true,
      acquired: isComplete,
      integrityVerified: isComplete,
      licenseApproved,
      benchmarkApproved: false,
      productionSupported: false,
    }),
  });
}
