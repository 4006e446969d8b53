import { route, type Route } from '#core/shared/route.ts';
import type { Quota, QuotaPeriod } from '#book/deals/shared/quota.ts';
import { readAmount, wholeAmount } from '#book/records/shared/field-format.ts';
import { _zvRevenueParse } from '#book/records/shared/typed-number.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** When the targets were last saved by the walkthrough: an ISO time. */
    targetsSetAt: string;
  }
}

export interface Targets {
  quotaPeriod: QuotaPeriod;
  /** 0 when it isn't set, as the four below. */
  quotaAmount: number;
  commissionRate: number;
  commissionAccel: number;
  compSalary: number;
  compOTC: number;
  /** Whether there is a target at all. */
  set: boolean;
  progress?: Quota | undefined;
}
/** As typed or as a number; what is absent keeps its stored value. */
export interface TypedTargets {
  quotaAmount: string | number;
  quotaPeriod?: string;
  commissionRate?: string | number;
  commissionAccel?: string | number;
  compSalary?: string | number;
  compOTC?: string | number;
}
export const readTargets: Route<object, { ok: true } & Targets> = route('GET', '/api/start/targets');
export const saveTargets: Route<TypedTargets, { ok: true } & Targets> = route('POST', '/api/start/targets');

export const periods: readonly QuotaPeriod[] = ['month', 'quarter', 'year'];

/** A sum in whole units, also from `$250k`; 0 for nothing above it, and for what is no sum. */
export function sumOf(typed: unknown): number {
  const sum = _zvRevenueParse(wholeAmount(typed) ?? typed);
  return typeof sum === 'number' && sum > 0 ? sum : 0;
}

/** A percentage, 100 at most; 0 for nothing above it, and for what is none. */
export function percentOf(typed: unknown): number {
  const percent = readAmount(typeof typed === 'string' ? typed.replace(/%\s*$/, '').trim() : typed, '.') ?? 0;
  return Math.min(100, Math.max(0, percent));
}
