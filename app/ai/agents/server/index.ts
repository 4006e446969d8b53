import { provide, type ServerFeature } from '#core/server/feature.ts';
import { behindTheScenes } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { HOUR } from '../shared/days.ts';
import { genericActions } from './actions.ts';
import { answerAgents } from './answer-agents.ts';
import { answerQueue } from './answer-queue.ts';
import { followDraft, followMerge, onDraftDiscarded, onDraftSent, settleClaims } from './carry-out.ts';
import { makeChatGate, runHeldCall } from './chat-gate.ts';
import { chatGate, proposals } from './door.ts';
import { ab } from './jobs/ab.ts';
import { afterMeeting } from './jobs/after-meeting.ts';
import { dealSlip, endSlipTasks } from './jobs/deal-slip.ts';
import { factsFromMail } from './jobs/facts-from-mail.ts';
import { icpFinder } from './jobs/icp-finder.ts';
import { meetingAsks } from './jobs/meeting-asks.ts';
import { newPeople } from './jobs/new-people.ts';
import { replyDrafts } from './jobs/reply-drafts.ts';
import { tune } from './jobs/tune.ts';
import { answerOutsideDraft } from './outside-draft.ts';
import { endOvertaken, followWrites } from './overtaken.ts';
import { makeQueue } from './queue.ts';
import { reopenUnsent } from './reopen.ts';
import { nowOf } from './rows.ts';
import { makeScheduler, scheduler } from './scheduler.ts';

export const agents: ServerFeature = {
  services: [provide(proposals, makeQueue), provide(chatGate, makeChatGate), provide(scheduler, makeScheduler)],
  routes: [...answerQueue, ...answerAgents, answerOutsideDraft],
  proposedActions: { ...genericActions, chat_tool: runHeldCall },
  // Whoever waits for an answer comes first, for the budget may not last; a mail that asks for a meeting gets no plain reply.
  agentJobs: [meetingAsks, replyDrafts, afterMeeting, dealSlip, factsFromMail, newPeople, ab, tune, icpFinder],
  mail: { onDraftDiscarded, onDraftSent },
  async onWrite(write, app) {
    followWrites(write, app);
    await followMerge(write, app);
    await followDraft(write, app);
    await endSlipTasks(write, app);
  },
  tables: { indexed: { automation_pending: ['status', 'stamp', 'entityId'], work_done: ['entityId'], qvl_run: ['over'] } },
  // A standing rule is set through the agents' own route alone.
  config: { fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => key !== 'qvl')) },
  start(app) {
    const [startedAt, clock] = [nowOf(app), app.use(scheduler)];
    const expire = (): Promise<number> => app.use(proposals).expire();
    app.after('settling the proposals that were under way', 2000, () => settleClaims(app, startedAt));
    app.after('clearing old proposals', 15_000, async () => {
      await expire();
      await reopenUnsent(app).catch((failure) => app.log(`[qvl] reopen: ${reasonOf(failure)}`));
    });
    app.every('clearing old proposals', HOUR, async () => {
      await expire();
      // Some are settled by time alone, such as the mails for a day that is over.
      await behindTheScenes(() => endOvertaken(app));
    });
    app.every('the agents’ clock', 60_000, () => behindTheScenes(() => clock.tick()));
  },
};
