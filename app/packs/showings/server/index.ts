import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { retries } from '#core/server/retries.ts';
import { dayPageKept, publishDay, unpublishDay, type ShowingDay } from '../shared/showing-day.ts';
import { shapeDay } from '../shared/stops.ts';
import { answerQuestions } from './answer-questions.ts';
import { dayEntries, recordCalendar } from './day-entries.ts';
import { followAgent } from './day-records.ts';
import { answerDayMails } from './day-mails/answer-mails.ts';
import { comingShowings, showingFeedback } from './door.ts';
import { finishExample } from './example.ts';
import { homeFeedback } from './feedback.ts';
import { answerFlow } from './flow/answer-flow.ts';
import { createZoneUpcoming } from './flow/summary.ts';
import { afterTheEvent } from './jobs/after-the-event.ts';
import { prepActions, showingPrep } from './jobs/showing-prep.ts';
import { answerListing } from './listing/answer-listing.ts';
import { makeShowingNotices, showingNotices } from './notices/filing.ts';
import { pullQuietly } from './ratings/answers.ts';
import { recordSteps } from './record-steps.ts';
import { makeShowingFeedback } from './ratings/day-feedback.ts';
import {
  closePage,
  closing,
  followDay,
  followHome,
  forgetErased,
  forgetting,
  pageKept,
  publishPage,
  removing,
  renewing,
} from './ratings/publish.ts';
import { handOver } from './ratings/take-over.ts';
import { answerZevirs } from './ratings/zevir-list.ts';

const answersEveryMs = 60_000;
const noticesEveryMs = 5 * 60_000;

export const showings: ServerFeature = {
  dayEntries,
  recordCalendar,
  homeFeedback,
  recordSteps,
  finishExample,
  agentJobs: [showingPrep, afterTheEvent],
  proposedActions: prepActions,
  handOver: [handOver],
  fetchAnew: (app) => app.saveConfig({ zevirMark: undefined }),
  tables: { indexed: { showing_day: ['zevirToken', 'hostedListingId'] } },
  pageLinks: { showing_day: ['zevirLinks', 'zevirPreviewUrl'] },
  services: [
    provide(showingFeedback, makeShowingFeedback),
    provide(comingShowings, createZoneUpcoming),
    provide(showingNotices, makeShowingNotices),
  ],
  routes: [
    ...answerFlow,
    ...answerListing,
    ...answerDayMails,
    ...answerQuestions,
    ...answerZevirs,
    answer(publishDay, { recordId: z.string() }, ({ recordId }, app) => publishPage(app, recordId)),
    answer(dayPageKept, { id: z.string() }, ({ id }, app) => {
      const day = app.store.get('showing_day', id);
      return { ok: true, kept: day ? pageKept(app, day) : '' };
    }),
    answer(unpublishDay, { id: z.string() }, ({ id }, app) => closePage(app, id)),
  ],
  mail: {
    onInbound: (mail, app) => app.use(showingNotices).file(mail),
    onImport: (mail, _files, app) => app.use(showingNotices).file(mail),
  },
  beforeWrite({ table, record, previous }) {
    if (table === 'showing_day') shapeDay(record as ShowingDay, previous as ShowingDay | undefined);
  },
  retried: [removing, closing, forgetting, renewing],
  async onWrite(write, app) {
    const { action, table, record, previous, actor } = write;
    await followHome(app, write);
    await followAgent(app, write);
    if (table !== 'showing_day') return;
    const { zevirToken: zevir } = record as ShowingDay;
    if (action === 'update' && previous) await followDay(app, record as ShowingDay, previous as ShowingDay);
    if (actor === 'privacy' && previous) await forgetErased(app, record as ShowingDay, previous as ShowingDay);
    if (action === 'delete' && zevir) await app.use(retries).ensure(removing, zevir, { zevir });
  },
  start(app) {
    app.every('notices of showings that came before', noticesEveryMs, () => app.use(showingNotices).catchUp());
    app.every('what buyers said of homes', answersEveryMs, () => pullQuietly(app));
  },
};
