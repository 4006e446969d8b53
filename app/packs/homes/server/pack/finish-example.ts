import type { App } from '#core/server/app.ts';
import { newId, type AnyRecord } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { HomeQuestion, Listing } from '../../shared/home-records.ts';
import { contactIdOf, propertyIdOf } from '../../shared/listing.ts';
import { ownContact } from '../own-contact.ts';
import { drawPhotos } from './example-photos.ts';
import { REAL_ESTATE } from './real-estate.ts';

const dayMs = 86_400_000;

const faq: HomeQuestion[] = [
  { key: 'howoldistheroof', q: 'How old is the roof?', a: 'It was replaced in 2019.', public: true, source: 'agent' },
  { key: 'doestheriverflood', q: 'Does the river flood?', a: '', public: false, source: 'buyer', asked: 2 },
];

/** Gives the example's homes to the user, and the couple its page and a day on which to see three of them. */
export async function finishExample(packId: string, app: App): Promise<void> {
  if (packId !== REAL_ESTATE.id) return;
  const { store } = app;
  const ofExample = { vertical: packId } as object;
  const kept = { ...ofExample, teamSyncOff: true };
  const homes = (await store.find('on_market', ofExample)).toSorted((a, b) => String(b.listDate).localeCompare(String(a.listDate)));
  const couple = (await store.find('contact', ofExample)).filter(({ lastName }) => lastName === 'Whitfield');
  if (!homes.length || !couple.length) return;

  const agent = await ownContact(app);
  if (agent) {
    const listingAgent = [agent.firstName, agent.lastName].filter(Boolean).join(' ') || agent.email || '';
    for (const { id, listingAgentRef } of homes)
      if (!listingAgentRef) await store.patch('on_market', id, { listingAgent, listingAgentRef: `contact:${agent.id}` });
  }
  for (const [at, { id }] of homes.entries()) await drawPhotos(app, 'on_market', id, at);
  const river = homes.find(({ property }) => property === '402 River Road');
  if (river && !river.faq) await store.patch('on_market', river.id, { faq });
  const types = app.use(customTypes).all();
  if (!types.has('buyer_zone') || !types.has('showing_day')) return;
  const [zone] = await store.find('buyer_zone', ofExample);
  const [day] = await store.find('showing_day', ofExample);
  const zoneId = zone?.id ?? newId('Bzn-', 5);
  if (!zone) await store.put('buyer_zone', { id: zoneId, name: 'Whitfield Rudi Zadu', stage: 'search', status: 'Active', ...kept });
  const dayId = day?.id ?? newId('Sdy-', 5);
  if (!day) {
    const date = localDay(new Date(app.now() + 3 * dayMs));
    const stops = homes.slice(0, 3).map((home, at) => stopOf(home, at, store.get('property', propertyIdOf(home)), agent?.id));
    const planned = { id: dayId, name: 'Ana + Marcus — Cedar Bend', date, time: stops[0]?.at, status: 'Planned', stops, ...kept };
    await store.put('showing_day', { ...planned, ...(agent && { agentContactId: agent.id }) });
  }
  for (const { id } of couple) for (const record of [zoneId, dayId]) await store.link(record, id);
}

function stopOf(listing: Listing, at: number, property: AnyRecord | object | null, agentId = '') {
  const { address = '', city = '', beds = '', baths = '' } = Object(property) as { [field: string]: string };
  return {
    id: newId('stop-'),
    at: `${String(10 + at).padStart(2, '0')}:00`,
    mins: 30,
    address,
    town: city,
    listingId: listing.id,
    listingType: 'on_market',
    price: String(listing.listPrice ?? ''),
    beds: String(beds),
    baths: String(baths),
    agentContactId: contactIdOf(listing.listingAgentRef) || agentId,
  };
}
