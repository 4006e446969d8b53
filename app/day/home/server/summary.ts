import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { listOf, listReply } from '#core/server/list-reply.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { bookSummary, type BookSummary, type PendingContact, type SequenceSummary, type ThinCompany } from '../shared/summary.ts';

const fewContacts = 5;
const mostPending = 200;

const text = (cell: unknown): string => String(cell ?? '');
interface Counts<Key> {
  get(key: Key): number | undefined;
  set(key: Key, count: number): unknown;
}
const raise = <Key>(counts: Counts<Key>, key: Key): unknown => counts.set(key, (counts.get(key) ?? 0) + 1);

async function peopleSummary({ store, use }: App): Promise<Pick<BookSummary, 'total' | 'byNam' | 'companies'>> {
  const [byManager, byCompany, owners] = [new Map<string, number>(), new LargeMap<number>(), new LargeMap<string>()];
  let total = 0;
  const companies = await store.findLiteSoon('company', ['companyName', 'companyUrl', 'accountOwner', '_pendingConfirm']);
  await eachInSteps(companies, ({ id, accountOwner }) => void (accountOwner && owners.set(id, text(accountOwner))));
  const contacts = await store.findLiteSoon('contact', ['companyId', 'nam', '_pendingConfirm']);
  await eachInSteps(await use(wall)._wallFilter('contact', contacts), (contact) => {
    // What an AI proposed is no record until the user says so.
    if (isUnderReview(contact)) return;
    total += 1;
    const { companyId, nam } = contact;
    // Few people name a manager of their own: theirs is their account's.
    raise(byManager, text(nam) || owners.get(text(companyId)) || 'Unassigned');
    raise(byCompany, text(companyId));
  });
  // By their number of contacts, so that the emptiest come first without a sort.
  const thin = Array.from({ length: fewContacts }, (): ThinCompany[] => []);
  await eachInSteps(await use(wall)._wallFilter('company', companies), (company) => {
    if (isUnderReview(company)) return;
    const { id, companyName, companyUrl } = company;
    const count = byCompany.get(id) ?? 0;
    thin[count]?.push({ id, name: text(companyName), url: text(companyUrl), count });
  });
  return { total, byNam: Object.fromEntries(byManager), companies: thin.flat() };
}

async function queueSummary({ store, now }: App): Promise<Pick<BookSummary, 'pendingToday' | 'sequences'>> {
  const today = localDay(new Date(now()));
  const nextSteps = new Map<string, Map<string, number>>();
  const due = new Map<string, string>();
  const queue = await store.findLiteSoon('scheduled_email', ['status', 'contactId', 'sequenceName', 'stepNum', 'dueAt', 'followupName']);
  await eachInSteps(queue, ({ status, contactId, sequenceName, stepNum, dueAt, followupName }) => {
    if (status !== 'pending' || !contactId) return;
    const [person, name, step] = [text(contactId), text(sequenceName), Number(stepNum) || 1];
    if (dueAt && due.size < mostPending && _cfDayOf(text(dueAt)) <= today) due.set(person, text(followupName));
    if (!name) return;
    const people = nextSteps.get(name) ?? new Map<string, number>();
    nextSteps.set(name, people.set(person, Math.min(step, people.get(person) ?? step)));
  });
  const pendingToday = store
    .findLeanIds('contact', [...due.keys()])
    .flatMap(({ id, email, name = '', firstName = '', lastName = '', company = '', companyId = '', nam }): PendingContact | [] => {
      const manager = nam || store.get('company', companyId)?.accountOwner || '';
      return email ? { email, name, firstName, lastName, company, nam: manager, emlType: due.get(id) ?? '' } : [];
    });
  return { pendingToday, sequences: [...nextSteps].map(([name, people]) => sequenceOf(name, people)) };
}

function sequenceOf(name: string, nextSteps: ReadonlyMap<string, number>): SequenceSummary {
  const counts = new Map<number, number>();
  for (const step of nextSteps.values()) raise(counts, step);
  const stages = [...counts]
    .toSorted(([a], [b]) => a - b)
    .map(([step, count]) => ({ step: step > 1 ? `followup${step - 1}` : 'initial', count }));
  return { name, total: nextSteps.size, stages };
}

function versionOf({ store, now, use }: App): string {
  return [
    use(wall).version(),
    ...(['contact', 'company', 'scheduled_email'] as const).map((table) => store.tableVersion(table)),
    localDay(new Date(now())),
  ].join('.');
}

export const summary: Service<() => Promise<BookSummary>> = service('the summary of the book');

export function makeSummary(app: App): () => Promise<BookSummary> {
  const make = async (): Promise<BookSummary> => ({ ok: true, ...(await peopleSummary(app)), ...(await queueSummary(app)) });
  return keptBy(app, 'home summary', () => versionOf(app), make);
}

export const answerSummary: Answered = answer(bookSummary, {}, async (_, app, asked) => {
  const version = versionOf(app);
  const { companies, ...rest } = await app.use(summary)();
  return listReply(asked, 'companies', version, () => listOf(companies), rest);
});
