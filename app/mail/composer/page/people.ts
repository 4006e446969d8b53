/** What can be done about a person who is named in a mail, without leaving the mail. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { needed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { closePopover } from './editor/dom.ts';

export async function _inboxOptOut(email: string, pressed?: HTMLElement): Promise<void> {
  if (!(await showConfirm(`Opt out ${email}?`, ['They will be excluded from sequences and bulk email.'], 'Opt out'))) return;
  const answer = await ask(updateStatus, { email, status: 'opt-out', contactId: '' });
  if (!answer.ok || !answer.updated) {
    const msg = answer.ok ? `No contact has the address ${email}. Add them as a contact first.` : answer.error;
    return void showToast({ kind: 'error', title: 'Opt-out failed', msg });
  }
  const cancelled = answer.cancelled > 0 ? ` — ${counted(answer.cancelled, 'scheduled email')} cancelled` : '';
  showToast({ kind: 'success', title: 'Opted out', msg: email + cancelled });
  on._inboxOptedOut[email] = true;
  const person = on._zvPeopleInfo[email.toLowerCase()];
  if (person) person.status = 'opt-out';
  pressed?.replaceWith(Object.assign(document.createElement('span'), { className: 'late sm', textContent: 'opted out' }));
}

export async function _inboxEnrollGo(contactId: string, pressed?: HTMLButtonElement): Promise<void> {
  const sequenceId = needed('zvEnrollSeq');
  if (!sequenceId) return;
  const rest = atWork(pressed, 'Enrolling…');
  const answer = await ask(enrollContacts, { contactIds: [contactId], sequenceId });
  rest();
  if (!('enrolled' in answer ? answer.enrolled : answer.ok)) {
    const msg = 'error' in answer ? answer.error : `Held back: ${answer.reasons?.[0] ?? 'they may not be written to'}.`;
    return void showToast({ kind: 'error', title: 'Enroll failed', msg });
  }
  closePopover('zvEnrollPop');
  showToast({ kind: 'success', title: 'Enrolled', msg: 'Sequence started' });
}
