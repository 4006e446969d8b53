import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAccountBrief } from './account-brief.ts';
import { replies, taskWhos, waitingDrafts } from './door.ts';
import { answerDrafts, discard } from './drafts.ts';
import { answerMorningBrief } from './morning-brief.ts';
import { answerReplyTriage, repliesWaiting } from './reply-triage.ts';
import { _taskWhoCtx } from './task-who.ts';

export const briefs: ServerFeature = {
  routes: [...answerReplyTriage, ...answerAccountBrief, answerMorningBrief, ...answerDrafts],
  services: [
    provide(replies, (app) => ({ waiting: (senders) => repliesWaiting(app, undefined, senders) })),
    provide(taskWhos, ({ store }) => ({ _taskWhoCtx: (options) => _taskWhoCtx(store, options) })),
    provide(waitingDrafts, (app) => ({ discard: (id) => discard(app, id) })),
  ],
};
