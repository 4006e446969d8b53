import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { updateStatus } from '../shared/contact-routes.ts';
import { hasOptedOut } from '../shared/contact-status.ts';

/** Stops all mail to the contact who is open, or allows it again, once the user confirmed that. */
export async function toggleOptOut(): Promise<void> {
  const page = on._entityDetailState;
  if (page?.type !== 'contact') return;
  const { id, record } = page;
  const [name, email] = [displayName('contact', record), firstText(record, 'email')];
  const isOut = hasOptedOut(record);
  const question = isOut ? `Remove opt-out for ${name}?` : `Mark ${name} as opt-out? This will prevent any further emails to this contact.`;
  if (!(await on.showConfirm(question))) return;
  const answer = await ask(updateStatus, { email, status: isOut ? '' : 'opt-out', contactId: id, liftOptOut: isOut });
  if (answer.ok && answer.updated) return void on.showToast({ kind: 'success', title: isOut ? 'Opt-out removed' : 'Marked as opt-out' });
  on.showToast({ kind: 'error', title: 'Status update failed', msg: answer.ok ? 'This contact is not on file any more.' : answer.error });
}
