import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { isClosed } from '#book/deals/shared/stages.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { comingMeetings } from '#day/meetings/server/door.ts';
import { customers, wall } from '#mail/filing/server/door.ts';
import { domOf } from '#core/shared/domain.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { packs } from '#packs/registry/server/door.ts';
import { _geoParseLoc, endsAbroad, isAbroad } from '../shared/location.ts';
import { CLOSE_DAYS, nextMoves } from '../shared/moves.ts';
import {
  homesLayer,
  mostListed,
  noCity,
  type MapCity,
  type MapData,
  type MapHome,
  type MapLayer,
  type MapRow,
  type MapState,
} from '../shared/territory.ts';
import { stateCode } from '../shared/us-states.ts';

type Row = { readonly id: string } & { readonly [field: string]: unknown };
type Layer = Omit<MapLayer, 'total'>;

const layers: readonly Layer[] = [
  { id: 'customers', label: 'Customers', color: '#16a34a', entity: 'company' },
  { id: 'prospects', label: 'Prospects', color: '#7c3aed', entity: 'company' },
  { id: 'contacts', label: 'Contacts', color: '#2563eb', entity: 'contact' },
  { id: 'leads', label: 'Leads', color: '#d97706', entity: 'lead' },
  { id: 'deals', label: 'Open deals', color: '#db2777', entity: 'opportunity' },
  { id: 'partners', label: 'Partners', color: '#64748b', entity: 'partner' },
  { id: 'events', label: 'Events', color: '#0d9488', entity: 'marketing_event' },
  { id: homesLayer, label: 'Homes', color: '#b45309', entity: 'property' },
];

const personFields = [
  'name',
  'firstName',
  'lastName',
  'email',
  'company',
  'companyName',
  'companyId',
  'partnerId',
  'personCity',
  'personState',
  'city',
  'state',
  'location',
  'address',
  'country',
] as const;
const accountFields = [
  'companyName',
  'name',
  'companyCity',
  'city',
  'companyState',
  'state',
  'companyAddress',
  'address',
  'location',
  'companyCountry',
  'country',
  'companyUrl',
] as const;
const fields = {
  company: [...accountFields, 'icpGrade', 'icpScore'],
  contact: personFields,
  lead: [...personFields, 'convertedAt'],
  opportunity: ['name', 'title', 'company', 'companyName', 'companyId', 'partnerId', 'stage', 'closeDate', 'city', 'state'],
  marketing_event: ['name', 'title', 'companyName', 'city', 'state', 'location', 'address'],
  activity: ['companyId', 'activityType', 'type', 'status', 'completed', 'meetingStart', 'date', 'dueDate'],
  partner: accountFields,
} as const;
const tables = Object.keys(fields) as (keyof typeof fields)[];
/** Who is a customer also follows from contracts, and who is met soon from the calendars. */
export const mapTables: readonly Table[] = [...tables, 'contract', 'meeting'].map(tableName);

const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '');
const first = (row: Row, ...names: string[]): string => names.map((name) => text(row[name])).find(Boolean) ?? '';

interface Place {
  city: string;
  state: string;
  isAbroad?: true;
}

/** Endings that people anywhere take for their websites. */
const forAnybody = new Set(['co', 'la', 'md', 'me']);
/** Whether a state is the country of the record's website: beside one that ends in ".de", DE is Germany. */
function isCountry(state: string, row: Row): boolean {
  const ending = domOf(first(row, 'companyUrl', 'email'))
    .split('.')
    .at(-1);
  return state !== '' && state.toLowerCase() === ending && !forAnybody.has(ending);
}

/** Where a record is by its own fields, else by its address. The map is of the USA: Germany's DE is no Delaware. */
function placeOf(row: Row): Place {
  const place = placeByWords(row);
  const isOther = place.isAbroad || isAbroad(first(row, 'companyCountry', 'country')) || isCountry(place.state, row);
  return isOther ? { city: '', state: '', isAbroad: true } : place;
}

function placeByWords(row: Row): Place {
  const typed = first(row, 'companyCity', 'personCity', 'city');
  // Many write the state behind the city, into one field: "Austin, TX".
  const both = typed.includes(',') ? _geoParseLoc(typed) : undefined;
  const city = both?.city || typed;
  const state = stateCode(first(row, 'companyState', 'personState', 'state')) || both?.state;
  if (state) return { city, state };
  const address = first(row, 'companyAddress', 'address', 'location');
  const read = _geoParseLoc(address);
  const isElsewhere = endsAbroad(both ? typed : address);
  return { city: city || (read?.city ?? ''), state: read?.state ?? '', ...(isElsewhere && { isAbroad: true }) };
}

