/** A list of the people or accounts that a filter matches. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { newId } from '#core/shared/records.ts';
import { changeMembers } from '#book/lists/shared/member-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { wall } from '#mail/filing/server/door.ts';
import { anyTok, has, inState } from '../shared/accounts.ts';
import { type ListFilter, type ListKind, makeList, type Matched, previewList } from '../shared/make-list.ts';
import { accounts } from './accounts.ts';
import { enrolMany, offeredSequences } from './offered-sequences.ts';

const sampleSize = 12;
const perCall = 1000;
const personFields = [
  'firstName',
  'lastName',
  'name',
  'email',
  'jobTitle',
  'title',
  'company',
  'companyId',
  'personState',
  'state',
  'hot',
  '_pendingConfirm',
] as const;
const joined = (...texts: string[]): string => texts.filter(Boolean).join(' · ');

async function matchedAccounts(app: App, { industry, state, name, hot, deals }: ListFilter): Promise<Matched[]> {
  const found: Matched[] = [];
  await eachInSteps((await app.use(accounts)()).all, (one) => {
    if (!anyTok(one.industry, industry) || !inState(one.state, state) || !has(one.name, name)) return;
    if ((hot && !one.hotPeople) || (deals && !one.openDeals)) return;
    found.push({ id: one.id, label: one.name, sub: joined(one.industry, one.state) });
  });
  return found;
}

async function matchedPeople(app: App, { titles, company, state, hot, withEmail }: ListFilter): Promise<Matched[]> {
  const { byId } = await app.use(accounts)();
  const found: Matched[] = [];
  const people = await app.use(wall)._wallFilter('contact', await app.store.findLiteSoon('contact', personFields));
  await eachInSteps(people, (row) => {
    const label = displayName('contact', row);
    if (!label || isUnderReview(row) || (hot && !row.hot)) return;
    const email = firstText(row, 'email');
    if (withEmail && email.indexOf('@') < 1) return;
    const [title, own] = [firstText(row, 'jobTitle', 'title'), firstText(row, 'company')];
    const account = byId.get(String(row.companyId ?? ''));
    if (!anyTok(title, titles) || !has(own || (account?.name ?? ''), company)) return;
    if (!inState(firstText(row, 'personState', 'state'), state) && !inState(account?.state ?? '', state)) return;
    found.push({ id: row.id, label, sub: joined(title, own), email });
  });
  return found;
}

const matched = (app: App, kind: ListKind, filter: ListFilter): Promise<Matched[]> =>
  kind === 'company' ? matchedAccounts(app, filter) : matchedPeople(app, filter);
const canWriteTo = ({ email = '' }: Matched): boolean => email.indexOf('@') > 0;

/** Makes an empty list; gives its id, or why there is none. */
export async function newList(
  app: App,
  list: { name: string; description: string; source: string; listKind: ListKind },
): Promise<{ id: string } | { error: string }> {
  const saved = await app.api(saveRecord, { type: 'list', record: { id: newId('List-'), ...list } as object });
  if (!saved.ok) return { error: saved.error || 'no id came back' };
  const id = saved.record.id || saved.id;
  return id ? { id } : { error: 'no id came back' };
}

/** Puts people on a list; gives how many, and why not the others. */
export async function putOn(app: App, recordId: string, ids: readonly string[]): Promise<{ done: number; error?: string }> {
  for (let from = 0; from < ids.length; from += perCall) {
    const answered = await app.api(changeMembers, { recordId, add: ids.slice(from, from + perCall) });
    if (!answered.ok) return { done: from, error: answered.error };
  }
  return { done: ids.length };
}

/** Accounts are on a list by their links to it; gives how many came on. */
export async function linkTo({ store }: App, listId: string, ids: readonly string[]): Promise<number> {
  let done = 0;
  const links: Promise<void>[] = [];
  await eachInSteps(ids, (id) => {
    links.push(
      store.link(listId, id).then(
        () => void (done += 1),
        () => undefined,
      ),
    );
  });
  await Promise.all(links);
  return done;
}

async function enrolPart(app: App, people: readonly Matched[], sequenceId: string): Promise<Part> {
  const reachable = people.filter(canWriteTo).map(({ id }) => id);
  if (!reachable.length) return { ok: false, text: 'Nobody was enrolled: nobody has an email' };
  const { enrolled, held, error } = await enrolMany(app, reachable, sequenceId);
  if (error) return { ok: false, text: `Nobody was enrolled: ${error}` };
  return { ok: enrolled > 0, text: `${enrolled} enrolled in the sequence.${phrase(' ', held, '.')}` };
}

interface Order {
  name: string;
  kind: ListKind;
  f: ListFilter;
  sequenceId: string;
}
async function make(
  app: App,
  { name, kind, f, sequenceId }: Order,
): Promise<Reply | { ok: true; parts: Part[]; listId: string; count: number }> {
  if (!name.trim()) return refuse(400, 'Give the list a name.');
  const found = await matched(app, kind, f);
  if (!found.length) return refuse(400, 'Nothing matches — widen the filter.');
  const list = await newList(app, {
    name: name.trim(),
    description: 'Built by the Create a list wizard',
    source: 'make-list',
    listKind: kind,
  });
  if ('error' in list) return refuse(400, `The list was not made: ${list.error}`);
  const parts: Part[] = [{ ok: true, text: `List "${name.trim()}" made.` }];
  const ids = found.map(({ id }) => id);
  if (kind === 'company') {
    const linked = await linkTo(app, list.id, ids);
    parts.push({ ok: linked > 0, text: `${counted(linked, 'account')} on it.` });
  } else {
    const { done, error } = await putOn(app, list.id, ids);
    if (error) parts.push({ ok: false, text: `${done ? 'Not all of the people joined' : 'The people did not join'} the list: ${error}` });
    else parts.push({ ok: true, text: `${counted(done, 'person', 'people')} on it.` });
    if (sequenceId) parts.push(await enrolPart(app, found, sequenceId));
  }
  return { ok: true, parts, listId: list.id, count: found.length };
}

const text = z.string().optional();
const flag = z.boolean().optional();
const wanted = {
  kind: z.enum(['contact', 'company']).catch('contact'),
  f: z
    .object({ titles: text, company: text, withEmail: flag, industry: text, name: text, deals: flag, state: text, hot: flag })
    .default({}) as unknown as z.ZodType<ListFilter>,
};

export const makeListRoutes: Answered[] = [
  answer(previewList, wanted, async ({ kind, f }, app) => {
    const found = await matched(app, kind, f);
    return {
      ok: true,
      kind,
      count: found.length,
      withEmail: found.filter(canWriteTo).length,
      sample: found.slice(0, sampleSize),
      seqs: kind === 'contact' ? offeredSequences(app).map(({ id, name }) => ({ id, name })) : [],
    };
  }),
  answer(makeList, { ...wanted, name: z.string().default(''), sequenceId: z.string().default('') }, (sent, app) =>
    make(app, { ...sent, sequenceId: sent.sequenceId ?? '' }),
  ),
];
