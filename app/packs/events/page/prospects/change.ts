// Every change of an event's prospects: one request, then the card is drawn anew in its place.
import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { listMembers } from '#book/lists/shared/member-routes.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import type { Table } from '#core/shared/records.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { paceWords } from '#outreach/sequences/shared/plan.ts';
import { changeProspects, type ProspectChange, resetProspects } from '../../shared/prospects.ts';
import { invitesOf } from '../invite/invite.ts';
import { onlyAccounts } from './only-accounts.ts';
import { openEvent, prospects, timeToAnswer } from './state.ts';

type Pressed = HTMLButtonElement | null;

/** The page, its lists and what was searched for stay as they are. */
export async function _epProsRerender(): Promise<void> {
  const body = (): Element | null | undefined => document.querySelector('.card[data-edkey=event_invited]')?.lastElementChild;
  const scrolled = [...(body()?.querySelectorAll('*') ?? [])].filter((one) => one.scrollHeight > one.clientHeight + 2 && one.scrollTop);
  const offsets = scrolled.map((one) => [one.className, one.scrollTop] as const);
  await on._zvCardRefresh(['event_invited']);
  for (const [name, top] of offsets) for (const one of body()?.getElementsByClassName(name) ?? []) one.scrollTop = top;
}

/** Makes a change by a control that rests meanwhile; null, and a sentence, where it was refused. */
export async function tried<Sent, Answer extends { ok: true }>(
  pressed: Pressed,
  title: string,
  route: Route<Sent, Answer>,
  sent: Sent,
  otherwise = 'save failed',
): Promise<Answer | null> {
  if (pressed) pressed.disabled = true;
  const answer: Answer | Refused = await ask(route, sent);
  if (answer.ok) return answer;
  if (pressed) pressed.disabled = false;
  showToast({ kind: 'error', title, msg: answer.error || otherwise });
  return null;
}

type Change = Omit<ProspectChange, 'recordId'>;

/** Throws why it was refused. */
export async function _epProspectMutate(add: string[], remove: string[]): Promise<{ ok: true; cancelledSends?: number }> {
  const answer = await ask(changeProspects, { recordId: openEvent(), add, remove });
  if (!answer.ok) throw new Error(answer.error || 'save failed');
  return answer;
}

async function change(
  pressed: Pressed,
  sent: Change,
  failed: string,
  done?: { title: string; msg?: string },
  otherwise?: string,
): Promise<boolean> {
  const all = { recordId: openEvent(), add: [], remove: [], ...sent };
  const answer = await tried(pressed, failed, changeProspects, all, otherwise);
  if (!answer) return false;
  if (done) showToast({ kind: 'success', ...done });
  await _epProsRerender();
  return true;
}

/** They are marked first, so that the results drawn anew say so. */
async function add(pressed: Pressed, ids: string[], title: string): Promise<void> {
  for (const id of ids) prospects._epProsAdded.add(id);
  if (await change(pressed, { add: ids }, 'Add failed', { title })) return;
  for (const id of ids) prospects._epProsAdded.delete(id);
}

export async function _epProspectAdd(id: string, pressed: Pressed = null): Promise<void> {
  await add(pressed, [id], 'Added to prospects');
}

export async function _epProspectAddNear(pressed: HTMLButtonElement): Promise<void> {
  const ids = [...document.querySelectorAll<HTMLInputElement>('.ep-near-cb:checked')].flatMap(({ dataset }) => dataset['id'] ?? []);
  if (!ids.length) return void showToast({ kind: 'warning', title: 'Check contacts first' });
  await add(pressed, ids, `Added ${ids.length} to prospects`);
}

/** Those of partners, who stand on no list of companies. */
export async function _epProspectAddAll(ids: string[]): Promise<void> {
  await add(null, ids, `Added ${ids.length} to prospects`);
}

/** For who was taken off by a slip: on the list again, with an invite that waits. */
async function inviteAgain(id: string): Promise<void> {
  const sequenceId = prospects._epProsState?.seq ?? '';
  const answer = await tried(null, 'Could not bring them back', changeProspects, { recordId: openEvent(), add: [id], remove: [] });
  if (!answer) return;
  const invited = await ask(enrollContacts, { contactIds: [id], sequenceId, force: true });
  const isInvited = 'enrolled' in invited && invited.enrolled;
  if (!isInvited) showToast({ kind: 'warning', title: 'Back on the list, without an invite', msg: 'Press Enroll list to invite them.' });
  await _epProsRerender();
}

export async function _epProspectRemove(id: string): Promise<void> {
  const answer = await tried(null, 'Remove failed', changeProspects, { recordId: openEvent(), add: [], remove: [id] });
  if (!answer) return;
  prospects._epProsAdded.delete(id);
  const said = { kind: 'success', title: 'Removed', msg: 'Their pending invite was cancelled too — nothing will send.' } as const;
  if (answer.cancelledSends) offerUndo(said, () => inviteAgain(id));
  await _epProsRerender();
}