/** A record as the map lists it. */
function listed(entity: string, row: Row): MapRow {
  const co = isAccount(entity) ? '' : first(row, 'company', 'companyName');
  const name = first(row, ...(isAccount(entity) ? ['companyName', 'name', 'title'] : ['name', 'title'])) || personName(row);
  const type = text(row['_type']);
  return { id: row.id, name: name || text(row['email']) || row.id, co, ...(type && { type }) };
}

/** Adds records to the map, each to its layer, its state and its city. With a focus the others are not even counted. */
function tally(focus: ReadonlySet<string> | undefined): Pick<MapData, 'states' | 'unplaced' | 'offMap' | 'scanned'> & {
  totals: { [layer: string]: number };
  add(layer: Layer, row: Row, place: Place, company: Place | undefined): void;
} {
  const found = {
    states: {} as MapData['states'],
    unplaced: {} as MapData['unplaced'],
    offMap: {} as MapData['offMap'],
    totals: {} as { [layer: string]: number },
    scanned: 0,
  };
  const newState = (): MapState => ({ counts: {}, companies: 0, contacts: 0, leads: 0, cities: {}, capped: false });
  const count = (counts: { [layer: string]: number }, id: string): void => void (counts[id] = (counts[id] ?? 0) + 1);
  return Object.assign(found, {
    add({ id: layer, entity }: Layer, row: Row, own: Place, company: Place | undefined): void {
      if (focus && !focus.has(row.id)) return;
      found.scanned += 1;
      const state = own.state || own.isAbroad ? own.state : (company?.state ?? '');
      if (!state) {
        const others = (found.offMap[layer] ??= []);
        if (others.length < mostListed) others.push(listed(entity, row));
        return count(found.unplaced, layer);
      }
      const inState = (found.states[state] ??= newState());
      count(inState.counts, layer);
      count(found.totals, layer);
      if (entity === 'company') inState.companies += 1;
      else if (layer === 'contacts' || layer === 'leads') inState[layer] += 1;
      const label = own.city || (company?.state === state && company.city) || noCity;
      const city: MapCity = (inState.cities[label.toLowerCase()] ??= { label, n: 0, counts: {}, by: {} });
      city.n += 1;
      count(city.counts, layer);
      const rows = (city.by[layer] ??= []);
      if (rows.length >= mostListed) return void (inState.capped = true);
      rows.push(listed(entity, row));
    },
  });
}

type Book = Record<keyof typeof fields, readonly Row[]>;

/** The user's own life is no territory; what somebody asks to see on the map is shown, wherever it belongs. */
async function readBook(app: App, isAsked: boolean): Promise<Book> {
  const read = async (table: keyof typeof fields): Promise<readonly Row[]> => {
    const all = (await app.store.findLiteSoon(tableName(table), [...fields[table], '_pendingConfirm'])) as readonly Row[];
    const shown = all.some(isUnderReview) ? all.filter((row) => !isUnderReview(row)) : all;
    return isAsked ? shown : app.use(wall)._wallFilter(table, shown);
  };
  return Object.fromEntries(await Promise.all(tables.map(async (table) => [table, await read(table)]))) as Book;
}

/** Where each account stands, by its id, and the account of a row, which may only name it. */
interface Accounts {
  placeById: ReadonlyMap<string, Place>;
  companyOf(row: Row): string;
}

/** By state: the companies of which nobody is on file, and how many events there are. */
async function gapsIn(
  { company, contact }: Book,
  { placeById, companyOf }: Accounts,
  states: MapData['states'],
  focus: ReadonlySet<string> | undefined,
): Promise<MapData['gaps']> {
  const withPeople = new Set<string>();
  await eachInSteps(contact, (row) => withPeople.add(companyOf(row)));
  const gaps: MapData['gaps'] = {};
  await eachInSteps(company, ({ id }) => {
    const state = placeById.get(id)?.state;
    if (!state || withPeople.has(id) || (focus && !focus.has(id))) return;
    (gaps[state] ??= { noContactIds: [], events: 0 }).noContactIds.push(id);
  });
  for (const [state, { counts }] of Object.entries(states))
    (gaps[state] ??= { noContactIds: [], events: 0 }).events = counts['events'] ?? 0;
  return gaps;
}

