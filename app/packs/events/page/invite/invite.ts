import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { openDialog, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { type InvitableEvent, invitableEvents } from '#outreach/sequences/shared/invitable-events.ts';
import { paceWords } from '#outreach/sequences/shared/plan.ts';
import { changeProspects } from '../../shared/prospects.ts';
import { ensureSequences } from '../../shared/routes.ts';

const dialogId = 'inviteToEvent';

/** Who is being invited, and the events on offer in the order shown. */
export let _zvInvEvState: { ids: string[]; evs: InvitableEvent[] } | null = null;

function eventRow({ name, date, time, location, published }: InvitableEvent, at: number): Html {
  const state = published ? html`<b class="ok">can send now</b>` : html`<span class="muted">not published</span>`;
  return row({
    title: name,
    detail: [nearDay(date), time, location].filter(Boolean).join(' · ') || 'date TBD',
    actions: state,
    press: call('_zvInviteToEventPick', at),
  });
}

/** Asks which event to invite these contacts to. */
export async function _zvInviteToEvent(contactIds: readonly string[]): Promise<void> {
  const ids = contactIds.filter(Boolean);
  if (!ids.length) return void on.showToast({ kind: 'warning', title: 'No contacts selected' });
  const answer = await ask(invitableEvents, {});
  const evs = answer.ok ? answer.events : [];
  if (!evs.length)
    return void on.showToast({
      kind: 'warning',
      title: 'No upcoming events',
      msg: 'Create an event first — past events cannot take invites.',
    });
  _zvInvEvState = { ids, evs };
  openDialog({
    id: dialogId,
    title: `Invite ${counted(ids.length, 'contact')} to…`,
    width: 460,
    body: html`<div class="event-list">${evs.map(eventRow)}</div>`,
  });
}

/** The sequence that invites to a published event. An install that has not written for it yet, as it is a colleague's, makes its own. */
export async function invitesOf(id: string, inviteSeqId: string): Promise<string> {
  if (inviteSeqId) return inviteSeqId;
  const made = await ask(ensureSequences, { type: 'marketing_event', id });
  if (!made.ok) throw new Error(made.error);
  return made.inviteSeqId;
}

/** Sends the invitations to people who are on the event's list by now. */
async function sendInvites(ids: string[], { id, name, inviteSeqId }: InvitableEvent): Promise<string> {
  const sequenceId = await invitesOf(id, inviteSeqId);
  const answer = await ask(enrollContacts, { contactIds: ids, sequenceId, force: true });
  if ('error' in answer && answer.error) throw new Error(answer.error === noServer ? 'enroll failed' : answer.error);
  const { enrolled = ids.length, blocked = 0 } = answer as { enrolled?: number; blocked?: number };
  return `${enrolled} enrolled in ${name} invites${blocked > 0 ? ` · ${blocked} blocked` : ''}`;
}

async function invite(ids: string[], event: InvitableEvent): Promise<void> {
  const added = await ask(changeProspects, { recordId: event.id, add: ids });
  if (!added.ok) throw new Error(added.error && added.error !== noServer ? added.error : 'could not add to the event');
  void on._zvSuggestRefreshAll();
  const question = 'Send the invite email now? (Cancel leaves them on the prospect list for “Enroll list” later.)';
  // Its emails may have been made before the page is up, or for an event without one.
  const canInvite = event.published || event.inviteSeqId !== '';
  if (
    canInvite &&
    (await on.showConfirm('Invite by email', [`Added to “${event.name}”.`, question, paceWords(ids.length)].filter(Boolean), 'Send now'))
  ) {
    return void on.showToast({ kind: 'success', title: 'Invited', msg: await sendInvites(ids, event) });
  }
  const hint = canInvite ? '' : ' — publish the event to mint its invite email';
  on.showToast({ kind: 'success', title: 'Added to event', msg: `${ids.length} on the prospect list for ${event.name}${hint}` });
}

export async function _zvInviteToEventPick(index: number): Promise<void> {
  const event = _zvInvEvState?.evs[index];
  if (!_zvInvEvState || !event) return;
  document.querySelector<HTMLDialogElement>(`#${dialogId}`)?.close();
  try {
    await invite(_zvInvEvState.ids, event);
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Invite failed', msg: error instanceof Error ? error.message : String(error) });
  }
}
