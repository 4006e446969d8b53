// A lost computer's Work, Partner and Sales Zones are written on by the one that replaces it. Their pages come with the others.
import type { App } from '#core/server/app.ts';
import { packed, unpacked, type HandOver } from '#team/policy/server/door.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { workZones } from './door.ts';

/** What the page showed last is large, and made anew. */
function asLeft(zone: WorkZone): object {
  const { snap: _, updates: _1, pageHash: _2, ...left } = zone;
  return left;
}

export const handOver: HandOver = {
  kind: 'work zone',
  keep: ({ use }: App) =>
    Promise.all(
      use(workZones)
        .all()
        .filter(({ roomId, unpublishedAt }) => roomId && !unpublishedAt)
        .map((zone) => packed(asLeft(zone))),
    ),
  async take({ store, use, now }, kept) {
    const zone = await unpacked<WorkZone>(kept);
    // This computer writes a page of its own for that reader.
    if (use(workZones).get(zone.id) || use(workZones).find(zone.email)) return 'have';
    // The reader has been told of what there was.
    await store.put('work_zone', { ...zone, updatesFrom: new Date(now()).toISOString() });
    return 'took';
  },
};
