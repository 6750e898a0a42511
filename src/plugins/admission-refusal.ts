const ADMISSION_DENIED = "PLUGIN_RUNTIME_ADMISSION_DENIED";

/** The release, or the user, doesn't want a plug-in to run. That is no failure of the plug-in. */
export function admissionRefusal(): Error {
  return Object.assign(new Error(ADMISSION_DENIED), { code: ADMISSION_DENIED });
}

export function isAdmissionRefusal(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === ADMISSION_DENIED;
}
