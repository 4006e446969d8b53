/** The records of one type that a typed request asked for. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite } from '#core/server/store.ts';
import { capital } from '#core/shared/capital.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { type AnyRecord, isTableName, type Table } from '#core/shared/records.ts';
import { contactStatusOf, isOutOfReach } from '#book/contacts/shared/contact-status.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { _recLite } from '#book/lists/shared/list-rules.ts';
import { customTypes } from '#book/records/server/door.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { ListFilter } from '../../shared/ask.ts';
import { holdsWords, wordsHeld, wordsIn } from '../../shared/holds-words.ts';
import { rangeWords } from '../ask/listing-filter.ts';
import { actWho } from '../agenda.ts';
import { homesForSale } from '../door.ts';
import { type NamedRecord, type RecordList, startList } from '../../shared/records.ts';

const mostRows = 500;
/** Of a type that the user made, so many fields are searched. */
const mostFields = 14;

type Row = Readonly<Lite>;

/** Where the records of a type hold what a list asks for; no more is read of a large table. */
interface Columns {
  /** What a row shows, and what words are looked for in. */
  told: readonly string[];
  state?: string | undefined;
  worth?: string | undefined;
}
const builtIn: { readonly [type: string]: Columns } = {
  company: { told: ['companyName', 'name', 'companyIndustry', 'companyCity', 'companyState', 'companyCountry', 'companyUrl'] },
  contact: { told: ['firstName', 'lastName', 'company', 'jobTitle', 'email', 'personCity', 'personState'], state: 'status' },
  opportunity: { told: ['name', 'company', 'partnerName', 'stage', 'product', 'owner'], state: 'stage', worth: 'amount' },
  lead: { told: ['name', 'firstName', 'lastName', 'company', 'email', 'source'], state: 'status' },
  product: { told: ['name', 'sku', 'category'], worth: 'price' },
  document: { told: ['name', 'filename', 'title', 'company'] },
};

/** Whether the records of a type have an amount by which a list can be narrowed. */
export const hasWorth = (app: App, type: string): boolean => isTableName(type) && columnsOf(app, type).worth !== undefined;

function columnsOf({ use }: App, type: Table): Columns {
  const own = builtIn[type];
  if (own) return own;
  const { fields = [], fieldTypes = {} } = use(customTypes).all().get(type) ?? {};
  // A house is not worth its yearly fee, nor a policy its limit, and who looks for a home spends up to their most.
  const money = fields.filter((field) => fieldTypes[field] === 'currency');
  return {
    told: [...new Set(['name', 'title', ...fields])].slice(0, mostFields),
    state: fields.find((field) => /(?:status|stage)$/i.test(field)),
    worth: money.find((field) => !/^hoaFee$|tax$|limit$|min$/i.test(field)) ?? money[0],
  };
}

/** Where the records of a type say how they stand. */
export const stateFieldOf = (app: App, type: Table): string | undefined => columnsOf(app, type).state;

/** In whole words: what is unpaid or incomplete is not over. */
const over = new RegExp(
  rawLines`
    (?<![a-z])(?:
      closed|done|completed?|cancell?ed|won|lost|settled|sold|paid|resolved|accepted|awarded|declined|rejected|withdrawn|expired|
      archived|funded|converted|unqualified|disqualified
    )(?![a-z])
  `,
  'i',
);

const isTrue = (value: unknown): boolean => value === 1 || value === 'true';

function isIn(row: Row, type: Table, words: string, state: string): boolean {
  if (state === 'hot') return isTrue(row['hot']) || /\bhot\b/i.test(words);
  if (type === 'opportunity') {
    const deal = { stage: words };
    if (state === 'open' || state === 'active') return isOpen(deal);
    if (state === 'won') return isWon(deal);
    if (state === 'lost') return isLost(deal);
    if (state === 'closed') return !isOpen(deal);
  }
  if (state === 'open' || (type === 'lead' && state === 'active')) return !over.test(words) && !isTrue(row['converted']);
  // Nobody writes "active" on a customer or a person who simply is.
  if (state === 'active' && (!words || type === 'contact')) return !isOutOfReach({ status: words }) && contactStatusOf(words) !== 'REMOVE';
  return wordsIn(words).includes(state);
}

/** Each word of a search begins one of the record's. */
function holds(row: Row, told: readonly string[], wanted: readonly string[]): boolean {
  const held = ` ${wordsHeld(told.map((field) => row[field] ?? '').join(' ')).join(' ')}`;
  return wanted.every((word) => held.includes(` ${word}`));
}

/** The people whom the words name: a deal with one of them holds only their id. */
async function peopleNamed({ api }: App, q: string): Promise<ReadonlySet<string>> {
  const found = await api(recordSearch, { q, type: 'contact', mode: 'work' });
  return new Set((found.ok ? found.results : []).flatMap(({ id, name }) => (holdsWords(name, wordsIn(q)) ? id : [])));
}

/** Where a company is, and a person who works elsewhere than there. */
const [companyPlace, ownPlace] = [
  ['companyCity', 'companyState', 'companyCountry'],
  ['personCity', 'personState'],
];
const atAccounts: readonly string[] = ['contact', 'opportunity'];

/** Whether a record is in the town, state or country that the words name, or in all of them: "Portland, OR" is in Oregon. */
function isAt(row: Row, fields: readonly string[], q: string): boolean {
  return q.split(',').every((part) => {
    const [name, state] = [comparableName(part), stateName(part.trim())];
    return fields.some((field) => {
      const place = firstText(row, field);
      return place !== '' && (comparableName(place) === name || (state !== undefined && stateName(place) === state));
    });
  });
}

