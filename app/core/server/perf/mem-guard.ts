import { getHeapStatistics } from 'node:v8';
import type { App } from '../app.ts';
import { service, type Service } from '../feature.ts';

/** Copies that can be rebuilt go when nobody asks for them, or all at once when memory runs high. */
export interface MemGuard {
  /** `drop` lets go of everything it has not used for that long. Without an idle age, three minutes. */
  register(name: string, idleMs: number | undefined, drop: (maxAgeMs: number) => unknown): void;
  tick(): { used: number; press: boolean };
  stats(): { keepers: string[]; presses: number };
}
export const memGuard: Service<MemGuard> = service('memory guard');

export interface MemGuardOptions {
  /** The share of the limit above which memory is high. */
  high?: number;
  /** The memory in use, and the most there may be, in bytes. */
  mem?(): number;
  limit?: number;
  log: App['log'];
}

export const guardEveryMs = 10_000;
const idleMsUsual = 180_000;
const tellEveryMs = 60_000;
const MB = 1024 * 1024;

export function makeMemGuard(options: MemGuardOptions): MemGuard {
  const { high = 0.6, mem = () => process.memoryUsage().heapUsed, log } = options;
  const limit = options.limit ?? Math.min(4096 * MB, getHeapStatistics().heap_size_limit);
  const keepers: { name: string; idleMs: number; drop(maxAgeMs: number): unknown }[] = [];
  let presses = 0;
  let toldAt = -Infinity;

  function tellPressure(used: number): void {
    presses += 1;
    const now = Date.now();
    if (now - toldAt <= tellEveryMs) return;
    toldAt = now;
    log(`[memory] ${Math.round(used / MB)} MB of ${Math.round(limit / MB)} MB in use: kept copies let go`);
  }
  return {
    register(name, idleMs, drop) {
      keepers.push({ name, idleMs: idleMs && idleMs > 0 ? idleMs : idleMsUsual, drop });
    },
    tick() {
      const used = mem();
      const press = limit > 0 && used / limit > high;
      for (const keeper of keepers) {
        try {
          keeper.drop(press ? 0 : keeper.idleMs);
        } catch (error) {
          log(`[memory] ${keeper.name} kept its copies: ${error instanceof Error ? error.message : error}`);
        }
      }
      if (press) tellPressure(used);
      return { used, press };
    },
    stats: () => ({ keepers: keepers.map(({ name }) => name), presses }),
  };
}
