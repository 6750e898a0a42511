/** How an export's failures are told to the page, by the code of the error. */
const EXPORT_ERROR_CODES: Readonly<Record<string, string>> = {
  EACCES: "permission_denied",
  EPERM: "permission_denied",
  ENOSPC: "disk_full",
  EXPORT_DESTINATION_INSIDE_LIBRARY: "destination_inside_library",
  EXPORT_LIMIT_EXCEEDED: "limit_exceeded",
  EXPORT_PREFLIGHT_SOURCE_MISSING: "source_missing",
  EXPORT_OVERWRITE_CONFIRMATION_REQUIRED: "overwrite_confirmation_required",
  PRODUCTPACK_ATTACHMENTS_MISSING: "productpack_attachments_missing",
};

const PERMISSION_DENIED = { errorCode: "permission_denied", error: "Permission denied" };

/** The same for one of the files. */
const FILE_FAILURES: Readonly<Record<string, PublicError>> = {
  ENOENT: { errorCode: "source_missing", error: "Source file is missing" },
  EACCES: PERMISSION_DENIED,
  EPERM: PERMISSION_DENIED,
  ENOSPC: { errorCode: "disk_full", error: "Not enough disk space" },
  EXPORT_SOURCE_OUTSIDE_LIBRARY: { errorCode: "unsafe_source", error: "Source is outside the managed library" },
  EXPORT_SOURCE_CHANGED: { errorCode: "source_changed", error: "Source file changed after export preflight" },
};

export const NOT_ENOUGH_SPACE = "Not enough disk space for export";
const MAX_MESSAGE_LENGTH = 240;

export interface PublicError {
  errorCode: string;
  error: string;
}

/** What the page learns when a whole export fails. */
export function describeExportFailure(thrown: unknown, fallback: PublicError): PublicError {
  const { code = "", message, syscall } = thrown as NodeJS.ErrnoException;
  const hasFilledDisk = code === "ENOSPC" && syscall !== undefined; // the system's own words help nobody
  return {
    errorCode: EXPORT_ERROR_CODES[code] ?? fallback.errorCode,
    error: (hasFilledDisk ? NOT_ENOUGH_SPACE : message.slice(0, MAX_MESSAGE_LENGTH)) || fallback.error,
  };
}

/** What the page learns of a file that can't be exported. */
export function publicError(thrown: unknown): PublicError {
  const { code = "", message } = thrown as NodeJS.ErrnoException;
  const error = message.slice(0, MAX_MESSAGE_LENGTH) || "Copy failed";
  return FILE_FAILURES[code] ?? { errorCode: "copy_failed", error };
}
