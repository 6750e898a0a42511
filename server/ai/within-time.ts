/** What stands for the answer of work that took too long. */
export const OUT_OF_TIME = Symbol("out of time");

/** The answer of the work. When it takes too long it goes on, but nobody hears of it any more. */
export async function withinTime<Answer>(
  timeoutMs: number,
  work: () => Promise<Answer>,
): Promise<Answer | typeof OUT_OF_TIME> {
  let timer: NodeJS.Timeout | undefined;
  const outOfTime = new Promise<typeof OUT_OF_TIME>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, OUT_OF_TIME);
  });
  try {
    return await Promise.race([work(), outOfTime]);
  } finally {
    clearTimeout(timer);
  }
}
