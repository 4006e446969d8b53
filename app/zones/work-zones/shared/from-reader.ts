/** What a reader wrote on a page is filed on the account, under their name. */
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { personKey, readersOf } from './rules.ts';

interface FromReader {
  readerName?: string;
  /** The Work Zone on which they wrote it; older records have the name alone. */
  readerZone?: string;
}
declare module '#book/notes/shared/note.ts' {
  interface Note extends FromReader {}
}
declare module '#book/notes/shared/activity.ts' {
  interface Activity extends FromReader {
    /** Whom they talked to. */
    talkedTo?: string;
  }
}

/** Whether it was written on this very page. A manager's is fed by several installs, each with a Work Zone of its own for them. */
export function isOfPage(
  { readerName, readerZone }: FromReader,
  zone: Pick<WorkZone, 'id' | 'name' | 'email' | 'readers' | 'lens'>,
): boolean {
  if (!readerName || (readerZone && zone.lens !== 'manager')) return readerZone === zone.id;
  return [zone, ...readersOf(zone)].some(({ name }) => personKey(name) === personKey(readerName));
}
