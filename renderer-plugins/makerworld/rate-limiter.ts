import { pause } from "../shared/pause.ts";

const MAX_JITTER_MS = 300;

/** Lets `burst` requests go at once and then `rps` a second. */
export class _RateLimiter {
  readonly _rps: number;
  readonly _max: number;
  _tokens: number;
  _last = Date.now();

  constructor(rps = 1, burst = 3) {
    this._rps = rps;
    this._max = burst;
    this._tokens = burst;
  }

  /** Completes when a request may go. */
  async wait(): Promise<void> {
    const now = Date.now();
    const elapsedMs = Math.max(0, now - this._last); // a clock that was set back would hold everybody up for as long
    this._tokens = Math.min(this._max, this._tokens + (elapsedMs / 1000) * this._rps);
    this._last = now;
    if (this._tokens >= 1) {
      this._tokens -= 1;
      return;
    }
    const delayMs = ((1 - this._tokens) / this._rps) * 1000;
    await pause(delayMs, delayMs + MAX_JITTER_MS);
    this._tokens = 0;
    this._last = Date.now();
  }
}
