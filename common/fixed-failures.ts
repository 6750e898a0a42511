type FixedFailures<Kind extends string> = Readonly<Record<Kind, () => Error>>;

/**
 * The failures of one module, a fixed text for each kind: nothing of what was asked, answered or stored gets out with them.
 *
 *     const failures = fixedFailures("ocr_client", { encode_failed: "OCR client request encoding failed." });
 *     throw failures.encode_failed(); // its code is "ocr_client_encode_failed"
 */
export function fixedFailures<Kind extends string>(
  module: string,
  messages: Readonly<Record<Kind, string>>,
): FixedFailures<Kind> {
  const makers = Object.entries<string>(messages).map(([kind, message]) => {
    const code = `${module}_${kind}`;
    return [kind, () => Object.assign(new Error(message), { code })];
  });
  return Object.fromEntries(makers);
}

/** What the work answers, at once or later. Whatever goes wrong in it becomes the one failure. */
export function orFail<Result>(failure: (cause: unknown) => Error, work: () => Result): Result {
  const fail = (cause: unknown) => {
    throw failure(cause);
  };
  try {
    const result = work();
    return result instanceof Promise ? (result.catch(fail) as Result) : result;
  } catch (cause) {
    return fail(cause);
  }
}
