import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { listings, personKeys } from '#packs/homes/server/door.ts';
import { contactIdOf, propertyIdOf } from '#packs/homes/shared/listing.ts';
import { _sdNormalizeQuestions } from '../shared/questions.ts';
import type { Stop } from '../shared/showing-day.ts';
import { fileRatings } from './ratings/answers.ts';

const dayMs = 86_400_000;
const name = 'Ana + Marcus — First look';

/** What the couple said: by home, and by each of them the place of their answer to each question, and their words. */
const said: readonly [home: string, ...people: [answers: number[], note: string][]][] = [
  ['310 Fern Street 2C', [[1, 0, 0, 0], 'The balcony!'], [[0, 0, 1, 0], 'Bright, and close to everything.']],
  ['55 Harbor View', [[1, 2, 0, 0], ''], [[2, 2, 1, 0], 'Lovely, but more house than we need.']],
  ['88 Orchard Way', [[0, 1, 0, 0], ''], [[2, 1, 2, 1], 'The bedrooms are too far apart.']],
];

/** Gives the example's couple a day that lies behind them, with what they said of its homes. */
export async function finishExample(packId: string, app: App): Promise<void> {
  const { store, now } = app;
  const ofExample = { vertical: packId } as object;
  const couple = (await store.find('contact', { ...ofExample, lastName: 'Whitfield' })).toSorted((a, b) =>
    firstText(a, 'firstName').localeCompare(firstText(b, 'firstName')),
  );
  const isThere = (await store.find('showing_day', ofExample)).some((day) => day.name === name);
  if (packId !== 'real_estate' || !couple.length || isThere || !app.use(customTypes).all().has('showing_day')) return;

  const stops: Stop[] = [];
  for (const [at, [property]] of said.entries()) {
    const [listing] = await store.find('on_market', { ...ofExample, property });
    if (!listing) return;
    const home = store.get('property', propertyIdOf(listing)) ?? {};
    stops.push({
      id: newId('stop-'),
      at: `${13 + at}:30`,
      mins: 30,
      address: property,
      town: firstText(home, 'city'),
      price: firstText(listing, 'listPrice'),
      beds: firstText(home, 'beds'),
      baths: firstText(home, 'baths'),
      listingId: listing.id,
      listingType: 'on_market',
      agentContactId: contactIdOf(listing.listingAgentRef),
    });
  }
  const questions = _sdNormalizeQuestions(undefined).filter(({ kind }) => kind === 'chips');
  const me = await app.use(listings)._bzMe();
  const day = await store.put('showing_day', {
    id: newId('Sdy-', 5),
    name,
    date: localDay(new Date(now() - 5 * dayMs)),
    status: 'Completed',
    stops,
    questions,
    ...(me && { agentContactId: me.id }),
    ...ofExample,
    teamSyncOff: true,
  });
  for (const { id } of couple) await store.link(day.id, id);
  const ratings = said.flatMap(([, ...people], at) =>
    people.map(([answers, note], person) => ({
      zevir: '',
      person: app.use(personKeys)._zevirPersonKey(couple[person]?.id ?? ''),
      at: new Date(now() - 5 * dayMs).toISOString(),
      stop: stops[at]!.id,
      answers: Object.fromEntries(questions.map(({ key, options = [] }, index) => [key, options[answers[index] ?? 0]?.v ?? ''])),
      note,
    })),
  );
  await fileRatings(app, day, ratings);
  await bookExample(app, ofExample);
}

/** Another agent brings her buyers to one of the user's homes next week. */
async function bookExample({ store, now }: App, ofExample: object): Promise<void> {
  const [listing] = await store.find('on_market', { ...ofExample, property: '402 River Road' });
  if (!listing) return;
  await store.patch('on_market', listing.id, {
    showingInstructions: 'Text the seller an hour ahead. Shoes off, please.',
    lockboxCode: '2280',
  });
  const address = '402 River Road';
  await store.put('showing_day', {
    id: newId('Sdy-', 5),
    name: `Vi Moss — ${address}`,
    date: localDay(new Date(now() + 6 * dayMs)),
    status: 'Booked',
    hosted: { status: 'booked', agentName: 'Vi Moss', agentEmail: 'vi@millhomes.example', brokerage: 'Mill Homes', time: '11:00 AM' },
    hostedListingId: listing.id,
    stops: [{ id: newId('stop-'), at: '11:00', address, town: 'Cedar Bend', listingId: listing.id, listingType: 'on_market' }],
    ...ofExample,
    teamSyncOff: true,
  });
}
