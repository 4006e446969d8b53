/** The records of one type that a typed request asked for. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite } from '#core/server/store.ts';
import { capital } from '#core/shared/capital.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { isLost, isOpen, isWon } from '#book/deals/shared/stages.ts';
import { _recLite } from '#book/lists/shared/list-rules.ts';
import { customTypes } from '#book/records/server/door.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import type { ListFilter } from '../../shared/ask.ts';
import { type NamedRecord, type RecordList, startList } from '../../shared/records.ts';

const mostRows = 500;
const names = ['name', 'companyName', 'firstName', 'lastName', 'title', 'label', 'filename'];
const others = ['company', 'companyIndustry', 'industry', 'email', 'companyUrl', 'url', 'stage', 'status', 'hot', 'updatedAt'];
const places = ['city', 'companyCity', 'personCity', 'state', 'companyState', 'address', 'town'];

type Row = Readonly<Lite>;

/** What a custom type's records are worth, by the first of their fields that holds money. */
function amountField({ use }: App, type: Table): string | undefined {
  if (type === 'opportunity') return 'amount';
  if (type === 'product') return 'price';
  const { fields = [], fieldTypes = {} } = use(customTypes).all().get(type) ?? {};
  return fields.find((field) => fieldTypes[field] === 'currency') ?? fields.find((field) => /price|amount|value/i.test(field));
}

const over = /closed|done|complete|cancel|won|lost|settled|paid|resolved|declined|rejected|expired|archived|funded/i;

function isIn(row: Row, type: Table, state: string): boolean {
  const words = firstText(row, 'stage', 'status');
  if (state === 'hot') return row['hot'] === 1 || row['hot'] === 'true' || /\bhot\b/i.test(words);
  if (type === 'opportunity') {
    const deal = { stage: words };
    if (state === 'open' || state === 'active') return isOpen(deal);
    if (state === 'won') return isWon(deal);
    if (state === 'lost') return isLost(deal);
    if (state === 'closed') return !isOpen(deal);
  }
  if (state === 'open') return !over.test(words);
  return words
    .toLowerCase()
    .split(/[^\p{L}]+/u)
    .includes(state);
}

function chipsOf({ q, state, min, max }: ListFilter): string[] {
  const money =
    min !== undefined && max !== undefined
      ? `${shortMoney(min)}–${shortMoney(max)}`
      : max !== undefined
        ? `Under ${shortMoney(max)}`
        : min !== undefined && `Over ${shortMoney(min)}`;
  return [state && capital(state), money, q && `“${q}”`].filter((chip) => typeof chip === 'string' && chip !== '') as string[];
}

async function listOf(app: App, type: Table, filter: ListFilter): Promise<RecordList> {
  const { q = '', state, min, max, buyers } = filter;
  const worth = amountField(app, type);
  const fields = [...new Set([...names, ...others, ...places, ...(worth ? [worth] : [])])];
  const words = q.toLowerCase().split(/\s+/).filter(Boolean);
  const found: { row: Row; amount: number | undefined }[] = [];
  let sum = 0;
  const searching = buyers ? await buyersOf(app) : undefined;
  await eachInSteps(await app.store.findLiteSoon(type, fields), (row) => {
    if (searching && !searching.has(row.id)) return;
    if (state && !isIn(row, type, state)) return;
    const amount = worth ? readAmount(row[worth]) : undefined;
    if (min !== undefined && !(amount !== undefined && amount >= min)) return;
    if (max !== undefined && !(amount !== undefined && amount <= max)) return;
    if (words.length) {
      const held = fields
        .map((field) => row[field] ?? '')
        .join(' ')
        .toLowerCase();
      if (!words.every((word) => held.includes(word))) return;
    }
    sum += amount ?? 0;
    found.push({ row, amount });
  });
  const byWorth = worth !== undefined && found.some(({ amount }) => amount);
  const sorted = await sortInSteps(found, (a, b) =>
    byWorth ? (b.amount ?? 0) - (a.amount ?? 0) : firstText(b.row, 'updatedAt').localeCompare(firstText(a.row, 'updatedAt')),
  );
  const rows = sorted.slice(0, mostRows).map(({ row, amount }): NamedRecord => {
    const { id, name, sub } = _recLite(row as AnyRecord, type);
    const state_ = firstText(row, 'stage', 'status');
    return {
      type,
      id,
      name: name === id ? firstText(row, 'filename') || 'No name' : name,
      sub: sub === name ? '' : sub,
      tag: [state_ === sub ? '' : state_, amount !== undefined && shortMoney(amount)].filter(Boolean).join(' · '),
    };
  });
  const plural = pluralLabel(type, app.use(customTypes).all().get(type));
  return { type, plural: buyers ? 'Buyers' : plural, rows, total: found.length, chips: chipsOf(filter), ...(byWorth && { sum }) };
}

/** The people who look for a home: those with a search of their own. */
async function buyersOf({ store }: App): Promise<Set<string>> {
  const ids = new Set<string>();
  for (const type of ['buyer_need', 'buyer_zone'])
    await eachInSteps(await store.findLiteSoon(type as Table, ['contactId', 'contactIds', 'buyerRef', 'contactRef']), (row) => {
      const held = Object.values(row).join(' ');
      for (const [id] of held.matchAll(/[\w-]+/g)) ids.add(id);
    });
  return ids;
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
  },
  async ({ type, q, state, min, max, buyers }, app) => ({
    ok: true,
    ...(await listOf(app, type as Table, {
      ...(q && { q }),
      ...(state && { state }),
      ...(typeof min === 'number' && { min }),
      ...(typeof max === 'number' && { max }),
      ...(buyers && { buyers: true }),
    })),
  }),
);
