/** Scores every account that has a deal, one after another, and ranks the open ones. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { behindTheScenes, eachInSteps, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { dealProducts, deals } from '#book/deals/server/door.ts';
import { businessTypeOf } from '#book/deals/shared/business-type.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { _closedDayOf, isClosed, isWon } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { compareOf, forPage, readOf, type Comparison } from '../shared/account-engagement.ts';
import {
  accountReturns,
  allAccounts,
  isScored,
  readBaselines,
  saveBaselines,
  trackAccount,
  type Accounts,
  type NamedReading,
  type ReturnRow,
  type Tracking,
} from '../shared/account-routes.ts';
import { baselineFor, cleanBaselines, PRESETS, type Baselines, type DealKind } from '../shared/baseline.ts';
import { DAY } from '../shared/cycles.ts';
import { fromOk, isDay, returnOf, showing, today } from '../shared/engagement-return.ts';
import { eventsFor } from './account-events.ts';
import { _acctEng, type AccountEngagement } from './door.ts';

export const REUSE_MS: number = 10 * 60_000;

const timeOn = (day: string, clock: string): number => Date.parse(`${day.slice(0, 10)}T${clock}`);

const nameOf = (company: Company): string => firstText(company, 'companyName', 'name').slice(0, 120);

/** A closed deal that names no day closed when it was last written. */
function closeDayOf(deal: Opportunity): string {
  return [_closedDayOf(deal), deal.closeDate].find(isDay)?.slice(0, 10) ?? today(Date.parse(deal.updatedAt ?? ''));
}

