import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { listingReport } from '../shared/listing-report.ts';

/** Makes a home's report and opens a mail with it attached. */
export async function _lrBuild(type: string, id: string, _how: 'email' = 'email', pressed?: HTMLButtonElement, to = ''): Promise<void> {
  if (pressed) pressed.disabled = true;
  const waiting = on.showToast({ kind: 'loading', title: 'Writing the listing report…', persistent: true });
  const answer = await ask(listingReport, { type, id });
  on.dismissToast(waiting);
  if (pressed) pressed.disabled = false;
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Listing report', msg: answer.error });
  const { docId, address, agent } = answer;
  const body = `Here is the report on ${address}: the home, what is around it, and how it reads to a buyer.\n\nTell me if you would like to see it.\n\n${agent}`;
  await on._mailCompose({ mode: 'new', to, subject: address, body: body.trim(), attachDocIds: [docId] });
}
