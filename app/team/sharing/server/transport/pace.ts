import type { Config } from '#core/shared/config.ts';

export const floorMs = 3000;
const busyCeilingMs = 20_000;
const idleCeilingMs = 5 * 60_000;
const idleAfterMs = 10 * 60_000;

/** Pulls follow each other quickly while records arrive, slowly while none do, and seldom when nobody uses the app. */
export class Pace {
  #waitMs = floorMs;
  #lastPullAt = -Infinity;
  #usage = '';
  #usedAt = 0;

  /** Whether a pull may begin now; if so, it counts as begun. */
  admits(now: number, config: Config): boolean {
    if (Math.abs(now - this.#lastPullAt) < Math.min(this.#waitMs, this._hubPullCeiling(now, config))) return false;
    this.#lastPullAt = now;
    return true;
  }

  pulled(hasNews: boolean, now: number, config: Config): void {
    this.#waitMs = hasNews ? floorMs : Math.min(this.#waitMs * 2, this._hubPullCeiling(now, config));
  }

  wake(): void {
    this.#waitMs = floorMs;
    this.#lastPullAt = -Infinity;
  }

  _hubPullCeiling(now: number, { statClicks = 0, statMinutes = 0 }: Config): number {
    const usage = `${statClicks}/${statMinutes}`;
    if (usage !== this.#usage) [this.#usage, this.#usedAt] = [usage, now];
    return now - this.#usedAt > idleAfterMs ? idleCeilingMs : busyCeilingMs;
  }
}