export async function _epProspectEnrollAll(pressed: HTMLButtonElement): Promise<void> {
  const { recId = '', uninvited = [], seq = '', isUp = false } = prospects._epProsState ?? {};
  if (!uninvited.length) return void showToast({ kind: 'info', title: 'Everyone is already invited' });
  if (!seq && !isUp) {
    const msg = 'Publishing mints the Invites sequence this button enrolls into.';
    return void showToast({ kind: 'warning', title: 'Publish the page first', msg });
  }
  pressed.disabled = true;
  const answer = await invitesOf(recId, seq)
    .then((sequenceId) => ask(enrollContacts, { contactIds: uninvited, sequenceId, force: true }))
    .catch((error: unknown) => ({ error: error instanceof Error ? error.message : String(error) }));
  if ('error' in answer && answer.error) {
    pressed.disabled = false;
    return void showToast({ kind: 'error', title: 'Enroll failed', msg: answer.error });
  }
  const { enrolled = 0, blocked = 0 } = answer as { enrolled?: number; blocked?: number };
  const held = blocked > 0 ? `${blocked} blocked (opt-out/bounced or call booked).` : '';
  if (enrolled > 0) {
    const msg = ['Enrolled in the Invites sequence.', paceWords(enrolled), held].filter(Boolean).join(' ');
    showToast({ kind: 'success', title: `Invited ${counted(enrolled, 'prospect')}`, msg });
  } else showToast({ kind: 'warning', title: 'No one enrolled', msg: held || 'Nothing to do.' });
  await _epProsRerender();
  await on._zvCardRefresh(['event_emails']);
}

const aboutReset =
  'Reset the invite history for this event? Pending invite sends are cancelled, every status returns to Prospect, and Enroll list can send to everyone again. Sent mail stays on record. (To change the email itself, delete the event’s sequences and republish FIRST — re-enrolling sends the current template.)';

export async function _epProspectResetInvites(pressed: HTMLButtonElement): Promise<void> {
  if (!(await agree(aboutReset, 'Reset'))) return;
  const answer = await tried(pressed, 'Reset failed', resetProspects, { recordId: openEvent() }, 'reset failed');
  if (!answer) return;
  const { contacts = 0, cancelled = 0 } = answer;
  const msg = `${counted(contacts, 'contact')} back to Prospect · ${counted(cancelled, 'pending send')} cancelled.`;
  showToast({ kind: 'success', title: 'Invite history reset', msg });
  await _epProsRerender();
  await on._zvCardRefresh(['event_emails']);
}

const aboutClear =
  'Clear the entire prospect list for this event? Removed people are blocked from auto re-adding (lift the block with “Allow re-adds”). Anyone already enrolled keeps their sequence.';

export async function _epProspectClearAll(pressed: HTMLButtonElement): Promise<void> {
  if (!(await agree(aboutClear, 'Clear'))) return;
  const msg = 'Re-add anytime — search, area, spreadsheet, or ↺ Allow re-adds to let linked lists refill it.';
  prospects._epProsAdded.clear();
  await change(pressed, { clearAll: true }, 'Clear failed', { title: 'Prospect list cleared', msg }, 'clear failed');
}

export async function _epProspectResetRemoved(pressed: HTMLButtonElement): Promise<void> {
  const msg = 'Linked lists and finders can bring removed contacts back now.';
  await change(pressed, { resetRemoved: true }, 'Reset failed', { title: 'Re-adds allowed', msg }, 'reset failed');
}

async function link(pressed: Pressed, toId: string, action: 'link' | 'unlink', failed: string): Promise<boolean> {
  const type = (prospects._epProsState?.etype || 'event') as Table;
  return (await tried(pressed, failed, linkRecords, { type, fromId: openEvent(), toId, action })) !== null;
}

export async function _epListLink(listId: string, pressed: HTMLButtonElement): Promise<void> {
  if (!(await link(pressed, listId, 'link', 'Link failed'))) return;
  const list = await ask(listMembers, { recordId: listId });
  const none = list.ok ? onlyAccounts(list) : '';
  const name = none && { actionLabel: 'Name them now', onclickJs: call('_epAttendList', listId), duration: timeToAnswer };
  showToast({ kind: 'success', title: 'List linked', msg: none || 'Its members sync in as prospects on every load.', ...name });
  prospects.pickers.delete('epListPickBox');
  await _epProsRerender();
}

export async function _epListUnlink(listId: string): Promise<void> {
  const msg = 'Already-synced prospects stay — clear them from the list above if needed.';
  if (!(await link(null, listId, 'unlink', 'Unlink failed'))) return;
  showToast({ kind: 'success', title: 'List unlinked', msg });
  await _epProsRerender();
}

export async function _epWantedResolve(key: string, contactId: string, pressed: HTMLButtonElement): Promise<void> {
  const done = { title: 'Added as prospect', msg: 'The to-find row is cleared.' };
  await change(pressed, { add: [contactId], removeWanted: [key] }, 'Add failed', done);
}

export async function _epWantedRemove(key: string): Promise<void> {
  await change(null, { removeWanted: [key] }, 'Remove failed', undefined, 'remove failed');
}

export async function _epWantedClearAll(pressed: HTMLButtonElement): Promise<void> {
  if (await agree('Clear every to-find row for this event?', 'Clear'))
    await change(pressed, { clearWanted: true }, 'Clear failed', { title: 'To-find list cleared' }, 'clear failed');
}
