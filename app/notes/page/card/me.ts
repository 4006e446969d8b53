import { on } from '#core/page/handlers.ts';
import type { BaseRecord } from '#core/shared/records.ts';

let names: ReadonlySet<string> = new Set();

/** Learns by which names the user's own records are signed. */
export async function learnMyNames(): Promise<void> {
  if (names.size) return;
  const config = await on._zvCfgEnsure();
  names = new Set([config.userName, config.callerName, config.userEmail].flatMap((name) => name?.trim().toLowerCase() || []));
}

export function isTeammates({ createdBy }: Pick<BaseRecord, 'createdBy'>): boolean {
  return Boolean(createdBy) && names.size > 0 && !names.has((createdBy ?? '').trim().toLowerCase());
}
