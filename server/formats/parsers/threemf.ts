import { readFileSync, statSync } from "node:fs";
import type { Finding } from "../recognition.ts";
import {
  DEFLATED,
  MAX_3MF_BYTES,
  MIN_3MF_BYTES,
  type PackageMember,
  readPackageDirectory,
  STORED,
} from "../threemf/threemf-directory.ts";

const MIB = 1024 * 1024;
const MAX_3MF_DIRECTORY = 2 * MIB;
const MAX_3MF_ENTRY_BYTES = 32 * MIB;
const MAX_3MF_AGGREGATE = 8 * MIB;

type ContainerError = "file_too_small" | "file_too_large" | "container_invalid";

/** Checks that a file is a sound 3MF package and counts what is in it. Inflates nothing and never throws. */
export function analyze3mfFile(filePath: string, mimeType: string): Finding {
  try {
    const { size } = statSync(filePath);
    if (size < MIN_3MF_BYTES) return invalid3mf("file_too_small");
    if (size > MAX_3MF_BYTES) return invalid3mf("file_too_large");
    const bytes = readFileSync(filePath);
    return isLoneHeader(bytes) ? invalid3mf("file_too_small") : valid3mf(inspect3mfDirectory(bytes), mimeType);
  } catch {
    return invalid3mf("container_invalid");
  }
}

/** The number of members and model parts of a whole package. Throws when it isn't a sound one. */
function inspect3mfDirectory(bytes: Buffer): { count: number; models: number } {
  const { members, modelParts } = readPackageDirectory(bytes, { maxDirectoryBytes: MAX_3MF_DIRECTORY });
  if (!members.every(isAcceptable) || storedBytes(members) > MAX_3MF_AGGREGATE || overlap(members)) {
    throw new Error("container_invalid");
  }
  return { count: members.length, models: modelParts };
}

/** How far a deflated member expands doesn't matter, since nobody inflates it here: slicers write models of any size. */
function isAcceptable({ name, method, compressedBytes, expandedBytes }: PackageMember): boolean {
  const hasSoundSize = method === DEFLATED || (method === STORED && compressedBytes === expandedBytes);
  return hasSoundSize && compressedBytes <= MAX_3MF_ENTRY_BYTES && !/^[a-z]:/i.test(name);
}

function storedBytes(members: readonly PackageMember[]): number {
  return members.filter(({ method }) => method === STORED).reduce((sum, member) => sum + member.expandedBytes, 0);
}

function overlap(members: readonly PackageMember[]): boolean {
  const inOrder = members.toSorted((one, other) => one.start - other.start);
  return inOrder.some(({ end }, index) => end > (inOrder[index + 1]?.start ?? end));
}

/** What is left of a package whose writing stopped at once: the beginning of a header and nothing in it. */
function isLoneHeader(bytes: Buffer): boolean {
  return (
    bytes.length === MIN_3MF_BYTES &&
    bytes.readUInt32LE(0) === 0x04034b50 &&
    bytes.subarray(4).every((byte) => byte === 0)
  );
}

const MIME_TYPES = ["", "model/3mf", "application/3mf", "application/vnd.ms-package.3dmanufacturing-3dmodel+xml"];

function valid3mf({ count, models }: { count: number; models: number }, mimeType: string): Finding {
  const isExpectedType = MIME_TYPES.includes(mimeType.toLowerCase());
  return {
    status: "recognized",
    detectedFormat: "3MF",
    confidence: isExpectedType ? 0.95 : 0.8,
    detectionMethod: "extension_zip_central_directory",
    parserUsed: "3mf_container_directory",
    warnings: isExpectedType ? [] : ["declared_mime_mismatch"],
    properties: {
      format: "3MF",
      containerFileCount: count,
      modelPartCount: models,
      containerValidation: "zip_central_directory_v1",
    },
  };
}

export function invalid3mf(error: ContainerError): Finding {
  return {
    status: "rejected",
    detectedFormat: "3MF",
    confidence: 0.95,
    detectionMethod: "extension_container",
    parserUsed: "3mf_container",
    warnings: ["container_invalid"],
    fallbackReason: "container_invalid",
    properties: null,
    invalidContainer: { format: "3MF", error },
  };
}
