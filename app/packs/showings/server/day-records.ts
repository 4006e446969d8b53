import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import { listings } from '#packs/homes/server/door.ts';
import { contactIdOf, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { _sdMoney } from '#packs/homes/shared/zone-content.ts';
import { hm } from '../shared/day-mails.ts';
import type { ShowingDay, Stop } from '../shared/showing-day.ts';

export { hm as _sdTimeLabel };

/**
 * Stamps a day that the user drives with them and their agency, in place; storing it is the caller's. The agency is
 * linked and the agent is not: whoever is linked to a day is somebody coming along.
 */
export async function _sdOwnDay(app: App, config: Config, day: ShowingDay | null): Promise<{ changed?: boolean; linked: number }> {
  if (!day?.id || day.hosted) return { linked: 0 };
  const me = await app.use(listings)._bzMe(config);
  const [agentId, agencyId] = [text(me?.id) || text(config.agentContactId), text(me?.companyId)];
  const before = [day.agentContactId, day.agencyId];
  if (agentId) day.agentContactId = agentId;
  if (agencyId) day.agencyId = agencyId;
  let linked = 0;
  if (agencyId)
    await app.store.link(day.id, agencyId).then(
      () => (linked += 1),
      () => undefined,
    );
  if (agentId) await app.store.unlink(day.id, agentId).catch(() => undefined);
  return { changed: before[0] !== day.agentContactId || before[1] !== day.agencyId, linked };
}

/** Whoever a home names as its agent hears what is said of it, also on days that held the home before. */
export async function followAgent({ store, use }: App, { table, record, previous }: Write): Promise<void> {
  const [agent, before] = [record, previous].map((listing) => contactIdOf(listing?.['listingAgentRef']));
  if (!previous || !agent || agent === before || !use(listings).isOffered(table)) return;
  for (const { id, listingIds, syncedFromInstall } of await store.findLiteSoon('showing_day', ['listingIds', 'syncedFromInstall'])) {
    if (syncedFromInstall || !text(listingIds).includes(`"${record.id}"`)) continue;
    const stops = store.get('showing_day', id)?.stops ?? [];
    const isNews = (stop: Stop): boolean => stop.listingId === record.id && ['', before].includes(text(stop.agentContactId));
    const next = stops.map((stop) => (isNews(stop) ? { ...stop, agentContactId: agent } : stop));
    if (stops.some(isNews)) await store.patch('showing_day', id, { stops: next }, { actor: 'system' });
  }
}

const namedBy = ['listingRef', 'propertyRef', 'buyerRef', 'buyerAgentRef'] as const;

/** Links a showing with the home and the people that it names, so that their pages list it. */
export async function linkShowing({ store }: App, showing: { id: string }): Promise<void> {
  for (const field of namedBy) {
    const [type = '', id = ''] = readRef(firstText(showing, field)) ?? [];
    if (isTableName(type) && store.get(type, id)) await store.link(showing.id, id);
  }
}

const plain = (part: string): string => part.replaceAll(/\W/g, '');

/** Notes on a home, and on the property that it is, that it was shown; a second time rewrites the same notes. Gives their number. */
export async function _sdLogShown(app: App, day: ShowingDay, stop: Stop, names: readonly string[]): Promise<number> {
  const { listingId = '', listingType = 'on_market', at = '' } = stop;
  if (!day.id || !stop.id || !listingId) return 0;
  const { store, now } = app;
  const listing = isTableName(listingType) && store.get(listingType, listingId);
  const propertyId = listing ? propertyIdOf(listing) : '';
  const targets = [[listingType, listingId], ...(propertyId && propertyId !== listingId ? [['property', propertyId]] : [])] as [
    string,
    string,
  ][];
  const at_ = new Date(now()).toISOString();
  // Colleagues see the home, and would read there who was shown it.
  const isOwn = Boolean(day.teamSyncOff) || store.findLeanIds('contact', store.getLinked(day.id)).some((buyer) => buyer.teamSyncOff);
  for (const [type, id] of targets) {
    const noteId = `note-shown-${[day.id, stop.id, type, id.slice(0, 24)].map(plain).join('-')}`;
    const before = store.get('note', noteId);
    const heading = ['Shown — ', text(day.name) || 'showing day', at && ` · ${hm(at)}`].join('');
    await store.put('note', {
      createdAt: at_,
      ...before,
      id: noteId,
      entityType: type,
      entityId: id,
      text: [heading, names.join(', ')].filter(Boolean).join('\n'),
      noteType: 'activity',
      kind: 'shown',
      source: 'showing_day',
      teamSyncOff: isOwn || undefined,
      date: `${text(day.date).slice(0, 10)}T${at ? `${at}:00` : '12:00:00'}`,
      ...({ showingDayId: day.id, stopId: stop.id } as object),
    } satisfies Partial<Note> & { id: string });
  }
  return targets.length;
}

/** The day's stops as Markdown. */
export function _sdItineraryMd(_day: ShowingDay, stops: readonly Stop[]): string {
  return stops
    .flatMap(({ at, address, headline, price, blurb }) => {
      const details = [address && headline, _sdMoney(price)].filter(Boolean).join(' · ');
      return [
        `**${at ? `${hm(at)} — ` : ''}${address || headline || 'A stop'}**`,
        ...(details ? [details] : []),
        ...(blurb ? [blurb] : []),
        '',
      ];
    })
    .join('\n')
    .trim();
}
