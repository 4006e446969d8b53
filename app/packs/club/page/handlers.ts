import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import type { Refused } from '#core/shared/route.ts';
import {
  addRacers,
  assignPayment,
  changeEntry,
  duesBoard,
  mailGroups,
  makePractices,
  markPaid,
  memberDues,
  saveRollCall,
  seriesPlan,
  syncGroups,
  venmoScan,
  type Assigned,
  type Assignment,
  type RollCall,
} from '../shared/club.ts';
import {
  _boardMembers,
  drawBoard,
  drawGroups,
  drawMember,
  drawRacers,
  drawRoll,
  drawSeries,
  money,
  payForm,
  payments,
  ticks,
} from './cards.ts';

const trouble = (title: string, { error }: Refused): void => void showToast({ kind: 'error', title, msg: error });
const place = (marker: string, id: string): HTMLElement | null => document.querySelector(`[data-${marker}="${CSS.escape(id)}"]`);

function redraw(marker: string, id: string, drawn: Html): void {
  const card = place(marker, id);
  if (card) card.outerHTML = drawn.text;
}

/** Does the work while the button says so; a failure gives the button back. */
async function busy<Answer extends { ok: boolean }>(
  pressed: HTMLButtonElement,
  words: string,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const before = pressed.textContent;
  Object.assign(pressed, { disabled: true, textContent: words });
  const answer = await work();
  if (!answer.ok) Object.assign(pressed, { disabled: false, textContent: before });
  return answer;
}

export function _clubRedraw(pressed: HTMLElement): void {
  const key = pressed.closest<HTMLElement>('[data-edkey]')?.dataset['edkey'];
  if (key) void on._zvCardRefresh([key]);
}

const pickedFor = (paymentId: string): string[] =>
  [...(place('clubpick', paymentId)?.querySelector('select')?.selectedOptions ?? [])].map(({ value }) => value);

/** While riders are picked for a payment, what changes elsewhere leaves the board as it is. */
export function _clubPick(paymentId: string): void {
  place('clubpick', paymentId)?.classList.toggle('editing', pickedFor(paymentId).length > 0);
}

/** Draws the board as it is now. What is picked for other payments stays. */
async function redrawBoard(seasonId: string): Promise<void> {
  const answer = await ask(duesBoard, { id: seasonId });
  if (!answer.ok) return;
  const picked = answer.needs.map(({ id }) => ({ id, riders: pickedFor(id) }));
  redraw('clubdues', seasonId, drawBoard(answer));
  for (const { id, riders } of picked) {
    for (const option of place('clubpick', id)?.querySelectorAll('option') ?? []) option.selected = riders.includes(option.value);
    _clubPick(id);
  }
}

export async function _clubVenmo(seasonId: string, pressed: HTMLButtonElement): Promise<void> {
  const answer = await busy(pressed, 'Checking…', () => ask(venmoScan, {}));
  if (!answer.ok) return trouble('Venmo', answer);
  const { looked, filed, matched, needs } = answer;
  const none = looked ? 'Nothing new since the last check.' : 'No Venmo payment emails in the synced mail yet.';
  showToast({ kind: 'success', title: 'Venmo checked', msg: filed ? `${matched} matched${needs ? `, ${needs} need a match` : ''}` : none });
  await redrawBoard(seasonId);
}

/** The second half of a double press finds nothing to press. */
async function settle(sent: Assignment): Promise<Assigned | Refused> {
  const picker = place('clubpick', sent.paymentId);
  if (picker) picker.inert = true;
  const answer = await ask(assignPayment, sent);
  if (picker) picker.inert = false;
  return answer;
}

export async function _clubAssign(seasonId: string, paymentId: string): Promise<void> {
  const memberIds = pickedFor(paymentId);
  if (!memberIds.length) return trouble('Assign', { ok: false, error: 'Pick the member this payment is for.' });
  const answer = await settle({ paymentId, memberIds });
  if (!answer.ok) return trouble('Assign', answer);
  const parts = 'assigned' in answer ? answer.assigned.map(({ name, amount }) => `${name} ${money(amount)}`) : [];
  showToast({ kind: 'success', title: 'Payment assigned', msg: parts.join(', ') });
  await redrawBoard(seasonId);
}

export async function _clubNotDues(seasonId: string, paymentId: string): Promise<void> {
  const answer = await settle({ paymentId, notDues: true });
  if (!answer.ok) return trouble('Assign', answer);
  await redrawBoard(seasonId);
}

/** Opens the form under the control's row, or closes it. */
function toggleForm(memberId: string, balance: number, back: string, pressed: HTMLElement): void {
  const open = place('clubpay', memberId);
  if (open) {
    payments.delete(memberId);
    open.remove();
    // What came in while the form was open shows now.
    return _clubRedraw(pressed);
  }
  const line = pressed.closest('.li') ?? pressed;
  line.insertAdjacentHTML('afterend', payForm(memberId, back, { amount: balance ? String(balance) : '' })!.text);
  place('clubpay', memberId)?.querySelector('input')?.focus();
}

export function _clubPaidFromBoard(seasonId: string, memberId: string, pressed: HTMLElement): void {
  toggleForm(memberId, _boardMembers[seasonId]?.find(({ id }) => id === memberId)?.balance ?? 0, seasonId, pressed);
}