/** The deal that sets the baseline: the newest open one, else the newest. What an AI proposed is none until the user says so. */
async function dealOf(app: App, company: Company): Promise<{ deal: Opportunity; kind: DealKind; open: boolean } | null> {
  const all = (await app.store.find('opportunity', { companyId: company.id })).filter((deal) => !isUnderReview(deal));
  const newestFirst = all.toSorted((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
  const deal = newestFirst.find((one) => !isClosed(one)) ?? newestFirst[0];
  if (!deal) return null;
  const began = Date.parse(deal.createdAt ?? '') || app.now();
  const hasBought =
    /^(yes|true|1|on)$/i.test(firstText(company, 'customerBefore')) ||
    timeOn(firstText(company, 'customerSince'), '12:00') < began ||
    all.some((other) => other !== deal && isWon(other) && timeOn(closeDayOf(other), '00:00') < began) ||
    ['renewal', 'addon'].includes(businessTypeOf(deal) ?? '');
  return { deal, kind: hasBought ? 'existing' : 'new', open: !isClosed(deal) };
}

async function one(app: App, id: string, baselines: Baselines | undefined): Promise<NamedReading | null> {
  const company = app.store.get('company', id);
  const found = company && (await dealOf(app, company));
  if (!found) return null;
  const { deal, kind, open } = found;
  const ofDeal = await eventsFor(app, id, deal);
  const productIds = baselines?.products
    ? app
        .use(dealProducts)
        ._oppProducts(deal)
        .map((product) => product.id)
    : [];
  const [nowMs, prev] = [app.now(), app.store.get('account_engagement', id)];
  const given = { ...ofDeal, baseline: baselineFor(baselines, productIds, kind), nowMs, prev, kind };
  const account = { id, name: nameOf(company), hasOpenDeal: open };
  if (open) return { ...readOf(given), ...account };

  const closedDeal = { id: deal.id, name: firstText(deal, 'name', 'title'), won: isWon(deal), day: closeDayOf(deal) };
  // What comes after the deal is no part of it: anybody at the account may be back.
  const later = ofDeal.isDealsOwn ? await eventsFor(app, id) : ofDeal;
  const from = company.engagementTrackFrom;
  // A deal that closed since then stops the scoring again.
  if (from && from >= closedDeal.day) {
    const events = later.events.filter(({ at }) => Date.parse(at) >= timeOn(from, '00:00'));
    return { ...readOf({ ...given, ...later, events }), ...account, closedDeal, tracking: { from } };
  }
  const endOf = (day: string): number => timeOn(day, '23:59:59.999');
  const stop = endOf(closedDeal.day);
  // An overdue deal closed on its forecast day, and whoever closed it since knows what came in until then.
  const back = returnOf(later.events, Math.max(stop, endOf(deal.closedDay ?? '') || 0), { won: closedDeal.won, nowMs });
  const reading = readOf({ ...given, events: ofDeal.events.filter(({ at }) => Date.parse(at) <= stop), nowMs: Math.min(nowMs, stop) });
  return { ...reading, ...account, status: 'closed', closedDeal, back: showing(back, company.engagementBackDismissed) ? back : null };
}

/** The accounts that the user has a deal with. What a colleague's customers answer lies in the colleague's mailbox. */
async function ownAccounts(app: App): Promise<Set<string>> {
  const ids = new Set<string>();
  const [isOwn, isMadeHere] = [await app.use(deals).ownDeals(), ownOnes(app)];
  const all = await app
    .use(wall)
    .ofWork('opportunity', await app.store.findLiteSoon('opportunity', ['companyId', 'owner', 'syncedFromInstall']));
  await eachInSteps(all, (deal) => void ((isOwn(deal) || isMadeHere(deal)) && ids.add(String(deal.companyId ?? ''))));
  return ids;
}

/** An account that is scored no more, as its deals were deleted, leaves the list that the next start shows first. */
async function retire({ store }: App, readings: readonly NamedReading[]): Promise<void> {
  const [scored, left] = [new Set(readings.map(({ id }) => id)), [] as string[]];
  await store.eachLite('account_engagement', ['hasOpenDeal', 'tracking'], ({ id, hasOpenDeal, tracking }) => {
    if ((hasOpenDeal || tracking) && !scored.has(id)) left.push(id);
  });
  for (const id of left) await store.patch('account_engagement', id, { hasOpenDeal: false, tracking: undefined }, { actor: 'system' });
}

async function scoreAll(app: App): Promise<NamedReading[]> {
  const { engagementBaselines } = app.loadConfig();
  const passOver = (id: string) => (failure: unknown) => app.log(`[engagement] ${id} was passed over: ${reasonOf(failure)}`);
  const readings: NamedReading[] = [];
  for (const id of await ownAccounts(app)) {
    await pause();
    const reading = await one(app, id, engagementBaselines).catch(passOver(id));
    if (reading) readings.push(reading);
  }

  const openScores = readings.flatMap(({ hasOpenDeal, score }) => (hasOpenDeal && score) || []);
  // There are ten scores, however many accounts.
  const places = new Map<number, Comparison>();
  for (const reading of readings) {
    const { name: _, ...stored } = reading;
    const { id, score, hasOpenDeal } = stored;
    if (!score) continue;
    await pause();
    if (!places.has(score)) places.set(score, compareOf(score, openScores));
    const compare = (hasOpenDeal && places.get(score)) || { of: openScores.length, text: '' };
    reading.compare = compare;
    await app.store.put('account_engagement', { ...stored, compare }, { actor: 'system', onlyChanges: true }).catch(passOver(id));
  }
  await retire(app, readings);
  return readings;
}

/** The scores that the last run left on file. */
async function onFile({ store, use }: App, top: number): Promise<Accounts> {
  const scores: { id: string; score: number }[] = [];
  const own = new Set((await use(wall).offWork()).life);
  await store.eachLite('account_engagement', ['score', 'hasOpenDeal', 'tracking'], ({ id, score, hasOpenDeal, tracking }) => {
    if ((hasOpenDeal || tracking) && !own.has(id)) scores.push({ id, score: Number(score) });
  });
  const ids = scores
    .toSorted((a, b) => b.score - a.score)
    .slice(0, top)
    .map(({ id }) => id);
  const found = new Map(store.findLeanIds('account_engagement', ids).map((reading) => [reading.id, reading]));
  const accounts = ids.flatMap((id) => {
    const [reading, company] = [found.get(id), store.get('company', id)];
    return reading && company ? { ...reading, name: nameOf(company) } : [];
  });
  return { ok: true, accounts, scored: scores.length, back: null };
}

/** The fields that a use of the switch writes, or the sentence that refuses it. */
async function trackingFields(app: App, company: Company, { from, off, dismiss }: Tracking): Promise<Partial<Company> | string> {
  const now = today(app.now());
  if (off) return { engagementTrackFrom: undefined };
  if (dismiss) return { engagementBackDismissed: now };
  const found = await dealOf(app, company);
  if (!found) return 'This account has no deal on file.';
  if (found.open) return 'This account has an open deal, so it is being scored already.';
  const [closed, start] = [closeDayOf(found.deal), from?.slice(0, 10) || now];
  return fromOk(start, closed, now) ? { engagementTrackFrom: start } : `Pick a day from ${closed} (when the deal closed) to today.`;
}

export function makeAccountEngagement(app: App): AccountEngagement {
  let last: { at: number; readings: Promise<NamedReading[]>; isDone?: boolean; gone: Set<string> } | undefined;
  const afresh = (id: string): Promise<NamedReading | null> => one(app, id, app.loadConfig().engagementBaselines);

  function all({ force = false } = {}): Promise<NamedReading[]> {
    if (last && !force && Math.abs(app.now() - last.at) < REUSE_MS) return withoutGone(last);
    // It takes minutes on a large book, and whoever opens a page meanwhile comes first.
    const run: typeof last = { at: app.now(), readings: behindTheScenes(() => scoreAll(app)), gone: new Set() };
    run.readings.then(
      () => (run.isDone = true),
      () => last === run && (last = undefined),
    );
    return (last = run).readings;
  }

  /** Thousands may be deleted at once: they are taken out in one look through the list, when somebody next reads it. */
  function withoutGone(run: NonNullable<typeof last>): Promise<NamedReading[]> {
    const { gone } = run;
    if (!gone.size) return run.readings;
    run.gone = new Set();
    run.readings = run.readings.then((all) => all.filter(({ id }) => !gone.has(id)));
    run.readings.catch(() => {});
    return run.readings;
  }
  function change(turn: (all: NamedReading[]) => NamedReading[]): void {
    if (!last) return;
    last.readings = withoutGone(last).then(turn);
    last.readings.catch(() => {});
  }
  /** Only one account reads differently: whoever pressed the switch need not wait until all are scored again. */
  const replace = (id: string, reading: NamedReading | null): void =>
    change((all) => all.flatMap((row) => (row.id === id ? (reading ? { ...reading, compare: row.compare } : []) : row)));

  return {
    all,
    async earlier(top) {
      void all().catch(() => {});
      return last?.isDone ? null : onFile(app, top);
    },
    async forZone(id) {
      // A run over all accounts takes too long for one page; the alert of returns has one made every half hour.
      const stored = id ? app.store.get('account_engagement', id) : null;
      return forPage(stored && app.now() - Date.parse(stored.updatedAt ?? '') <= DAY ? stored : await afresh(id));
    },
    async setBaselines(sent) {
      const engagementBaselines = cleanBaselines(sent);
      await app.saveConfig({ engagementBaselines });
      last = undefined;
      return engagementBaselines;
    },
    async track(id, tracking) {
      const company = app.store.get('company', id);
      const fields = company ? await trackingFields(app, company, tracking) : 'No such account.';
      if (typeof fields === 'string') return { ok: false, error: fields };
      await app.store.patch('company', id, fields);
      const engagement = await afresh(id);
      replace(id, engagement);
      return { ok: true, engagement };
    },
    async returns(options) {
      const rows = (await all(options)).flatMap(({ id, name, score, back, tracking, closedDeal }): ReturnRow[] =>
        back || tracking ? [{ id, name, score, back, tracking, closed: closedDeal }] : [],
      );
      const back = rows.filter((row) => row.back).toSorted((a, b) => (b.back?.last ?? '').localeCompare(a.back?.last ?? ''));
      return { back, tracked: rows.filter(({ tracking }) => tracking) };
    },
    async leave(id, into) {
      if (!into) return void last?.gone.add(id);
      const listed = await last?.readings.catch(() => undefined);
      if (!listed?.some((row) => row.id === id)) return;
      const reading = await afresh(into);
      change((all) => {
        // Whoever was not listed takes the place of the one that went, once for all that were merged.
        const place = all.find((row) => row.id === into) ?? all.find((row) => row.id === id);
        return all.flatMap((row) => (row === place ? (reading ? { ...reading, compare: row.compare } : []) : row.id === id ? [] : row));
      });
    },
    release(ageMs) {
      if (last && app.now() - last.at >= ageMs) last = undefined;
    },
  };
}

const text = z.string().optional();
const flag = z.boolean().optional();
// The numbers are cleaned when they are saved.
const answers = z.looseObject({ with: text });
const baselinesShape = z.object({
  preset: text,
  main: text,
  products: z.record(z.string(), answers).optional(),
  overall: answers.optional(),
});

export const answerAccountEngagement: Answered[] = [
  answer(readBaselines, {}, (_, app) => ({
    ok: true,
    baselines: app.loadConfig().engagementBaselines ?? {},
    presets: PRESETS,
    products: app.store.findLite('product', ['name']).map(({ id, name }) => ({ id, name: String(name || id) })),
  })),
  answer(saveBaselines, baselinesShape as z.ZodType<Baselines>, async (sent, app) => {
    await app.use(_acctEng).setBaselines(sent);
    return { ok: true };
  }),
  answer(
    allAccounts,
    { fresh: text, top: z.coerce.number().int().min(1).optional(), soon: z.stringbool().optional() },
    async (sent, app) => {
      const { fresh, top, soon } = sent;
      const earlier = soon && top ? await app.use(_acctEng).earlier(top) : null;
      if (earlier?.accounts.length) return earlier;
      const all = await app.use(_acctEng).all({ force: fresh === '1' });
      const scored = all.filter(isScored);
      const accounts = top ? scored.toSorted((a, b) => Number(b.score) - Number(a.score)).slice(0, top) : all;
      return { ok: true, accounts, scored: scored.length, back: all.filter(({ back }) => back).length };
    },
  ),
  answer(trackAccount, { companyId: z.string(), from: text, off: flag, dismiss: flag }, ({ companyId, ...tracking }, app) =>
    app.use(_acctEng).track(companyId, tracking),
  ),
  answer(accountReturns, {}, async (_, app) => ({ ok: true, ...(await app.use(_acctEng).returns()) })),
];
