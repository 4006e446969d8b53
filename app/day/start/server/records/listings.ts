/** The homes that are for sale, and what a change of their price leaves behind. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { refuse } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import {
  afterUpdate,
  type HomeSummary,
  type ListingFilter,
  type ListingRow,
  type PlannedChange,
  startListings,
} from '../../shared/records.ts';
import { homesAsked, rangeWords, withoutState } from '../ask/listing-filter.ts';
import { holdsWords, wordsIn } from '../../shared/holds-words.ts';
import { type HomesForSale, homesForSale, type ListingType } from '../door.ts';

const mostRead = 401;
const mostRows = 60;
const mostHistory = 20;

const typeOf = (app: App, type: Table): ListingType | undefined =>
  app
    .use(homesForSale)
    .types()
    .find((one) => one.type === type);

/** The home that a record holds, where somebody sells it. */
export function listingOf(app: App, type: Table, record: AnyRecord): HomeSummary | undefined {
  return typeOf(app, type) && app.use(homesForSale).summary(record, type);
}

const numberOf = (value: unknown): number => readAmount(value) ?? 0;

const underContract = /pending|under ?(?:contract|agreement)|contingent|escrow/;
/** What listing services write where people say these words. */
const alsoCalled: { readonly [asked: string]: RegExp } = { sold: /closed/, pending: underContract, 'in escrow': underContract };

/** Whether a home's state is the one that was asked for; without one, any in which it is for sale. */
function isIn(homes: HomesForSale, state: string, asked: string | undefined): boolean {
  if (!asked) return !homes.isClosed(state);
  const said = state.toLowerCase();
  return said.replaceAll(' ', '').includes(asked.replaceAll(' ', '')) || alsoCalled[asked]?.test(said) === true;
}

function fits(homes: HomesForSale, home: HomeSummary, { status, min, max, beds, town, zip }: ListingFilter): boolean {
  if (!isIn(homes, home.status, status)) return false;
  const price = numberOf(home.priceRaw);
  if ((max !== undefined && !(price && price <= max)) || (min !== undefined && !(price && price >= min))) return false;
  const where = `${home.addr} ${home.town} ${home.zip}`;
  const isThere = !town || (town.length > 2 && where.toLowerCase().includes(town)) || holdsWords(where, wordsIn(town));
  return numberOf(home.beds) >= (beds ?? 0) && isThere && where.includes(zip ?? '');
}

function chipsOf({ mine, status, town, zip, beds, ...limits }: ListingFilter): string[] {
  return [
    mine && 'Yours',
    status ? capital(status) : 'On the market',
    town && `In ${town.split(' ').map(capital).join(' ')}`,
    zip,
    rangeWords(limits),
    beds && `${beds}+ beds`,
  ].filter((chip) => typeof chip === 'string' && chip !== '') as string[];
}

/** The newest of a type's records, so many of them. */
async function newest({ store }: App, { type }: ListingType, most: number): Promise<AnyRecord[]> {
  const at = (row: object): string => firstText(row, 'updatedAt', 'createdAt');
  const rows = await store.findLiteSoon(type, ['updatedAt', 'createdAt']);
  const ids = (await sortInSteps(rows, (a, b) => (at(a) < at(b) ? 1 : -1))).slice(0, most).map(({ id }) => id);
  const records = new Map(store.findLeanIds(type, ids).map((record) => [record.id, record as AnyRecord]));
  return ids.flatMap((id) => records.get(id) ?? []);
}

async function findListings(app: App, f: ListingFilter): Promise<{ rows: ListingRow[]; total: number }> {
  const homes = app.use(homesForSale);
  const rows: ListingRow[] = [];
  let [total, left] = [0, mostRead];
  const me = f.mine && (await homes.me());
  for (const of of homes.types()) {
    for (const record of await newest(app, of, left)) {
      await pause();
      left -= 1;
      if (f.mine && !(me && of.agents.some((key) => text(record[`${key}Ref`]).includes(`contact:${me.id}`)))) continue;
      const home = homes.summary(record, of.type);
      if (!home || !fits(homes, home, f)) continue;
      total += 1;
      if (rows.length < mostRows) rows.push({ ...home, type: of.type, id: record.id, typeLabel: of.label });
    }
  }
  return { rows, total };
}

interface OldPrice {
  from: string;
  to: string;
  at: string;
  source: string;
}

/** The lines that changed prices add to a home's history. */
function priceLines(changes: { [field: string]: PlannedChange }, at: string): OldPrice[] {
  return ['listPrice', 'price'].flatMap((key) => {
    const { from, to } = changes[key] ?? {};
    return numberOf(from) && numberOf(from) !== numberOf(to) ? { from: text(from), to: text(to), at, source: 'start' } : [];
  });
}

const plannedChange = z.object({ label: z.string(), from: z.unknown(), to: z.unknown() }) as unknown as z.ZodType<PlannedChange>;

export const answerListings: Answered[] = [
  answer(startListings, { q: z.string() }, async ({ q }, app) => {
    let f = homesAsked(q.toLowerCase());
    let found = await findListings(app, f);
    const town = withoutState(f.town ?? '');
    if (!found.total && town && town !== f.town) {
      f = { ...f, town };
      found = await findListings(app, f);
    }
    return { ok: true, ...found, chips: chipsOf(f), f };
  }),
  answer(
    afterUpdate,
    { type: recordType, id: z.string(), changes: z.record(z.string(), plannedChange) },
    async ({ type, id, changes }, app) => {
      const record = app.store.get(type, id) as AnyRecord | null;
      if (!record) return refuse(404, 'not found');
      const lines = typeOf(app, type) ? priceLines(changes, new Date(app.now()).toISOString()) : [];
      if (!lines.length) return { ok: true, history: false };
      const before = Array.isArray(record['priceHistory']) ? record['priceHistory'] : [];
      const priceHistory = [...before, ...lines].slice(-mostHistory);
      const originalPrice = record['originalPrice'] || lines[0]!.from;
      await app.store.patch(type, id, { priceHistory, originalPrice }, { actor: 'user', reason: 'start-update' });
      return { ok: true, history: true };
    },
  ),
];
