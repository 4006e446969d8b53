import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { changeMembers, type MemberChange } from '../../shared/member-routes.ts';
import { search } from './state.ts';

/** Draws the card anew in its place: the page, its lists and what was searched for stay as they are. */
export async function _lmRerender(): Promise<void> {
  const card = (): HTMLElement | null => document.querySelector('.card[data-edkey=list_members]');
  const scrolled = [...(card()?.querySelectorAll('*') ?? [])].map(({ scrollTop }) => scrollTop);
  await on._zvCardRefresh(['list_members']);
  for (const [at, one] of card()?.querySelectorAll('*').entries() ?? []) if (scrolled[at]) one.scrollTop = scrolled[at];
}

/** Changes who is on the list that is open; throws why that was refused. */
export async function _lmMutate(change: Omit<Partial<MemberChange>, 'recordId'>): Promise<void> {
  const answer = await ask(changeMembers, { recordId: search._lmState?.recId ?? '', add: [], remove: [], ...change });
  if (!answer.ok) throw new Error(answer.error || 'save failed');
}

type Toast = Parameters<typeof showToast>[0];

/** Makes a change by a control that rests meanwhile. What fails changes nothing, and says why. */
export async function changeBy(
  control: HTMLButtonElement | null,
  change: Parameters<typeof _lmMutate>[0],
  done: Toast | (() => void),
  failed = 'Add failed',
): Promise<boolean> {
  if (control) control.disabled = true;
  try {
    await _lmMutate(change);
  } catch (error) {
    if (control) control.disabled = false;
    showToast({ kind: 'error', title: failed, msg: (error as Error).message });
    return false;
  }
  if (typeof done === 'function') done();
  else showToast(done);
  await _lmRerender();
  return true;
}

const clearMembers =
  'Clear every member from this list? The contacts themselves are untouched; linked events keep their own prospect lists until you clear those too.';

export async function _lmClearAll(pressed: HTMLButtonElement): Promise<void> {
  if (!(await agree(clearMembers, 'Clear'))) return;
  search._lmAdded.clear();
  await changeBy(pressed, { clearAll: true }, { kind: 'success', title: 'List cleared' }, 'Clear failed');
}

export async function _lmWantedClearAll(pressed: HTMLButtonElement): Promise<void> {
  if (await agree('Clear every to-find row for this list?', 'Clear'))
    await changeBy(pressed, { clearWanted: true }, { kind: 'success', title: 'To-find cleared' }, 'Clear failed');
}

/** Puts the person on the list who was looked for. */
export async function _lmWantedResolve(key: string, contactId: string, pressed: HTMLButtonElement | null = null): Promise<void> {
  const done = { kind: 'success', title: 'Added to the list', msg: 'The to-find row is cleared.' } as const;
  search._lmAdded.add(contactId);
  if (!(await changeBy(pressed, { add: [contactId], removeWanted: [key] }, done))) search._lmAdded.delete(contactId);
}

export async function _lmWantedDrop(key: string, pressed: HTMLButtonElement): Promise<void> {
  const done: Toast = { kind: 'success', title: 'Taken off' };
  await takeOff(key, () => changeBy(pressed, { removeWanted: [key] }, done, 'Could not take it off'));
}

export async function _lmRemove(id: string, pressed: HTMLButtonElement): Promise<void> {
  search._lmAdded.delete(id);
  const recordId = search._lmState?.recId ?? '';
  async function putBack(): Promise<void> {
    const answer = await ask(changeMembers, { recordId, add: [id], remove: [] });
    if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not put them back', msg: answer.error });
    await _lmRerender();
  }
  const sayDone = (): void => offerUndo({ kind: 'success', title: 'Taken off the list' }, putBack, 'list-member-off');
  await takeOff(id, () => changeBy(pressed, { remove: [id] }, sayDone, 'Could not take them off'));
}
