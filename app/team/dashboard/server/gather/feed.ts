import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { standing, type TeamEntry } from '#team/sync/shared/journal.ts';
import type { Window } from '../../shared/windows.ts';

/** The entries of a time, found by their index. */
export async function feedOf(
  { store }: App,
  { since, until }: Pick<Window, 'since' | 'until'>,
  table: 'corp_journal' | 'journal' = 'corp_journal',
): Promise<TeamEntry[]> {
  store.ensureTable(table);
  const at = indexedValue('t');
  const found: TeamEntry[] = [];
  let from = since;
  let seen = new Set<string>();
  for (;;) {
    const rows = store.rawAll<{ data: string }>(`SELECT data FROM ${table} WHERE ${at} >= ? AND ${at} <= ? ORDER BY ${at} LIMIT 500`, [
      from,
      until,
    ]);
    const entries = rows.map(({ data }) => JSON.parse(data) as TeamEntry);
    const fresh = entries.filter(({ eid }) => !seen.has(eid));
    if (!fresh.length) return standing(found);
    found.push(...fresh);
    // The next page begins with the last one's time, of which there may be more.
    from = fresh.at(-1)!.t;
    seen = new Set(entries.map(({ eid }) => eid));
    await pause();
  }
}
