import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { showingFeedback } from '#packs/showings/server/door.ts';
import type { Stop } from '#packs/showings/shared/showing-day.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { _bnCriteria, BN_NUM } from '../shared/criteria.ts';
import type { Listing } from '../shared/home-records.ts';
import { isOnMarket } from '../shared/listing.ts';
import { _bzBuyers } from './buyers.ts';
import { listings } from './door.ts';
import { daysOnMarket } from './zones/home-cards.ts';

// Each block gives the lines that a model reads of one record; an empty text among them stands for a line that is left out.

const cut = (value: unknown, length: number): string => text(value).slice(0, length);
const money = (value: unknown): string => (BN_NUM(value) ? fullMoney(BN_NUM(value)) : '');
const listOf = <Item>(value: unknown): Item[] => (Array.isArray(value) ? value.filter(Boolean) : []);
const quotedName = (record: AnyRecord): string => `"${firstText(record, 'name', 'id')}"`;
/** Each field that is set, under its key. */
const facts = (record: object, keys: readonly string[], length: number): string[] =>
  keys.flatMap((key) => phrase(`${key}: `, cut(firstText(record, key), length)) || []);

const mark = ' (internal)';
/** A line that no mail to others may be written from. The mark counts for its line alone, so there is only one. */
export const internal = (line: string): string =>
  line && !line.endsWith(mark) ? line.trimEnd().replaceAll(/\s*\n\s*/g, ' ') + mark : line;

/** What others than `own` said is for the user alone. */
export async function dayBlock(app: App, dayId: string, own: ReadonlySet<string>): Promise<string[]> {
  const feedback = app.use(showingFeedback);
  const day = await feedback._sdDayFeedback(dayId);
  if (!day) return [];
  const recap = phrase('  Recap on their page: ', cut(day.recap, 600));
  const rating = phrase(' - day rating ', day.score, '/100 (100 = every answer was the best one)');
  const stops = day.stops.flatMap((stop) => [
    `- ${phrase('', stop.at, ' ')}${stop.label || 'a stop'}${phrase(' [listing ', stop.listingId, ']')}${phrase(' - rated ', stop.score, `/100 by ${stop.said.length}`) || ' - no feedback yet'}`,
    ...stop.said.slice(0, 8).map((entry) => {
      const line = `    ${entry.who || 'A buyer'}: ${feedback.answersLine(stop, entry) || 'no ratings'}${phrase(' - wrote: "', cut(entry.note, 400), '"')}`;
      return own.has(entry.who ?? '') ? line : internal(line);
    }),
  ]);
  return [
    `Showing day "${day.name || dayId}"${phrase(' on ', day.date)}${day.live ? ' - Vozi Zevir page is live' : ''}${rating}:`,
    ...stops,
    own.size ? recap : internal(recap),
  ];
}

/** A day that nobody has said anything of yet: where it leads, and when. */
export function planBlock(day: AnyRecord): string[] {
  const stops = listOf<Stop>(day['stops']).map(({ at, address, headline, town, listingId, price }) => {
    const home = `${address || headline || 'a home'}${phrase(', ', town)}${phrase(' [listing ', listingId, ']')}${phrase(' - ', money(price))}`;
    return `- ${phrase('', at, ' ')}${home}`;
  });
  return stops.length ? [`Showing day ${quotedName(day)}${phrase(' on ', day['date'])}, no feedback yet:`, ...stops] : [];
}

function wantsOf(need: AnyRecord): string[] {
  const { priceMin, priceMax, bedsMin, bathsMin, sqftMin, areas, types, must, breakers } = _bnCriteria(need);
  return [
    priceMin || priceMax ? `price ${money(priceMin) || 'any'} to ${money(priceMax) || 'any'}` : '',
    phrase('', bedsMin || '', '+ beds'),
    phrase('', bathsMin || '', '+ baths'),
    phrase('', sqftMin || '', '+ sq ft'),
    phrase('areas: ', areas.join(', ')),
    phrase('types: ', types.join(', ')),
    phrase('must have: ', must.join('; ')),
    phrase('deal-breakers: ', breakers.join('; ')),
  ].filter(Boolean);
}

interface Matches {
  at?: string;
  counts?: Partial<Record<'high' | 'mid' | 'low' | 'out', number>>;
  rows?: (Partial<Record<'fit' | 'score' | 'address' | 'town' | 'price' | 'beds' | 'baths' | 'type' | 'id', string | number>> & {
    why?: string[];
  })[];
}

function matchLines({ at, counts = {}, rows }: Matches): string[] {
  if (!Array.isArray(rows)) return ['  This search has not been run yet: the Matches card on the buyer runs it.'];
  const { high = 0, mid = 0, low = 0, out } = counts;
  return [
    `  Fit against every listing (searched ${cut(at, 10)}): ${high} high, ${mid} mid, ${low} low${phrase(', ', out || '', ' not shown')}`,
    ...rows.slice(0, 10).map(({ fit, score, address, town, price, beds, baths, type, id, why = [] }) => {
      const home = `${text(address)}${phrase(', ', town)}${phrase(' ', money(price))}${phrase(' ', beds, 'bd')}${phrase('/', baths, 'ba')}`;
      return `  - ${text(fit).toUpperCase()} ${score}: ${home} [${type} ${id}] - ${why.slice(0, 4).join(', ')}`;
    }),
  ];
}

