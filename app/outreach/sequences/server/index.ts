import { provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { abRoutes, makeAbTests } from './ab-tests.ts';
import { makeRemotePictures, remotePictures } from './body/pictures.ts';
import { _zvSigSafe, watchSignature } from './body/signature.ts';
import { makeBounces } from './bounces.ts';
import {
  abTests,
  bounces,
  claimJudge,
  distance,
  enrolment,
  followUps,
  hearAnswers,
  queueWorker,
  sendQueue,
  statusEffects,
} from './door.ts';
import { endedMail } from './ended-mail.ts';
import { makeEnrolment } from './enrolment.ts';
import { followPerson } from './follow-person.ts';
import { followUpRoutes, makeFollowUps } from './follow-ups.ts';
import { whyHeld } from './person.ts';
import { makePendingRows, pendingRows } from './pending.ts';
import { makeHearAnswers } from './hear-answers.ts';
import { keepDistance } from './keep-distance.ts';
import { queueRoutes } from './queue-routes.ts';
import { makeQueueWatch, makeSendQueue, queueWatch } from './queue.ts';
import { followSchedule } from './reflow.ts';
import { sequenceRoutes } from './sequence-routes.ts';
import { makeStatusEffects, type StatusWatch } from './status-effects.ts';
import { startScheduledEmailWorker } from './timers.ts';
import { judgeClaims } from './worker/claims.ts';
import { makeQueueWorker } from './worker/worker.ts';

const statusWatch: Service<StatusWatch> = service('the watch over statuses');

export const sequences: ServerFeature = {
  services: [
    provide(sendQueue, makeSendQueue),
    provide(queueWatch, makeQueueWatch),
    provide(pendingRows, makePendingRows),
    provide(hearAnswers, makeHearAnswers),
    provide(distance, (app) => (row, atMs) => keepDistance(app, row, atMs)),
    provide(queueWorker, makeQueueWorker),
    provide(claimJudge, (app) => (claims) => judgeClaims(app, claims)),
    provide(remotePictures, makeRemotePictures),
    provide(enrolment, makeEnrolment),
    provide(abTests, makeAbTests),
    provide(followUps, makeFollowUps),
    provide(statusWatch, makeStatusEffects),
    provide(statusEffects, ({ use }) => use(statusWatch)),
    provide(bounces, makeBounces),
  ],
  routes: [...sequenceRoutes, ...abRoutes, ...queueRoutes, ...followUpRoutes],
  tables: {
    unaudited: ['scheduled_email'],
    indexed: { scheduled_email: ['contactId', 'status', 'sequenceId', 'sendId', 'ab'], email_send: ['ab'] },
  },
  config: { fromPage: (sent) => (sent.signature ? { ...sent, signature: _zvSigSafe(sent.signature) } : sent) },
  mail: {
    whyHeld: (message, app) => whyHeld(app, message),
    beforeSend: (message, { use }) =>
      message.html ? { ...message, html: use(remotePictures)._zvBakeKnownRemoteImgAttrs(message.html) } : message,
  },
  handOver: [endedMail],
  wiping: {
    async before({ store, use }, tables) {
      // The cloud sends what it was handed, whatever becomes of this computer's rows.
      if (tables.includes('scheduled_email'))
        await use(sendQueue).cancel(await store.find('scheduled_email', { status: 'handed' }), 'wiped');
    },
  },
  beforeWrite({ table, record, previous }, { use }) {
    if (table === 'scheduled_email') use(queueWatch)(record, previous);
  },
  onWrite(write, app) {
    app.use(statusWatch).noteWrite(write);
    return followPerson(app, write);
  },
  start(app) {
    startScheduledEmailWorker(app);
    watchSignature(app);
    followSchedule(app);
  },
};
