import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { listingReport } from '../shared/listing-report.ts';

/** Makes a home's report and opens a mail with it attached. Tells whether it did. */
export async function _lrBuild(
  type: string,
  id: string,
  _how: 'email' = 'email',
  pressed?: HTMLButtonElement,
  buyer?: { email: string; name: string },
): Promise<boolean> {
  if (pressed) pressed.disabled = true;
  const waiting = on.showToast({ kind: 'loading', title: 'Writing the listing report…', persistent: true });
  const answer = await ask(listingReport, { type, id });
  on.dismissToast(waiting);
  if (pressed) pressed.disabled = false;
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Listing report', msg: answer.error });
    return false;
  }
  const { docId, address, agent } = answer;
  const hello = buyer ? `Hi ${firstNameOf(buyer.name) || 'there'},\n\n` : '';
  const body = `${hello}Here is the report on ${address}: the home, what is around it, and how it reads to a buyer.\n\nTell me if you would like to see it.\n\n${agent}`;
  await on._mailCompose({ mode: 'new', to: buyer?.email ?? '', subject: address, body: body.trim(), attachDocIds: [docId] });
  return true;
}
