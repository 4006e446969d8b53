/** The accounts that lack people, and the people who were found for them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { holds } from '#core/shared/searched.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { confirmRecord } from '#book/records/shared/review-routes.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { addPeople, type PersonToAdd, type ThinAccount, thinAccounts } from '../shared/find-execs.ts';
import { type AccountFacts, accounts } from './accounts.ts';

const mostListed = 80;

/** The first of many in an order, without putting the rest in order. */
export async function firstOf<Item>(items: Iterable<Item>, most: number, compare: (a: Item, b: Item) => number): Promise<Item[]> {
  const best: Item[] = [];
  await eachInSteps(items, (item) => {
    const last = best.at(-1);
    if (best.length === most && last !== undefined && compare(item, last) >= 0) return;
    const at = best.findLastIndex((one) => compare(one, item) <= 0) + 1;
    best.splice(at, 0, item);
    if (best.length > most) best.pop();
  });
  return best;
}

async function thinnest(app: App, ids: ReadonlySet<string>, q: string): Promise<ThinAccount[]> {
  const known = await app.use(accounts)();
  const all = q ? await filterInSteps(known.all, ({ name }) => holds(name, q)) : known.all;
  const names = new Intl.Collator();
  const first = await firstOf<AccountFacts>(
    all,
    mostListed,
    (a, b) =>
      Number(ids.has(b.id)) - Number(ids.has(a.id)) ||
      a.people - b.people ||
      b.openDeals - a.openDeals ||
      Number(b.hotPeople > 0) - Number(a.hotPeople > 0) ||
      names.compare(a.name, b.name),
  );
  return first.map(({ id, name, industry, people, hotPeople, openDeals }) => {
    const domain = ownDomain(firstText(app.store.get('company', id) ?? {}, 'companyUrl', 'url'));
    return { id, name, domain, industry, contacts: people, hot: hotPeople > 0, deals: openDeals };
  });
}

async function add(app: App, people: readonly PersonToAdd[]): Promise<{ parts: Part[]; added: number; failed: number }> {
  let [added, known, failed] = [0, 0, 0];
  for (const { entityId, record, edits = {} } of people) {
    if (!entityId) continue;
    const stored = app.store.get('contact', entityId);
    if (stored && !isUnderReview(stored)) {
      known += 1;
      continue;
    }
    const answered = await app.api(confirmRecord, { entityType: 'contact', entityId, record, edits });
    if (answered.ok) added += 1;
    else failed += 1;
  }
  const parts: (Part | false)[] = [
    added > 0 && { ok: true, text: `${counted(added, 'new contact')} added, each on its account.` },
    // The user may have taken them in on the account's own page meanwhile.
    known > 0 && { ok: null, text: `${counted(known, 'person', 'people')} on file already.` },
    failed > 0 && { ok: false, text: `${failed} could not be added.` },
  ];
  const said = parts.filter((part) => part !== false);
  return { parts: said.length ? said : [{ ok: null, text: 'Nobody was ticked.' }], added, failed };
}

const person = z.object({
  entityId: z.string().default(''),
  record: z.record(z.string(), z.unknown()),
  edits: z.record(z.string(), z.string()).optional(),
});

export const findExecsRoutes: Answered[] = [
  answer(thinAccounts, { ids: z.string().optional(), q: z.string().optional() }, async ({ ids = '', q = '' }, app) => {
    const companies = await thinnest(app, new Set(ids.split(',').filter(Boolean)), q.trim());
    return { ok: true, companies, empty: companies.filter(({ contacts }) => contacts === 0).length };
  }),
  answer(addPeople, { people: z.array(person as unknown as z.ZodType<PersonToAdd>) }, async ({ people }, app) => ({
    ok: true,
    ...(await add(app, people)),
  })),
];