export function _clubMemberPay(memberId: string, pressed: HTMLElement): void {
  toggleForm(memberId, Number(place('clubmember', memberId)?.dataset['clubbal']) || 0, '', pressed);
}

const typedIn = (form: HTMLFormElement): { [field: string]: string } =>
  Object.fromEntries([...new FormData(form)].map(([key, value]) => [key, String(value)]));

export function _clubPayTyped(memberId: string, form: HTMLFormElement): void {
  payments.set(memberId, typedIn(form));
}

export function _clubPaySubmit(memberId: string, seasonId: string, submit: SubmitEvent): Promise<void> {
  submit.preventDefault();
  return _clubPaySave(memberId, seasonId, submit.submitter as HTMLButtonElement);
}

export async function _clubPaySave(memberId: string, seasonId: string, pressed: HTMLButtonElement): Promise<void> {
  const typed = typedIn(pressed.closest('form')!);
  const answer = await busy(pressed, 'Saving…', () => ask(markPaid, { memberId, ...typed }));
  if (!answer.ok) return trouble('Mark paid', answer);
  payments.delete(memberId);
  const { payment, dues } = answer;
  showToast({ kind: 'success', title: 'Payment recorded', msg: `${money(payment.amount)} · ${payment.method} · ${dues.status}` });
  if (seasonId) return redrawBoard(seasonId);
  const member = await ask(memberDues, { id: memberId });
  if (member.ok) redraw('clubmember', memberId, drawMember(member));
}

export async function _clubGroups(seasonId: string, pressed: HTMLButtonElement): Promise<void> {
  const answer = await busy(pressed, 'Working…', () => ask(syncGroups, { seasonId }));
  if (!answer.ok) return trouble('Email groups', answer);
  const now = await ask(mailGroups, { seasonId });
  redraw('clubgroups', seasonId, drawGroups(seasonId, now.ok ? now.groups : [], answer.lists));
}

export async function _clubMakePractices(seriesId: string, pressed: HTMLButtonElement): Promise<void> {
  const answer = await busy(pressed, 'Making…', () => ask(makePractices, { id: seriesId }));
  if (!answer.ok) return trouble('Practices', answer);
  showToast({ kind: 'success', title: `${answer.made} ${answer.made === 1 ? 'practice' : 'practices'} made` });
  const plan = await ask(seriesPlan, { id: seriesId });
  if (plan.ok) redraw('clubseries', seriesId, drawSeries(plan));
}

/** Opens the list of a group, filled with who belongs to it now. */
export async function _clubGroupOpen(seasonId: string, key: string): Promise<void> {
  const answer = await ask(syncGroups, { seasonId });
  if (!answer.ok) return trouble('Email groups', answer);
  const list = answer.lists.find((one) => one.key === key);
  if (list) await on._openEntityPage(list.type, list.id);
}

function ticked(practiceId: string): string[] {
  const boxes = place('clubroll', practiceId)?.querySelectorAll<HTMLElement>('[data-clubrc]:checked') ?? [];
  return [...boxes].map(({ dataset }) => dataset['clubrc'] ?? '');
}

export function _clubRollTick(practiceId: string): void {
  const card = place('clubroll', practiceId);
  if (!card) return;
  card.dataset['dirty'] = '1';
  ticks.set(practiceId, new Set(ticked(practiceId)));
  // What changes meanwhile waits, or leaves this card as it is, until the ticks are saved.
  card.classList.add('editing');
  const count = card.querySelector('[data-clubhere]');
  if (count) count.textContent = String(card.querySelector('.club-roll')?.querySelectorAll(':checked').length ?? 0);
}

function showRoll(practiceId: string, answer: RollCall | Refused): answer is RollCall {
  if (answer.ok) ticks.delete(practiceId);
  if (answer.ok) redraw('clubroll', practiceId, drawRoll(answer));
  else trouble('Practice', answer);
  return answer.ok;
}

export async function _clubRollSave(practiceId: string): Promise<void> {
  const answer = await ask(saveRollCall, { id: practiceId, attended: ticked(practiceId) });
  if (showRoll(practiceId, answer)) showToast({ kind: 'success', title: 'Roll call saved' });
}

export async function _clubRollStatus(practiceId: string, status: string): Promise<void> {
  const isChanged = place('clubroll', practiceId)?.dataset['dirty'] === '1';
  const answer = await ask(saveRollCall, { id: practiceId, status, ...(isChanged && { attended: ticked(practiceId) }) });
  if (!showRoll(practiceId, answer)) return;
  const msg = status === 'Cancelled' ? 'Email the families from the season’s email groups.' : '';
  showToast({ kind: 'success', title: `Practice ${status.toLowerCase()}`, msg });
}

export async function _clubAddRacers(raceId: string, memberId: string): Promise<void> {
  const answer = await ask(addRacers, { id: raceId, ...(memberId && { memberIds: [memberId] }) });
  if (!answer.ok) return trouble('Racers', answer);
  redraw('clubracers', raceId, drawRacers(answer));
}

export async function _clubEntry(entryId: string, key: string, input: HTMLInputElement): Promise<void> {
  const isMark = input.type === 'checkbox';
  const answer = await ask(changeEntry, { id: entryId, patch: { [key]: isMark ? input.checked : input.value } });
  if (answer.ok) return;
  if (isMark) input.checked = !input.checked;
  trouble('Racers', answer);
}
