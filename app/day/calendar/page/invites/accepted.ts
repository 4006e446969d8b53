/** Whoever deletes a meeting that others come to is asked whether they should know: its organizer, or the guests of one's own. */
import { ask } from '#core/page/ask.ts';
import { call, event, on, wrap } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { counted } from '#core/shared/counted.ts';
import { type Accepted, acceptedMeetings, answerInvite, answerWords, callOffMeeting, guestsAhead } from '../../shared/invites.ts';

/** The user was asked about these: where the delete fails, the next try asks nothing. */
const settled = new Set<string>();
export const answeredAnew = (id: string): unknown => settled.delete(id);

/** Read as the meeting is deleted: it may have been answered in another window, or days ago. */
async function acceptedMeeting(activityId: string): Promise<Accepted | undefined> {
  if (settled.has(activityId)) return undefined;
  const answer = await ask(acceptedMeetings, { activityId });
  return answer.ok ? answer.meetings.find(({ id }) => id === activityId) : undefined;
}

/** The activity that a request deletes. */
function deletedBy(input: RequestInfo | URL, { method, body }: RequestInit = {}): string | undefined {
  const address = input instanceof Request ? input.url : String(input);
  if (method?.toUpperCase() !== 'POST' || typeof body !== 'string' || !/\/api\/activities(?!\/)/.test(address)) return undefined;
  try {
    const { action, activityId } = JSON.parse(body) as { action?: string; activityId?: string };
    return action === 'delete' ? activityId : undefined;
  } catch {
    return undefined;
  }
}

async function tellOrganizer({ id, subject, answer: said }: Accepted): Promise<void> {
  const lines = [
    `You ${said === 'accept' ? 'accepted' : 'tentatively accepted'} "${subject}".`,
    'OK: decline with the organizer, then delete.',
    'Cancel: delete here only.',
  ];
  const isTold = await on.showConfirm('Tell the organizer you can no longer make it?', lines, 'OK').catch(() => false);
  settled.add(id);
  if (!isTold) return;
  const answer = await ask(answerInvite, { activityId: id, answer: 'decline', onlyDate: true });
  if (answer.ok) return void on.showToast({ kind: 'success', title: 'Declined with the organizer', msg: subject });
  const msg = answer.error || 'The decline could not be sent. Answer in your calendar.';
  on.showToast({ kind: 'warning', title: 'The organizer was not told', msg });
}

/** Why the meeting has to stay: once it is gone, nobody could tell its guests any more. Empty where it may go. */
async function tellGuests(activityId: string): Promise<string> {
  const ahead = await ask(guestsAhead, { activityId });
  if (!ahead.ok || !ahead.guests) return '';
  const who = counted(ahead.guests, 'guest');
  const lines = [`"${ahead.subject}" is on their calendars.`];
  const title = `Email ${who} that it is called off?`;
  if (!(await on.showConfirm(title, lines, 'Email them and delete', 'Only delete').catch(() => false))) return '';
  const answer = await ask(callOffMeeting, { activityId });
  if (!answer.ok) return `The guests could not be told, so the meeting stays. ${answer.error}`;
  on.showToast({ kind: 'success', title: `${who} told`, msg: ahead.subject });
  return '';
}

/** Every way to delete a meeting passes here. */
export function guardDeletes(): void {
  wrap('fetch', 'accepted meetings', (before) => async (input, init) => {
    const id = deletedBy(input, init);
    const meeting = id && (await acceptedMeeting(id));
    if (meeting) await tellOrganizer(meeting);
    const error = id && !meeting ? await tellGuests(id) : '';
    return error ? Response.json({ ok: false, error }, { status: 409 }) : before(input, init);
  });
}

/** The button by which a meeting that came from an invitation is answered; nothing for any other. */
export function _zvRsvpBtn({ id, icsUid, rsvp }: Activity): Html | '' {
  if (!icsUid?.startsWith('ics:')) return '';
  const given = { type: 'button', class: 'btn small', onclick: call('_zvRsvpPress', event, id) };
  return html`<button${attributes(given)}>Answer invite${rsvp?.answer && ` · ${answerWords[rsvp.answer]}`}</button>`;
}

/** The row under the button hears nothing of the click. */
export function _zvRsvpPress(press: Event, id: string): void {
  press.stopPropagation();
  void on._zvRsvpOpen(id);
}
