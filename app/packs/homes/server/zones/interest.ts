import type { App } from '#core/server/app.ts';
import { text } from '#book/records/shared/first-text.ts';
import { viewerOf } from '#zones/hub/shared/acts.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { InterestedPerson, InterestHome, InterestQuestion, zoneInterest, ZoneOfInterest } from '../../shared/buyer-zone.ts';
import type { BuyerZone, HomesByPerson } from '../../shared/home-records.ts';
import { _bzBuyers, type Buyer } from '../buyers.ts';
import { makeLabelFor, _ziWho } from './questions.ts';
import { _bzZonesForContact } from './zone-records.ts';

type Interest = NonNullable<typeof zoneInterest.answer>;

interface Mark {
  listingId: string;
  who: Buyer;
  at: string;
}
function marksIn(app: App, buyers: readonly Buyer[], homes: HomesByPerson | undefined): Mark[] {
  return Object.entries(homes ?? {}).flatMap(([key, list]) =>
    (Array.isArray(list) ? list : []).map((home) => ({
      listingId: typeof home === 'string' ? home : text(home?.id),
      who: _ziWho(app, buyers, key),
      at: typeof home === 'string' ? '' : text(home?.at),
    })),
  );
}

/** What was asked on the page, each question with the answer that stands there. */
function questionsOf(
  zone: BuyerZone,
  room: Zone | undefined,
  buyers: readonly Buyer[],
  home: (about: string) => Pick<InterestQuestion, 'label' | 'type'>,
): InterestQuestion[] {
  if (!room) return [];
  const answers = new Map(room.content?.qa?.flatMap(({ at, a }) => (at ? [[at, text(a)]] : [])));
  return (room.activity ?? [])
    .filter(({ kind, parent }) => kind === 'question' && !parent)
    .map((act) => {
      const reader = viewerOf(room, act.ref)?.id;
      // A father and a son may have one name.
      const asker =
        buyers.find(({ id }) => id === reader) ?? buyers.find(({ name }) => name.toLowerCase() === text(act.name).toLowerCase());
      return {
        text: text(act.text),
        by: asker?.id ?? '',
        byName: asker?.name ?? (text(act.name) || 'Someone on the zone'),
        about: text(act.about),
        ...home(text(act.about)),
        at: act.at,
        answer: answers.get(act.at) ?? '',
        roomId: room.id,
        zoneName: text(zone.name),
      };
    })
    .toSorted((a, b) => b.at.localeCompare(a.at));
}

export async function _zoneInterest(app: App, { contact = '', listing = '' }: { contact?: string; listing?: string }): Promise<Interest> {
  const labelFor = makeLabelFor(app);
  const homeOf = (about: string): Pick<InterestQuestion, 'label' | 'type'> => {
    const { label = '', type = '' } = about.startsWith('listing:') ? labelFor(about.slice('listing:'.length)) : {};
    return { label, type };
  };
  const zones = contact ? _bzZonesForContact(app, contact) : listing ? app.store.getAll('buyer_zone') : [];
  const rooms = new Map<string, Zone>();
  for (const room of zones.length ? await app.store.find('prospect_room', { entityType: 'buyer_zone' }) : [])
    if (!room.teamZone && room.entityId) rooms.set(room.entityId, room);

  const answer: Interest = { ok: true, zones: [], people: [], questions: [] };
  const people = new Map<string, InterestedPerson>();
  for (const zone of zones) {
    const buyers = _bzBuyers(app, zone.id);
    const [starred, requested] = [marksIn(app, buyers, zone.starredHomes), marksIn(app, buyers, zone.requestedHomes)];
    const questions = questionsOf(zone, rooms.get(zone.id), buyers, homeOf);
    if (contact) {
      const shown = (marks: readonly Mark[]): InterestHome[] =>
        marks.map(({ listingId, who, at }) => {
          const { label, town, price, type } = labelFor(listingId);
          return { listingId, type, address: label, town, price, at, who: who.name };
        });
      const entry: ZoneOfInterest = { id: zone.id, name: text(zone.name), starred: shown(starred), requested: shown(requested), questions };
      answer.zones.push(entry);
      answer.questions.push(...questions);
      continue;
    }
    const take = (marks: readonly Mark[], isRequest: boolean): void => {
      for (const { listingId, who, at } of marks) {
        if (listingId !== listing) continue;
        const key = who.id || `${zone.id} ${who.name}`;
        const person = people.get(key) ?? { id: who.id, name: who.name, email: who.email, starred: false, zones: [], requestedAt: '' };
        if (isRequest) person.requestedAt ||= at || text(zone.updatedAt);
        else person.starred = true;
        if (zone.name && !person.zones.includes(zone.name)) person.zones.push(zone.name);
        people.set(key, person);
      }
    };
    take(starred, false);
    take(requested, true);
    answer.questions.push(
      ...questions.filter(({ about }) => about === `listing:${listing}`).map((one) => ({ ...one, label: one.zoneName, type: '' })),
    );
  }
  answer.people = [...people.values()];
  return answer;
}
