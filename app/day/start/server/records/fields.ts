/** The fields of a record that can be updated by typing, and what an update would do. */
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { refuse } from '#core/server/reply.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { contactStatuses } from '#book/contacts/shared/contact-status.ts';
import { _oppStageOf, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { extractDate, isSpan } from '#book/notes/shared/parse/day.ts';
import { customTypes, fieldFormats } from '#book/records/server/door.ts';
import { _cfDayOf, localDay, shownForm } from '#book/records/shared/calendar-day.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { COUNTED, labelOf, STAMPS } from '#book/records/shared/columns.ts';
import { readAmount, typedSum } from '#book/records/shared/field-format.ts';
import { type Fields, firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { typedLike } from '#book/records/shared/typed-like.ts';
import { findDay, hm, type NamedDay } from '../ask/dates.ts';
import { homesForSale } from '../door.ts';
import { type FieldRow, type PlannedChange, planUpdate, type RecordFields, startFields, type UpdatePlan } from '../../shared/records.ts';
import { listingOf } from './listings.ts';

/** A field without a kind holds text. */
const builtIn: { readonly [type: string]: { readonly [field: string]: string } } = {
  company: {
    companyName: '',
    companyPhone: 'phone',
    companyUrl: 'url',
    companyIndustry: '',
    companyAddress: '',
    companyCity: '',
    companyState: '',
    companyZip: '',
    companyRevenue: 'currency',
    companyEmployees: 'number',
    accountOwner: '',
    companyDescription: '',
  },
  contact: {
    firstName: '',
    lastName: '',
    email: 'email',
    phone: 'phone',
    mobile: 'phone',
    jobTitle: '',
    status: 'pill',
    linkedIn: 'url',
    personCity: '',
    personState: '',
  },
  opportunity: {
    name: '',
    stage: 'pill',
    amount: 'currency',
    closeDate: 'date',
    nextStep: '',
    nextStepDate: 'date',
    owner: '',
    product: '',
    competitor: '',
    notes: '',
  },
  lead: { name: '', email: 'email', phone: 'phone', company: '', jobTitle: '', status: 'pill', source: '', notes: '' },
  product: { name: '', sku: '', price: 'currency', category: 'pill', description: '' },
  document: { name: '', summary: '' },
};
const offered: { readonly [field: string]: readonly string[] } = {
  'opportunity.stage': OPP_STAGES,
  'contact.status': contactStatuses.filter(Boolean),
  'lead.status': ['New', 'Working', 'Qualified', 'Unqualified'],
};
/** Kept by the app, or changed where more belongs to it. */
const never = new Set([
  ...STAMPS,
  'id',
  'links',
  'extra',
  'priceHistory',
  'originalPrice',
  'photo',
  'photos',
  'thumb',
  'hot',
  'hotAt',
  'hotReason',
  ...Object.values(COUNTED).flat(),
]);

/** What people call a field, and the fields that may be meant; the first that the record has is. */
const hintTable: { readonly [word: string]: readonly string[] } = {
  price: ['listPrice', 'price', 'amount', 'rent'],
  'list price': ['listPrice', 'price'],
  amount: ['amount', 'price', 'premium', 'value'],
  value: ['amount', 'value', 'price'],
  rent: ['rent', 'monthlyRent', 'price'],
  stage: ['stage', 'status'],
  status: ['status', 'stage'],
  phone: ['phone', 'companyPhone', 'mobile'],
  'phone number': ['phone', 'companyPhone', 'mobile'],
  number: ['phone', 'companyPhone', 'mobile'],
  mobile: ['mobile', 'phone'],
  cell: ['mobile', 'phone'],
  email: ['email'],
  'e-mail': ['email'],
  title: ['jobTitle', 'title'],
  'job title': ['jobTitle', 'title'],
  website: ['companyUrl', 'website', 'url'],
  address: ['companyAddress', 'address', 'street'],
  city: ['companyCity', 'personCity', 'city'],
  industry: ['companyIndustry', 'industry'],
  revenue: ['companyRevenue', 'revenue'],
  employees: ['companyEmployees', 'employees'],
  owner: ['owner', 'accountOwner'],
  'close date': ['closeDate', 'closingDate'],
  closing: ['closeDate', 'closingDate'],
  'next step': ['nextStep'],
  'due date': ['dueDate'],
  name: ['name', 'companyName'],
  notes: ['notes', 'description'],
};

type Defined = Pick<FieldRow, 'key' | 'label' | 'kind'>;

function kindOf(key: string): string {
  if (/date$/i.test(key)) return 'date';
  return /price|amount|cost|spend/i.test(key) ? 'currency' : 'text';
}

function definedFields({ use }: App, type: string): Defined[] {
  const own = builtIn[type];
  if (own) return Object.entries(own).map(([key, kind]) => ({ key, label: labelOf(key), kind: kind || 'text' }));
  const { fields = [], fieldTypes = {}, fieldLabels = {} } = use(customTypes).all().get(type) ?? {};
  return fields
    .filter((key) => typeof key === 'string' && !never.has(key) && !fieldTypes[key]?.startsWith('ref'))
    .map((key) => ({ key, label: fieldLabels[key] || labelOf(key), kind: fieldTypes[key] || kindOf(key) }));
}

/** The words by which a typed update names a field of any type. */
export function fieldWords(app: App): Set<string> {
  const all = [...Object.keys(builtIn), ...app.use(customTypes).all().keys()].flatMap((type) => definedFields(app, type));
  return new Set([...Object.keys(hintTable), ...all.map(({ label }) => label.toLowerCase())]);
}

export function displayOf(kind: string, value: unknown): string {
  const shown = text(value);
  if (kind === 'currency') {
    const amount = readAmount(value);
    return amount === undefined ? shown : fullMoney(amount);
  }
  const day = kind === 'date' && _cfDayOf(shown);
  return day ? shownForm(day) : shown;
}

const mostOptions = 14;

/** The usual values of some fields, and those that records of the type have. */
async function optionsOf({ store }: App, type: Table, keys: readonly string[]): Promise<Map<string, string[]>> {
  const options = new Map(keys.map((key) => [key, new Set(offered[`${type}.${key}`])]));
  const open = keys.filter((key) => options.get(key)!.size < mostOptions);
  if (open.length)
    await eachInSteps(await store.findLiteSoon(type, open), (row) => {
      let isFull = true;
      for (const key of open) {
        const known = options.get(key)!;
        const value = text(row[key]);
        if (value && known.size < mostOptions) known.add(value);
        isFull &&= known.size >= mostOptions;
      }
      return !isFull;
    });
  return new Map([...options].map(([key, values]) => [key, [...values]]));
}

function nameOf(app: App, type: Table, record: AnyRecord): string {
  return listingOf(app, type, record)?.addr || displayName(type, record) || firstText(record, 'filename', 'email') || 'No name';
}

const gone = (): ReturnType<typeof refuse> => refuse(404, 'not found');

async function fieldsOf(app: App, type: Table, record: AnyRecord): Promise<RecordFields> {
  const defined = definedFields(app, type);
  const pills = defined.flatMap(({ key, kind }) => (kind === 'pill' ? key : []));
  const options = await optionsOf(app, type, pills);
  const fields = defined.map(({ key, label, kind }): FieldRow => {
    const [value, values] = [record[key], options.get(key)];
    return { key, label, kind, value: text(value), display: displayOf(kind, value), ...(values && { options: values }) };
  });
  const known = new Set(fields.map(({ key }) => key));
  const hints = Object.entries(hintTable).flatMap(([word, keys]) => {
    const key = keys.find((one) => known.has(one));
    return key ? [[word, key]] : [];
  });
  const label = singularLabel(type, app.use(customTypes).all().get(type));
  return { type, id: record.id, name: nameOf(app, type, record), label, fields, hints: Object.fromEntries(hints) };
}

/** What may stand beside a day without making it another. */
const besideDay = new RegExp(
  rawLines`
    \d{1,2}(?::\d\d)?(?: *[ap]\.?m\b)?|
    \b(?:on|by|at|around|the|this|morning|afternoon|evening|noon|(?:mon|tue|tues|wed|wednes|thu|thurs|fri|sat|satur|sun)(?:day)?)\b|
    [\s,.]
  `,
  'g',
);

/** Whether a day has the figures by which it was named: the reader of requests runs on from February 30 into March. */
function isReal({ day, words }: NamedDay): boolean {
  const figures = (words.match(/\d+/g) ?? []).slice(0, 2).map(Number);
  return figures.every((figure, at) => figure === Number(day.split('-').at(at - figures.length)));
}

/** A day in words, and the time after it: "friday", "tomorrow 3pm", "end of January". Empty where other words remain. */
function dayInWords(typed: string, now: number): string {
  const text = `on ${typed.toLowerCase()}`;
  const [named, said] = [findDay(text, localDay(new Date(now))), extractDate(text, new Date(now))];
  const readings = [
    ...(named && isReal(named) ? [named] : []),
    // "Next month" is no day.
    ...(said && !isSpan(said) ? [{ day: said.date, words: said.phrase }] : []),
  ];
  const meant = readings.find(({ words }) => !text.replace(words, ' ').replace(besideDay, ''));
  const minutes = meant && hm(text.replace(meant.words, ' '));
  if (minutes === undefined) return meant?.day ?? '';
  const clock = [Math.floor(minutes / 60), minutes % 60].map((part) => String(part).padStart(2, '0'));
  return `${meant?.day} ${clock.join(':')}`;
}

/** The value to store for what was typed, or the sentence that refuses it. */
function plannedValue(app: App, type: Table, record: AnyRecord, { key, label, kind }: Defined, said: string): { to: unknown } | string {
  const typed = kind === 'email' ? typedAddress(said) : said;
  if (kind === 'email' && !isFullAddress(typed)) return `${label}: “${said}” is no email address.`;
  const option = kind === 'pill' && offered[`${type}.${key}`]?.find((one) => one.toLowerCase() === typed.toLowerCase());
  if (option) return { to: option };
  // "Won" is what people say of the last stage but one.
  const stage = type === 'opportunity' && key === 'stage' && _oppStageOf(typed);
  if (stage) return { to: stage };
  if (stage === '') return `${label}: there is no stage “${typed}”. The stages are ${OPP_STAGES.join(', ')}.`;
  // A price is stored as a number, also where the type's definition doesn't say so.
  const amount = kind === 'currency' ? typedSum(key, typed) : undefined;
  if (kind === 'currency' && amount === undefined) return `${label}: “${typed}” is no amount. Write it like 1.04M or 875k.`;
  const date = kind === 'date' && !readDay(typed) && dayInWords(typed, app.now());
  const read = app.use(fieldFormats).readTyped(type, { [key]: amount ?? (date || typedLike(record[key], typed)) }, record);
  return typeof read === 'string' ? read : { to: read[key] };
}

/** The people of a home hear of a new price, state or day. */
async function noticeOf(app: App, type: Table, record: AnyRecord, changes: UpdatePlan['changes']): Promise<UpdatePlan['notify']> {
  const homes = app.use(homesForSale);
  if (!homes.types().some((one) => one.type === type)) return undefined;
  const kinds = new Map(definedFields(app, type).map(({ key, kind }) => [key, kind]));
  const told = Object.entries(changes).filter(([key]) => ['currency', 'date', 'pill'].includes(kinds.get(key) ?? ''));
  const me = (await homes.me())?.id;
  const people = Object.entries(record as Fields)
    .filter(([key, value]) => key.endsWith('Ref') && text(value).startsWith('contact:'))
    .map(([, value]) => text(value).slice('contact:'.length))
    .filter((id) => id !== me);
  const emails = new Set([...new Set(people)].map((id) => firstText(app.store.get('contact', id) ?? {}, 'email')).filter(Boolean));
  if (!told.length || !emails.size) return undefined;
  const name = nameOf(app, type, record);
  const lines = told.map(([key, { label, from, to }]) => {
    const [was, now] = [from, to].map((value) => displayOf(kinds.get(key) ?? '', value));
    return `${label}: ${now}${was ? ` (it was ${was})` : ''}`;
  });
  const [only] = told;
  const subject =
    told.length === 1 && only ? `${only[1].label} of ${name}: ${displayOf(kinds.get(only[0]) ?? '', only[1].to)}` : `News on ${name}`;
  return { emails: [...emails], subject, body: `Hello,\n\nThere is news on ${name}:\n\n${lines.join('\n')}\n` };
}

export const answerFields: Answered[] = [
  answer(startFields, { type: recordType, id: z.string(), field: z.string().optional() }, async ({ type, id, field = '' }, app) => {
    const record = app.store.get(type, id) as AnyRecord | null;
    if (!record) return gone();
    const own = await fieldsOf(app, type, record);
    // The price of a home is that of its listing, and so is whether it is pending.
    const word = field.toLowerCase();
    const isOther = word === 'status' || (word in hintTable && !own.hints[word]);
    const offered = isOther ? await app.use(homesForSale).offered(record, type) : undefined;
    return { ok: true, ...(offered ? await fieldsOf(app, offered.type, offered.record) : own) };
  }),
  answer(
    planUpdate,
    { type: recordType, id: z.string(), changes: z.record(z.string(), z.string()) },
    async ({ type, id, changes }, app) => {
      const record = app.store.get(type, id) as AnyRecord | null;
      if (!record) return gone();
      const known = new Map(definedFields(app, type).map((field) => [field.key, field]));
      const planned: { [field: string]: PlannedChange } = {};
      for (const [key, typed] of Object.entries(changes)) {
        const field = known.get(key);
        if (!field) return refuse(400, `${labelOf(key)} can’t be updated here.`);
        if (!typed.trim()) continue;
        const options = field.kind === 'pill' ? await optionsOf(app, type, [key]) : undefined;
        // "pending" is what others have as "Pending".
        const option = options?.get(key)?.find((one) => one.toLowerCase() === typed.trim().toLowerCase());
        const value = plannedValue(app, type, record, field, option ?? typed.trim());
        if (typeof value === 'string') return refuse(400, value);
        const from = record[key] ?? '';
        if (text(value.to) !== text(from)) planned[key] = { label: field.label, from, to: value.to };
      }
      const notify = await noticeOf(app, type, record, planned);
      const nothing = !Object.keys(planned).length;
      return { ok: true, type, id, changes: planned, ...(nothing && { nothing }), ...(notify && { notify }) };
    },
  ),
];
