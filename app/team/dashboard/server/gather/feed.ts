import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { happenedAt, standing, type TeamEntry } from '#team/sync/shared/journal.ts';
import type { Window } from '../../shared/windows.ts';

/** What happened in a time, by the index of when it was written down, which may be long after: a calendar brings the past year. */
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
    const rows = store.rawAll<{ data: string }>(`SELECT data FROM ${table} WHERE ${at} >= ? ORDER BY ${at} LIMIT 500`, [from]);
    const entries = rows.map(({ data }) => JSON.parse(data) as TeamEntry);
    const fresh = entries.filter(({ eid }) => !seen.has(eid));
    if (!fresh.length) {
      const happened = standing(found).map((entry) => ({ ...entry, t: happenedAt(entry) }));
      return happened.filter(({ t }) => t >= since && t <= until).toSorted((a, b) => a.t - b.t);
    }
    found.push(...fresh);
    // The next page begins with the last one's time, of which there may be more.
    from = fresh.at(-1)!.t;
    seen = new Set(entries.map(({ eid }) => eid));
    await pause();
  }
}
