// What changed on a page since it went up, for the one who reads it.
import type { App } from '#core/server/app.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkAccount } from '#zones/hub/shared/work.ts';
import { countsOf } from '../../shared/account-rows.ts';
import { noteChanges } from '../../shared/differences.ts';
import { readersOf } from '../../shared/rules.ts';
import { snapOf } from '../../shared/updates.ts';
import { isOfPage } from '../../shared/from-reader.ts';
import type { PageAccount } from '../door.ts';
import { leaveOut } from '../facts.ts';

/** The row without what was written on this page: what its one reader did there themself is no news to them. */
function newsOf({ facts, row }: PageAccount, zone: WorkZone, now: number): WorkAccount {
  const own = [...facts.notes, ...facts.activities].filter((one) => isOfPage(one, zone));
  if (!own.length) return row;
  const times = new Set(own.map(({ date, createdAt }) => date || createdAt));
  const isNews = ({ at }: { at?: string }): boolean => !times.has(at);
  const counts = countsOf(leaveOut(facts, new Set(own.map(({ id }) => id)), now));
  return { ...row, counts, held: row.held?.filter(isNews), noteTop: row.noteTop?.filter(isNews) };
}

interface Joined {
  into: ReadonlySet<string>;
  mergedUntil?: string | undefined;
}
/** Those into which others were merged since the page went up, or was last found unchanged by a merge. */
export async function joinedSince({ store }: App, zone: WorkZone, accounts: readonly PageAccount[]): Promise<Joined> {
  const { publishedAt = '', mergedUntil = '' } = zone;
  const merged = await store.findAny('merged_record', { into: accounts.map(({ row }) => row.cid) });
  const since = merged.filter(({ createdAt = '' }) => createdAt > publishedAt && createdAt > mergedUntil);
  const [latest] = since.map(({ createdAt }) => createdAt).toSorted((a = '', b = '') => b.localeCompare(a));
  return { into: new Set(since.map(({ into }) => into)), ...(latest && { mergedUntil: latest }) };
}

/**
 * Who joins or leaves the readers makes no news of what stood on the page before, so it is compared as it was told then.
 * Nor is it news what an account took over from one that was merged into it.
 */
export function changesOf(
  zone: WorkZone,
  work: Work,
  accounts: readonly PageAccount[],
  { into, ...merges }: Joined,
  now: number,
): ReturnType<typeof noteChanges> {
  const isForOne = readersOf(zone).length === 0;
  const told = (forOne: boolean): Work => (forOne ? { ...work, accounts: accounts.map((one) => newsOf(one, zone, now)) } : work);
  const asTold = told(zone.snapForOne ?? isForOne);
  const taken = snapOf({ ...asTold, accounts: asTold.accounts?.filter(({ cid }) => into.has(cid)) });
  const { fields, shown } = noteChanges({ ...zone, ...(zone.snap && { snap: { ...zone.snap, ...taken } }) }, asTold, now);
  return { fields: { ...fields, ...merges, snap: snapOf(told(isForOne)), snapForOne: isForOne }, shown };
}
