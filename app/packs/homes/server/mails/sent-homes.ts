import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { text } from '#book/records/shared/first-text.ts';

/** The mail that stands for a buyer having had a home. */
export interface SentHome {
  status: string;
  at: string;
  rank: number;
  id: string;
}
/** By buyer, then by home. */
export type SentMap = ReadonlyMap<string, ReadonlyMap<string, SentHome>>;

/** How far a mail has come; one that was cancelled or failed brought nobody a home. */
export const _MQ_SENT_RANK: { readonly [status: string]: number } = { paused: 1, pending: 2, processing: 3, handed: 4, sent: 5 };

export interface SentHomes {
  _mqSentMap(): SentMap;
  /** By home: how many buyers have had it, sent or still held. */
  _mqSentByListing(sent?: SentMap): ReadonlyMap<string, { emailed: number; sent: number; held: number }>;
}
export const sentHomes: Service<SentHomes> = service('homes that buyers were mailed');

export function makeSentHomes({ store }: App): SentHomes {
  let kept: { version: number; map: SentMap } | undefined;

  function _mqSentMap(): SentMap {
    const version = store.tableVersion('scheduled_email');
    if (kept?.version === version) return kept.map;
    const map = new Map<string, Map<string, SentHome>>();
    const ids = store.findLite('scheduled_email', ['matchListingIds']).flatMap(({ id, matchListingIds }) => (matchListingIds ? id : []));
    for (const { id, contactId, status = '', matchListingIds, processedAt, dueAt, createdAt } of store.findLeanIds(
      'scheduled_email',
      ids,
    )) {
      const rank = _MQ_SENT_RANK[status] ?? 0;
      if (!contactId || !rank) continue;
      const at = text(processedAt) || text(dueAt) || text(createdAt);
      const homes = map.get(contactId) ?? new Map<string, SentHome>();
      map.set(contactId, homes);
      for (const home of Array.isArray(matchListingIds) ? matchListingIds : []) {
        const known = homes.get(home);
        if (!known || rank > known.rank || (rank === known.rank && at > known.at)) homes.set(home, { status, at, rank, id });
      }
    }
    kept = { version, map };
    return map;
  }

  return {
    _mqSentMap,
    _mqSentByListing(sent = _mqSentMap()) {
      const counts = new Map<string, { emailed: number; sent: number; held: number }>();
      for (const homes of sent.values())
        for (const [home, { status }] of homes) {
          const before = counts.get(home) ?? { emailed: 0, sent: 0, held: 0 };
          const kind = status === 'sent' ? 'sent' : 'held';
          counts.set(home, { ...before, emailed: before.emailed + 1, [kind]: before[kind] + 1 });
        }
      return counts;
    },
  };
}
