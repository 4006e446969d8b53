import type { App } from '#core/server/app.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { reviewIdOf } from '../shared/close-reason.ts';
import { quotaRoute } from '../shared/quota.ts';
import { isClosed, withMoves } from '../shared/stages.ts';
import { stallingDeals } from '../shared/stall.ts';
import { makeAccountDeals } from './account-deals.ts';
import { makeClosingSoon } from './closing-soon.ts';
import type { ReviewRun } from './closed/close-auto.ts';
import { makeReviewRun, rebuild, set } from './closed/review.ts';
import { followPerson, heal } from './deal-account-heal.ts';
import { answerDealPeople, isElsewhere, peopleOn, setMember } from './deal-people.ts';
import { answerDeals } from './deal-route.ts';
import { dealProducts, dealReports, deals as dealsService } from './door.ts';
import { followProduct } from './follow-product.ts';
import { joinPeople } from './join-people.ts';
import { keepInStep } from './keep-in-step.ts';
import { answerOwnership, followWin, ownNamed, wonByHand } from './ownership.ts';
import { answerPayPlan } from './pay-plan.ts';
import { answerPricing } from './pricing/answer-pricing.ts';
import { _oppPricingFields, _oppProducts } from './pricing/deal-products.ts';
import { _pmInterpret } from './pricing/interpret.ts';
import { _pmGridFromUpload } from './pricing/upload.ts';
import { colleagueWithDeal, dealsOfDay, followAccountOwner, nameOwners, nameOwnersOnceShared, ownDeals } from './own-deals.ts';
import { quotaProgress } from './quota.ts';
import { accountFile, makeAccountFile } from './rating/on-file.ts';
import { rateForScreen } from './rating/rate-deal.ts';
import { makeStaleTasks, staleTasks } from './rating/stale-task.ts';
import { answerRating } from './rating/answer-rating.ts';
import { answerLogMeetings } from './rating/log-meetings.ts';
import { answerDealReport, makeDealReports } from './report.ts';
import { makeStalling } from './stall-signals.ts';
import { answerExtract } from './summary/extract.ts';

const hour = 3_600_000;
const reviewRun: Service<ReviewRun> = service('the review of closed deals');
/** What a close review tells of the deal itself. */
const reviewed = ['wonReason', 'lostReason', 'closeReason', 'closeDate', 'startedAt', 'product'];

/** A deal that moved needs no reminder to move it. */
async function followStage({ action, table, record, previous }: Write, app: App): Promise<void> {
  const isMoved = action === 'delete' || (previous && previous['stage'] !== record['stage']);
  if (table === 'opportunity' && isMoved) await app.use(staleTasks)._resolveStaleOppTask(record.id);
}

/** A reminder that the user deleted is not to come back with the next look at the deal. */
async function followStaleTask({ action, table, record }: Write, { store, now }: App): Promise<void> {
  const dealId = action === 'delete' && table === 'activity' ? String(record['_staleOpp'] ?? '') : '';
  if (dealId && store.get('opportunity', dealId))
    await store.patch('opportunity', dealId, { staleTaskDroppedAt: new Date(now()).toISOString() }, { actor: 'system' });
}

/** A deal's review comes soon after it closes, follows what is said of it later, and goes with it. */
async function followClose({ action, table, record, previous }: Write, app: App): Promise<void> {
  if (table !== 'opportunity' || !isClosed({ stage: record['stage'] })) return;
  if (action === 'delete') await app.store.remove('close_review', reviewIdOf(record.id));
  else if (!previous || previous['stage'] !== record['stage']) app.use(reviewRun).soon();
  else if (reviewed.some((field) => record[field] !== previous[field])) await rebuild(app, record.id);
}

/** Where two colleagues answered different questions of a deal, all their answers stand. */
function withAnswers(own: unknown, theirs: unknown): object {
  const [here, there] = [own, theirs].map((answers) => Object(answers) as Record<string, unknown>);
  return { ...here, ...Object.fromEntries(Object.entries(there!).filter(([key, answer]) => answer && !here![key])) };
}

export const deals: ServerFeature = {
  keptLists: {
    opportunity: { dealSummary: withAnswers, pricingValues: withAnswers, pricingAnswers: withAnswers, stageHistory: withMoves },
  },
  services: [
    provide(dealsService, (app) => ({
      ownDeals: () => ownDeals(app),
      dealsOfDay: () => dealsOfDay(app),
      colleagueWithDeal: () => colleagueWithDeal(app),
      quotaProgress: () => quotaProgress(app),
      dealsOfAccount: makeAccountDeals(app),
      ...makeStalling(app),
      _closingSoonDeals: makeClosingSoon(app),
      _computeOppRating: (deal) => rateForScreen(app, deal),
      setCloseReason: (...given) => set(app.store, ...given),
      peopleOn: (deal) => peopleOn(app.store, deal),
      isElsewhere: (...given) => isElsewhere(app, ...given),
      joinPeople: (ids) => joinPeople(app, ids),
      ownNamed: (deal) => ownNamed(app, deal),
      setMember: (...given) => setMember(app.store, ...given),
    })),
    provide(dealProducts, ({ store }) => ({
      _oppProducts: (deal) => _oppProducts(store, deal),
      _oppPricingFields: (deal) => _oppPricingFields(store, deal),
      _pmGridFromUpload,
      _pmInterpret,
    })),
    provide(dealReports, makeDealReports),
    provide(reviewRun, makeReviewRun),
    provide(staleTasks, makeStaleTasks),
    provide(accountFile, makeAccountFile),
    provide(wonByHand, () => new Set()),
  ],
  routes: [
    ...answerDeals,
    ...answerOwnership,
    ...answerDealPeople,
    answer(quotaRoute, {}, async (_, app) => {
      const quota = await quotaProgress(app);
      return { ok: true, ...(quota && { quota }) };
    }),
    answer(stallingDeals, {}, async (_, { use }) => {
      const alike = Map.groupBy(await use(dealsService).stalling(), ({ why }) => why);
      return { ok: true, quiet: [...alike].map(([why, deals]) => ({ why, ids: deals.map(({ id }) => id) })) };
    }),
    ...answerRating,
    ...answerLogMeetings,
    answerExtract,
    answerPayPlan,
    answerDealReport,
    ...answerPricing,
  ],
  beforeWrite: (incoming, app) => keepInStep(incoming, app.now()),
  onWrite: (write, app) =>
    Promise.all([
      followClose(write, app),
      followStage(write, app),
      followStaleTask(write, app),
      followProduct(write, app),
      followWin(write, app),
      followAccountOwner(write, app),
      followPerson(write, app),
    ]),
  wiping: { along: { opportunity: ['close_review'] } },
  tables: {
    unaudited: ['close_review'],
    indexed: { opportunity: ['companyId', 'partnerId', 'contactId'], activity: ['_staleOpp'] },
  },
  start(app) {
    app.every('the review of closed deals', 6 * hour, () => app.use(reviewRun).sweep());
    app.every('deals that name no owner', hour, () => nameOwners(app));
    nameOwnersOnceShared(app);
    app.after('deals whose account is gone', 45_000, async () => {
      const { fixed } = await heal(app.store);
      if (fixed) app.log(`[deals] ${fixed} deal(s) put back on their account`);
    });
  },
};
