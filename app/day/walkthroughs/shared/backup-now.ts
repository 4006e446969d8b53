import { route, type Route } from '#core/shared/route.ts';

/** Writes a snapshot at once, however young the last one is; refused while no schedule is on. */
export const backupNow: Route<object, { ok: true; at: string; path: string }> = route('POST', '/api/start/backup-now');
