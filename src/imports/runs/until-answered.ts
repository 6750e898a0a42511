import { delay } from "../../shell/delay.ts";
import { hasNoAnswer } from "../../shell/failure-reason.ts";

const RETRY_DELAY_MS = 1000;

/**
 * Sends a request again and again until the server has answered it, so that a lost connection only costs time. For
 * requests that do no harm when they arrive twice.
 */
export async function untilAnswered<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await send();
    } catch (error) {
      if (!hasNoAnswer(error)) throw error;
      await delay(RETRY_DELAY_MS);
    }
  }
}