/** The customers there: most people and deals have no place of their own. */
async function accountsAt({ store }: App, q: string): Promise<ReadonlySet<string>> {
  const found = new Set<string>();
  await eachInSteps(await store.findLiteSoon('company', companyPlace), (row) => void (isAt(row, companyPlace, q) && found.add(row.id)));
  return found;
}

/** Whether a record is one of those that the words of a search ask for. */
async function searchFor(app: App, type: Table, q: string, told: readonly string[]): Promise<(row: Row) => boolean> {
  const all = wordsIn(q);
  // "Negotiation at Marsvik"
  const telling = all.filter((word) => !/^(?:in|at|with|from|for|of|by|the|and)$/.test(word));
  const wanted = telling.length ? telling : all;
  if (!wanted.length) return () => true;
  const people = type === 'opportunity' ? await peopleNamed(app, q) : undefined;
  const accounts = atAccounts.includes(type) ? await accountsAt(app, q) : undefined;
  const memo = new Map<string, Fields>();
  const isCode = q.length === 2 && stateName(q) !== undefined;
  const isElsewhere = (row: Row): boolean => firstText(row, stateName(q) ? 'personState' : 'personCity') !== '';
  return (row) =>
    (!isCode && holds(row, told, wanted)) ||
    isAt(row, [...companyPlace, ...ownPlace, 'city', 'state', 'country'], q) ||
    people?.has(firstText(row, 'contactId')) === true ||
    (accounts?.has(firstText(row, 'companyId')) === true && !isElsewhere(row)) ||
    // A file bears the name of what it is filed on nowhere.
    (type === 'document' && holds({ id: '', about: actWho(app.store, row, memo) }, ['about'], wanted));
}

function rowOf(type: Table, row: Row, stated: string, amount: number | undefined): NamedRecord {
  const { id, name, sub } = _recLite(row as AnyRecord, type);
  return {
    type,
    id,
    name: name === id ? firstText(row, 'filename') || 'No name' : name,
    sub: sub === name ? '' : sub,
    tag: stated === sub ? '' : stated,
    ...(amount !== undefined && { figure: shortMoney(amount) }),
  };
}

async function listOf(app: App, type: Table, filter: ListFilter): Promise<RecordList> {
  const { q = '', state, min, max, buyers, sellers } = filter;
  const { told, state: stateField, worth } = columnsOf(app, type);
  const isAsked = await searchFor(app, type, q, told);
  const more = [
    state === 'hot' && 'hot',
    ...(type === 'lead' ? ['converted'] : []),
    ...(type === 'document' ? ['entityType', 'entityId'] : []),
    ...(type === 'partner' ? companyPlace : []),
    ...(atAccounts.includes(type) ? ['contactId', 'companyId'] : []),
  ];
  const fields = [...new Set([...told, stateField, worth, 'updatedAt', '_pendingConfirm', ...more])].filter(
    (one) => typeof one === 'string',
  );
  const role = buyers ? 'buyer' : sellers && 'seller';
  const people = role && (await app.use(homesForSale).people(role));
  const there = role && q ? await app.use(homesForSale).peopleAt(role, q) : undefined;
  const found: { row: Row; amount: number | undefined }[] = [];
  const stateOf = (row: Row): string => (stateField ? firstText(row, stateField) : '');
  let sum = 0;
  // The shops and clinics of the user's own life are no accounts, and their people no contacts.
  await eachInSteps(await app.use(wall).ofWork(type, await app.store.findLiteSoon(type, fields)), (row) => {
    if (row['_pendingConfirm'] || (people && !people.has(row.id)) || (state && !isIn(row, type, stateOf(row), state))) return;
    const amount = worth ? readAmount(row[worth]) : undefined;
    if (min !== undefined && !(amount !== undefined && amount >= min)) return;
    if (max !== undefined && !(amount !== undefined && amount <= max)) return;
    if (!isAsked(row) && !there?.has(row.id)) return;
    sum += amount ?? 0;
    found.push({ row, amount });
  });
  const changed = ({ row }: (typeof found)[number]): string => firstText(row, 'updatedAt');
  const sorted = await sortInSteps(found, (a, b) => (sum ? (b.amount ?? 0) - (a.amount ?? 0) : changed(a) < changed(b) ? 1 : -1));
  const money = rangeWords(filter);
  return {
    type,
    plural: role ? `${capital(role)}s` : pluralLabel(type, app.use(customTypes).all().get(type)),
    rows: sorted.slice(0, mostRows).map(({ row, amount }) => rowOf(type, row, stateOf(row), amount)),
    total: found.length,
    chips: [state && capital(state), money, q && `“${q}”`].filter((chip) => typeof chip === 'string' && chip !== '') as string[],
    // A price list comes to nothing in all.
    ...(sum && type !== 'product' && { sum }),
  };
}

const optional = z.union([z.literal('').transform(() => undefined), z.coerce.number()]).optional();

export const answerList: Answered = answer(
  startList,
  {
    type: recordType,
    q: z.string().optional(),
    state: z.string().optional(),
    min: optional,
    max: optional,
    buyers: z.literal('1').optional(),
    sellers: z.literal('1').optional(),
  },
  async ({ type, q, state, min, max, buyers, sellers }, app) => ({
    ok: true,
    ...(await listOf(app, type as Table, {
      ...(q && { q }),
      ...(state && { state }),
      ...(typeof min === 'number' && { min }),
      ...(typeof max === 'number' && { max }),
      ...(buyers && { buyers: true }),
      ...(sellers && { sellers: true }),
    })),
  }),
);
