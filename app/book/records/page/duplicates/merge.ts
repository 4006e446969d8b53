import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast, type ToastOptions } from '#core/page/toast.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { type DuplicateGroup, dupesMerge } from '../../shared/duplicates.ts';
import { _dupesScan, leaveOut, shownGroups } from './page.ts';
import { _dupesErrLog, _dupesState } from './state.ts';

interface Merged {
  ok: true;
  merged: number;
  repointed: number;
  errors: string[];
}

/** Letters, digits, `_` and `-` alone go into the call of a button. */
const plain = (id: string): string => id.replace(/[^\w-]/g, '');

function openKeeper(keepId: string): Partial<ToastOptions> {
  if (!plain(keepId)) return {};
  return { actionLabel: 'Open the record ↗', onclickJs: call('_edGoRecordFor', plain(_dupesState.type || 'contact'), plain(keepId), '') };
}

function tell(keepId: string, { merged, repointed, errors }: Merged): void {
  const done = `${counted(merged, 'record')} folded in, ${counted(repointed, 'reference')} re-pointed`;
  if (!errors.length) return void showToast({ kind: 'success', title: 'Merged', msg: done, duration: 7000, ...openKeeper(keepId) });
  const msg = `${counted(errors.length, 'reference')} did not move, so the duplicates are still on file. Merge again to finish.`;
  showToast({
    kind: 'warning',
    title: 'The merge is not finished',
    msg,
    duration: 9000,
    actionLabel: 'What failed?',
    onclickJs: call('_dupesShowErrors'),
  });
}

/** Folds records into the one that stays. What can't be merged is told, also when all else is quiet. */
export async function _dupesDoMerge(
  keepId: string,
  mergeIds: string[],
  quiet = false,
  type: string = _dupesState.type,
): Promise<Merged | undefined> {
  const answer = await ask(dupesMerge, { type: tableName(type), keepId, mergeIds });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Merge failed', msg: answer.error });
    return undefined;
  }
  const { merged = 0, repointed = 0, errors = [], errorTop = [] } = answer;
  const done: Merged = { ok: true, merged, repointed, errors: errors.length ? errors : errorTop };
  if (done.errors.length) {
    _dupesErrLog.push({ keepId, ids: [...mergeIds], errors: [...done.errors] });
    console.warn(`[merge] ${keepId} — ${done.errors.length} reference update(s) failed:`, done.errors);
  }
  if (!done.errors.length) {
    on._pruneRecentlyViewed(type, mergeIds);
    if (type === _dupesState.type) leaveOut(mergeIds);
  }
  if (!quiet) tell(keepId, done);
  return done;
}

/** The footer says what is done meanwhile. */
function saying<Done>(what: string, work: Promise<Done>): Promise<Done> {
  on._busyBegin(what);
  return work.finally(on._busyEnd);
}

async function showMerged(): Promise<void> {
  await _dupesScan();
  await _dupesRefreshGrids();
}

/** Whom the user keeps of a group, and whom they ticked to go into that one. */
function choiceOf({ suggestId }: DuplicateGroup, g: number): { keepId: string; ids: string[] } {
  const keepId = document.querySelector<HTMLInputElement>(`[name=dupKeep_${g}]:checked`)?.value ?? suggestId;
  const ticked = [...document.querySelectorAll<HTMLInputElement>(`.dupInc_${g}:checked`)].map(({ value }) => value);
  return { keepId, ids: ticked.filter((id) => id !== keepId) };
}

/** Merges what the user ticked in a group into the record that they keep, after asking. */
export async function _dupesMergeGroup(g: number): Promise<void> {
  const group = _dupesState.groups[g];
  if (!group) return;
  const { keepId, ids } = choiceOf(group, g);
  if (!ids.length)
    return void showToast({ kind: 'error', title: 'Nothing to merge', msg: 'Check at least one duplicate other than the keeper.' });
  const lines = [
    `The keeper record stays; ${counted(ids.length, 'duplicate')} will be folded into it and deleted.`,
    'All emails, tasks, notes, deals and links move to the keeper. This cannot be undone.',
  ];
  if (!(await showConfirm(`Merge ${grouped(ids.length)} into 1?`, lines, `Merge ${grouped(ids.length)}`))) return;
  if (await saying('Merging…', _dupesDoMerge(keepId, ids))) await showMerged();
}

interface Tally {
  done: number;
  failed: number;
  folded: number;
  repointed: number;
  leftover: number;
}

/** One group after the other. */
async function mergeEach(type: string, choices: readonly ReturnType<typeof choiceOf>[]): Promise<Tally> {
  const tally: Tally = { done: 0, failed: 0, folded: 0, repointed: 0, leftover: 0 };
  for (const [at, { keepId, ids }] of choices.entries()) {
    if (!ids.length) continue;
    const what = `Merging ${grouped(at + 1)} of ${counted(choices.length, 'group')}…`;
    const merged = await saying(what, _dupesDoMerge(keepId, ids, true, type));
    if (!merged) tally.failed++;
    else if (!merged.errors.length) tally.done++;
    tally.folded += merged?.merged ?? 0;
    tally.repointed += merged?.repointed ?? 0;
    tally.leftover += merged?.errors.length ?? 0;
  }
  return tally;
}

function report(groups: number, { done, failed, folded, repointed, leftover }: Tally): ToastOptions {
  const [kind, title] = failed
    ? (['error', 'Merge finished with failures'] as const)
    : leftover
      ? (['warning', 'Not every merge is finished'] as const)
      : (['success', 'Merge complete'] as const);
  const parts = [
    `${done} of ${counted(groups, 'group')} merged`,
    `${counted(folded, 'record')} folded in`,
    `${counted(repointed, 'reference')} re-pointed`,
    leftover > 0 && `${counted(leftover, 'reference')} did not move: their duplicates stay until you merge again`,
    failed > 0 && `${counted(failed, 'group')} failed outright`,
  ];
  return {
    kind,
    title,
    msg: `${parts.filter(Boolean).join(' · ')}.`,
    ...(failed + leftover > 0 && { duration: 12_000 }),
    ...(leftover > 0 && { actionLabel: 'What did not move?', onclickJs: call('_dupesShowErrors') }),
  };
}

/** Merges every group that shows, as it is ticked there, after asking, and reports once. */
export async function _dupesMergeAll(): Promise<void> {
  // The user may look at another type meanwhile.
  const { type } = _dupesState;
  const choices = shownGroups().map(choiceOf);
  const { length: groups } = choices;
  if (!groups) return;
  const total = choices.reduce((sum, { ids }) => sum + ids.length, 0);
  const lines = [
    `Each group keeps the record marked there (the most complete one, unless you chose another); ${counted(total, 'duplicate')} will be merged and deleted.`,
    'This cannot be undone.',
  ];
  if (!(await showConfirm(`Merge all ${counted(groups, 'group')}?`, lines, `Merge ${grouped(total)}`))) return;
  _dupesErrLog.length = 0;
  const tally = await mergeEach(type, choices);
  showToast(report(groups, tally));
  await showMerged();
}

/** Reads the list of the merged type again. */
export async function _dupesRefreshGrids(): Promise<void> {
  const { type } = _dupesState;
  if (type === 'contact') await on.loadAllContacts();
  else if (type === 'company') await on.loadContacts();
  else if (type === 'lead' && shownPanel() === 'custom:lead') await on.goCustomEntity('lead');
}
