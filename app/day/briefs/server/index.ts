import { provide, type ServerFeature } from '#core/server/feature.ts';
import { briefIdOf } from '../shared/account-brief.ts';
import { _commFold } from './account/comm-fold.ts';
import { answerDigests } from './account/doc-digest.ts';
import { docFold, makeDocBrief } from './account/doc-fold.ts';
import { folding, makeFolding } from './account/fold.ts';
import { answerRefresh, _briefJobs } from './account/refresh.ts';
import { answerAccountBrief } from './account/routes.ts';
import { answerActions, logOutreach } from './day/actions.ts';
import { answerMorningBrief } from './day/brief.ts';
import { engagedContacts, lastTouch, makeEngagedContacts, makeLastTouch } from './day/engagement.ts';
import { answerExtras, makeUncovered, uncovered } from './day/extras.ts';
import { forgetOld } from './day/mutes.ts';
import { dealless, dealTies, makeDealless, makeDealTies, makeUntouchedLeads, untouchedLeads } from './day/suggestions.ts';
import { makePlannedToday, plannedToday } from './day/planned.ts';
import { _taskWhoCtx, _taskWhoWhere } from './day/task-who.ts';
import { makeUnknownSenders, unknownSenders } from './day/unknown-senders.ts';
import { answerWrap } from './day/wrap.ts';
import { accountBriefs, replies, taskWhos, waitingDrafts } from './door.ts';
import { makeWriteOnce, writeOnce } from './drafts/once.ts';
import { answerReview } from './drafts/review.ts';
import { answerDrafts, discard, settleLeaving } from './drafts/send.ts';
import { draftAnswering, followAddress, notStale } from './drafts/waiting.ts';
import { draftOvernight } from './drafts/write.ts';
import { answerReplyTriage } from './replies/acts.ts';
import { makeRepliesBySide, repliesBySide, repliesWaiting } from './replies/waiting.ts';

const minute = 60_000;

export const briefs: ServerFeature = {
  wiping: { along: { company: ['account_brief'] } },
  rowsByRecord: { account_brief: briefIdOf },
  tables: { unaudited: ['brief_mark'], quiet: ['brief_dismissal', 'brief_snooze'], indexed: { email_send: ['kind'] } },
  routes: [
    ...answerReplyTriage,
    ...answerAccountBrief,
    ...answerRefresh,
    ...answerDigests,
    answerMorningBrief,
    ...answerActions,
    answerExtras,
    answerWrap,
    ...answerDrafts,
    ...answerReview,
  ],
  services: [
    provide(replies, (app) => ({ waiting: (senders) => repliesWaiting(app, undefined, senders) })),
    provide(repliesBySide, makeRepliesBySide),
    provide(taskWhos, ({ store }) => ({ _taskWhoCtx: (options) => _taskWhoCtx(store, options), _taskWhoWhere })),
    provide(waitingDrafts, (app) => ({
      discard: (id) => discard(app, id),
      notStale: (rows) => notStale(app, rows),
      answering: (mailId) => draftAnswering(app, mailId),
    })),
    provide(writeOnce, makeWriteOnce),
    provide(folding, makeFolding),
    provide(accountBriefs, ({ use }) => use(folding)),
    provide(_briefJobs, () => new Map()),
    provide(docFold, makeDocBrief),
    provide(lastTouch, makeLastTouch),
    provide(engagedContacts, makeEngagedContacts),
    provide(untouchedLeads, makeUntouchedLeads),
    provide(dealTies, makeDealTies),
    provide(dealless, makeDealless),
    provide(unknownSenders, makeUnknownSenders),
    provide(uncovered, makeUncovered),
    provide(plannedToday, makePlannedToday),
  ],
  onWrite: (write, app) => Promise.all([logOutreach(write, app), followAddress(write, app)]),
  afterExtract: (document, { use }) => use(docFold).afterExtract(document),
  calls: {
    _briefFold: (companyId, call, { use }) =>
      use(accountBriefs)._briefFold(companyId, [{ kind: 'transcript', rec: { ...call }, at: call.endedAt || call.createdAt || '' }]),
  },
  start(app) {
    const startedAt = new Date(app.now()).toISOString();
    // The agents have looked by then, and warn of a mail that may have gone.
    app.after('drafts that were leaving', 10_000, () => settleLeaving(app, startedAt));
    app.every('conversations for the account briefs', 15 * minute, () => _commFold(app));
    app.every('the drafts of the night', 15 * minute, () => draftOvernight(app));
    app.every('mutes of the brief that ran out', 720 * minute, () => forgetOld(app));
  },
};
