import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { DAY } from '../shared/days.ts';
import { change, nowOf, proposalOf } from './rows.ts';

const notSent = 'Not sent when';

async function reopen(app: App, id: string): Promise<boolean> {
  const proposal = proposalOf(app, id);
  if (!proposal?.action?.draftId || proposal.reopenedUnsent || proposal.how === 'edited' || proposal.how === 'eml') return false;
  const draft = app.store.get('email_send', proposal.action.draftId);
  if (draft?.status !== 'handed_off' || draft.sentAt) return false;

  const asDraft: Partial<AnyMail> & { reopenedAt: string } = { status: 'generated', emlExportedAt: undefined, reopenedAt: nowOf(app) };
  await app.store.patch('email_send', draft.id, asDraft, { actor: 'system' });
  const tasksDone = /task/i.test(proposal.result?.note ?? '');
  const day = nearDay(proposal.resolvedAt, new Date(proposal.resolvedAt ?? ''));
  const reason = `${notSent} you approved it ${day} — zovira could not send from your address on its own. Approve opens it in the composer.`;
  await change(app, id, {
    status: 'pending',
    // Its week of waiting begins anew.
    at: nowOf(app),
    reopenedUnsent: true,
    tasksDone,
    action: { ...proposal.action, tasksDone },
    why: [reason, ...proposal.why.filter((line) => !line.startsWith(notSent))].slice(0, 6),
    resolvedAt: undefined,
    result: null,
    how: '',
  });
  return true;
}

/** Brings back, once, what was approved in the last week and whose mail was handed over as a file and never went. */
export async function reopenUnsent(app: App): Promise<number> {
  const since = app.now() - 7 * DAY;
  const ran: string[] = [];
  await eachInSteps(await app.store.findLiteSoon('automation_pending', ['status', 'resolvedAt']), ({ id, status, resolvedAt }) => {
    if (status === 'ran' && Date.parse(String(resolvedAt)) >= since) ran.push(id);
  });
  let count = 0;
  for (const id of ran) if (await reopen(app, id)) count += 1;
  if (count) app.log(`[qvl] ${counted(count, 'approved-but-unsent email')} back in Waiting on you`);
  return count;
}
