import { route, type Route } from '#core/shared/route.ts';
import type { FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The day on which the fiscal year begins. */
    fiscalStartMonth: number;
    fiscalStartDay: number;
  }
}

/** When the user's fiscal year begins, whoever has said it: the settings, a Sales Room, or else the calendar. */
export const fiscalYearStart: Route<object, { ok: true } & FiscalStart> = route('GET', '/api/teamsync/fiscal-start');
