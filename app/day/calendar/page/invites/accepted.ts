/** Whoever said yes to a meeting and deletes it is asked whether its organizer should know. */
import { ask } from '#core/page/ask.ts';
import { call, event, on, wrap } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { type Accepted, acceptedMeetings, answerInvite, answerWords } from '../../shared/invites.ts';

let accepted = new Map<string, Accepted>();

export async function readAccepted(): Promise<void> {
  const answer = await ask(acceptedMeetings, {});
  if (answer.ok) accepted = new Map(answer.meetings.map((meeting) => [meeting.id, meeting]));
}

/** The meeting that a request deletes, when the user had accepted it. */
function deletedBy(input: RequestInfo | URL, { method, body }: RequestInit = {}): Accepted | undefined {
  const address = input instanceof Request ? input.url : String(input);
  if (method?.toUpperCase() !== 'POST' || typeof body !== 'string' || !/\/api\/activities(?!\/)/.test(address)) return undefined;
  try {
    const { action, activityId } = JSON.parse(body) as { action?: string; activityId?: string };
    return action === 'delete' && activityId ? accepted.get(activityId) : undefined;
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
  accepted.delete(id);
  if (!isTold) return;
  const answer = await ask(answerInvite, { activityId: id, answer: 'decline' });
  if (answer.ok) return void on.showToast({ kind: 'success', title: 'Declined with the organizer', msg: subject });
  const msg = answer.error || 'The decline could not be sent. Answer in your calendar.';
  on.showToast({ kind: 'warning', title: 'The organizer was not told', msg });
}

/** Every way to delete a meeting passes here. */
export function guardDeletes(): void {
  void readAccepted();
  wrap('fetch', 'accepted meetings', (before) => async (input, init) => {
    const meeting = deletedBy(input, init);
    if (meeting) await tellOrganizer(meeting);
    return before(input, init);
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
