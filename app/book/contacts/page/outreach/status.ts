/** The controls of where outreach to a person stands. Each reads the answer, and notes only what was done. */
import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { startWorker } from '#book/imports/shared/run.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { updateCallBooked, updateStatus } from '../../shared/contact-routes.ts';
import { isCallBooked, statusOf } from '../../shared/outreach.ts';
import { tickedPeople } from '../card/ticks.ts';

const failed = (msg: string): void => void showToast({ kind: 'error', title: 'Status update failed', msg });

/** Gives the sentence that says why the status is not what was asked for; empty when it is. */
async function writeStatus(contactId: string, email: string, status: string): Promise<string> {
  const answer = await ask(updateStatus, { email, status, contactId });
  if (!answer.ok) return answer.error;
  if (answer.staysOptedOut) return 'This contact has opted out, and stays so.';
  return answer.updated ? '' : 'This contact is not on file any more.';
}

export async function updateContactStatus(email: string, status: string): Promise<boolean> {
  const open = on.currentContactDetail;
  const why = await writeStatus(open && firstText(open, 'email') === email ? open.id : '', email, status);
  if (why) failed(why);
  return !why;
}

async function noteAndShow(contactId: string, note: string): Promise<void> {
  if (on.currentContactDetail?.id !== contactId) return;
  await on._logStatusEvent(note);
  await on.loadEntity('contact', contactId);
}

export async function pauseContactSequence(): Promise<void> {
  const contact = on.currentContactDetail;
  if (!contact) return;
  const isPaused = statusOf(contact) === 'paused';
  if (await updateContactStatus(firstText(contact, 'email'), isPaused ? '' : 'paused'))
    await noteAndShow(contact.id, isPaused ? 'Resumed sequence' : 'Paused sequence');
}

export async function toggleCallBooked(): Promise<void> {
  const contact = on.currentContactDetail;
  if (!contact) return;
  const wasBooked = isCallBooked(contact);
  if (!(await agree(wasBooked ? 'Remove call booked status?' : `Mark ${displayName('contact', contact)} as call booked?`, 'Confirm')))
    return;
  const answer = await ask(updateCallBooked, {
    contactId: contact.id,
    email: firstText(contact, 'email'),
    callBooked: wasBooked ? '' : 'yes',
  });
  if (!answer.ok) return failed(answer.error);
  await noteAndShow(
    contact.id,
    wasBooked ? 'Call booked removed' : 'Call booked — sequence cleared. Other contacts at same company unenrolled.',
  );
}

export async function bulkUnenrollSelected(): Promise<void> {
  const people = tickedPeople();
  if (!people.length || !(await agree(`Unenroll ${people.length} contact(s) from their sequences?`, 'Unenroll'))) return;
  const whys: string[] = [];
  for (const { id, email } of people) whys.push(await writeStatus(id, email, 'stopped'));
  const left = whys.filter(Boolean);
  const msg = left.length ? `${counted(left.length, 'contact')} not changed: ${left[0]}` : undefined;
  showToast({ kind: left.length ? 'warning' : 'success', title: `${counted(people.length - left.length, 'contact')} unenrolled`, msg });
  if (left.length < people.length) void _runScriptSync();
  await on._entityDetailRefresh();
}

/** Lets the outreach worker take up changed statuses. Nobody waits for it. */
export async function _runScriptSync(): Promise<void> {
  const answer = await ask(startWorker, { mode: 'sync' });
  if (answer.ok) console.info('[script-sync] outreach-worker started in sync mode');
  else if (/already running/i.test(answer.error))
    console.info('[script-sync] script already running — change will be picked up on next run');
  else console.warn('[script-sync]', answer.error);
}