async function movesIn(
  app: App,
  book: Book,
  { placeById, companyOf }: Accounts,
  focus: ReadonlySet<string> | undefined,
): Promise<MapData['moves']> {
  const met = await app.use(comingMeetings).accountsMet(CLOSE_DAYS);
  return nextMoves(
    {
      // Those that the map can show, so that each move leads to as many as it counts.
      accounts: book.company
        .filter(({ id }) => placeById.get(id)?.state && (!focus || focus.has(id)))
        .map(({ id, icpGrade, icpScore }) => ({ id, ...placeById.get(id), icpGrade: text(icpGrade), icpScore: text(icpScore) })),
      contacts: book.contact.map((row) => ({ companyId: companyOf(row), email: text(row['email']) })),
      deals: book.opportunity.map((row) => ({ companyId: companyOf(row), stage: text(row['stage']), closeDate: text(row['closeDate']) })),
      activities: [
        ...book.activity.map((row) => ({ ...row, at: first(row, 'meetingStart', 'dueDate', 'date') }) as object),
        ...met.map(({ companyId, startsAt: at }) => ({ companyId, type: 'meeting', at })),
      ],
    },
    app.now(),
    eachInSteps,
  );
}

export async function drawTerritory(app: App, homes: readonly MapHome[], ids?: readonly string[]): Promise<MapData> {
  const book = await readBook(app, ids !== undefined);
  const { company: companies, partner: partners } = book;
  const isCustomer = await app.use(customers).ids();
  const focus = ids && new Set(ids);
  const found = tally(focus);
  const placeById = new Map<string, Place>();
  const idByName = new Map<string, string>();
  const layerOf = (id: string): Layer => layers.find((one) => one.id === id)!;
  await eachInSteps(companies, (row) => {
    const place = placeOf(row);
    placeById.set(row.id, place);
    idByName.set(first(row, 'companyName', 'name').toLowerCase(), row.id);
    found.add(layerOf(isCustomer.has(row.id) ? 'customers' : 'prospects'), row, place, undefined);
  });
  await eachInSteps(partners, (row) => {
    const [place, name] = [placeOf(row), first(row, 'companyName', 'name').toLowerCase()];
    placeById.set(row.id, place);
    if (!idByName.has(name)) idByName.set(name, row.id);
    found.add(layerOf('partners'), row, place, undefined);
  });
  const companyOf = (row: Row): string =>
    first(row, 'companyId', 'partnerId') || (idByName.get(first(row, 'company', 'companyName').toLowerCase()) ?? '');
  const lists: [string, readonly Row[]][] = [
    ['contacts', book.contact],
    ['leads', book.lead.filter(({ convertedAt }) => !convertedAt)],
    ['deals', book.opportunity.filter(({ stage }) => !isClosed({ stage }))],
    ['events', book.marketing_event],
  ];
  for (const [id, rows] of lists) {
    const layer = layerOf(id);
    await eachInSteps(rows, (row) => found.add(layer, row, placeOf(row), placeById.get(companyOf(row))));
  }
  await eachInSteps(homes, ({ type, id, propertyId, address, city, state }) => {
    const shown = propertyId && focus?.has(propertyId) ? { _type: 'property', id: propertyId } : { _type: type, id };
    found.add(layerOf(homesLayer), { ...shown, name: address }, { city, state: stateCode(state) ?? '' }, undefined);
  });

  const { states, unplaced, offMap, scanned, totals } = found;
  const accounts = { placeById, companyOf };
  const isUnused: { [layer: string]: boolean } = { [homesLayer]: !homes.length, partners: !partners.length };
  return {
    ok: true,
    states,
    unplaced,
    offMap,
    scanned,
    layers: layers.flatMap((layer) => (isUnused[layer.id] ? [] : { ...layer, total: totals[layer.id] ?? 0 })),
    gaps: await gapsIn(book, accounts, states, focus),
    noDomain: companies.filter(({ companyUrl }) => !text(companyUrl)).length,
    moves: await movesIn(app, book, accounts, focus),
    packs: app.use(packs).inUse(),
  };
}