export function needBlock(need: AnyRecord): string[] {
  return [
    `Search ${quotedName(need)} [${firstText(need, 'searchStatus') || 'Active'}]${phrase(' since ', cut(need['startedAt'], 10))} (id ${need.id})`,
    `  Wants: ${wantsOf(need).join(' | ') || 'nothing filled in yet'}`,
    internal(
      phrase(
        '  Money and reasons: ',
        facts(need, ['financingType', 'preApproved', 'preApprovalAmount', 'timeline', 'motivation'], 120).join(' | '),
      ),
    ),
    internal(phrase('  Notes: ', cut(need['notes'], 400))),
    ...matchLines(Object(need['matches'])),
  ];
}

function roomLines({ use }: App, { activity = [], content }: Zone): string[] {
  const subjectOf = ({ about = '' }: { about?: string }): string => use(listings)._bzAboutInfo(about)?.label ?? '';
  const { view = [], question = [] } = Object.groupBy(activity, ({ kind }) => kind);
  const answerTo = ({ at }: { at: string }): string => cut(content?.qa?.find((entry) => entry.at === at && entry.a)?.a, 300);
  const open = question.filter((one) => !answerTo(one)).length;
  return [
    phrase('  Visits to the page: ', view.length || ''),
    phrase('  Questions asked on the page (', question.length || '', `, ${open} unanswered):`),
    ...question.slice(-8).map((one) => {
      const answer = phrase(' -> answered: "', answerTo(one), '"') || ' -> NOT ANSWERED YET';
      return `  - ${one.name || 'Someone'}${phrase(' about ', subjectOf(one))}: "${cut(one.text, 300)}"${answer}`;
    }),
  ];
}

/** `forWho` is the contact whom the context is about: their own link is told. */
export async function zoneBlock(app: App, zone: AnyRecord, forWho = ''): Promise<string[]> {
  const isLive = Boolean(zone['roomToken']) && !zone['unpublishedAt'];
  const people = _bzBuyers(app, zone.id).map(({ name }) => name);
  const state = isLive ? `LIVE at ${firstText(zone, 'zoneUrl')}` : 'not published yet';
  const rooms = await app.store.find('prospect_room', { entityId: zone.id, entityType: 'buyer_zone' }).catch(() => []);
  return [
    `Rudi Zadu ${quotedName(zone)} (id ${zone.id}) - stage: ${firstText(zone, 'stage') || 'not set'} - ${state}${phrase(' - people on it: ', people.join(', '))}`,
    phrase('  Their own link: ', isLive && firstText(Object(zone['zoneLinks']), forWho)),
    ...rooms.flatMap((room) => roomLines(app, room)),
  ];
}

interface PooledField {
  label?: string;
  options?: { v: string; l?: string }[];
  counts?: { [option: string]: number };
  avg?: number | null;
  max?: number;
}
interface Pooled {
  structured?: { n?: number; byField?: { [field: string]: PooledField } };
  narrative?: { text?: string }[];
}

function pooledLines({ structured: { n = 0, byField = {} } = {}, narrative }: Pooled): string[] {
  const fields = Object.entries(byField).map(([key, { label, counts = {}, options, avg, max }]) => {
    const given = (options?.length ? options : Object.keys(counts).map((v) => ({ v, l: v }))).filter(({ v }) => counts[v]);
    return `  - ${label || key}: ${given.map(({ v, l }) => `${l ?? v} ${counts[v]}`).join(', ')}${phrase(' (avg ', avg, ` of ${max || 5})`)}`;
  });
  if (!fields.length) return [];
  const remarks = listOf<{ text?: string }>(narrative)
    .slice(0, 6)
    .map((remark) => `  - wrote: "${cut(remark.text, 300)}"`);
  return [`  Buyer feedback, pooled from ${counted(n, 'showing')} without names:`, ...fields, ...remarks];
}

function faqLines(faq: unknown): string[] {
  const entries = listOf<{ q?: string; a?: string; public?: boolean }>(faq).filter(({ q, a }) => q && a);
  const lines = entries.slice(0, 6).map((entry) => {
    const line = `  - Q: ${cut(entry.q, 200)} A: ${cut(entry.a, 300)}`;
    return entry.public ? line : internal(line);
  });
  return lines.length ? [`  FAQ on this listing (${entries.filter((entry) => entry.public).length} public):`, ...lines] : [];
}

const propertyFacts = 'address city state zip propertyType beds baths sqft lotSize yearBuilt garage hoaFee schoolDistrict annualTax'.split(
  ' ',
);

export function listingBlock({ store, now }: App, listing: AnyRecord, type: string): string[] {
  const property = store.get(tableName('property'), firstText(listing, 'propertyRef').replace(/^property:/, '')) ?? {};
  const known = propertyFacts.filter((key) => firstText(property, key).toLowerCase() !== 'n/a');
  const [price, earlier] = [money(listing['listPrice']), money(listing['originalPrice'])];
  const age = isOnMarket(listing) ? daysOnMarket(listing as Partial<Listing>, now()) : listing['daysOnMarket'];
  const head = [
    `Listing ${quotedName(listing)} [${type} ${listing.id}] - ${firstText(listing, 'listingStatus', 'status') || 'status unknown'}`,
    phrase(' - ', price),
    phrase(' (was ', earlier !== price && earlier, ')'),
    phrase(' - ', age, ' days on market'),
    phrase(' - MLS ', listing['mlsNumber']),
    phrase(' - listed by ', listing['listingAgent']),
    phrase(' - on the website: ', listing['siteUrl']),
  ];
  return [
    head.join(''),
    phrase('  Property: ', facts(property, known, 80).join(', ')),
    ...pooledLines(Object(listing['sdFeedback'])),
    ...faqLines(listing['faq']),
  ];
}
