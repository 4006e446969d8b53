import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { counted } from '#core/shared/counted.ts';
import { tidyLog, undoRun } from '../shared/tidy.ts';

export async function _zvTidyUndo(id: string): Promise<void> {
  const answer = await ask(undoRun, { id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not undo', msg: answer.error || 'could not undo' });
  on.dismissToast('zvTidy');
  const { length } = answer.failed;
  const msg = length
    ? `${length} had moved again since and were left alone.`
    : 'Everything is where it was, and the documents they made are gone.';
  on.showToast({ kind: answer.restored ? 'success' : 'warning', title: `Put back ${counted(answer.restored, 'file')}`, msg });
  await Promise.all([on._zvFilesReload(), document.getElementById('zvTidyBody') && on._zvTidyLogLoad()]);
}

const toldUntil = 'zovira_tidy_told';

/** Tells what the rules filed since the user was last told, in whichever window asks first. */
export async function _zvTidyAutoPoll(): Promise<void> {
  const answer = await ask(tidyLog, {});
  const runs = answer.ok ? answer.runs.filter(({ auto, undone, at }) => auto && !undone && at > (kept(toldUntil) ?? '')) : [];
  const [newest] = runs;
  if (!newest) return;
  keep(toldUntil, newest.at);
  const moves = runs.flatMap(({ what }) => what).map(({ name, to }) => `${name} → ${to}`);
  const action =
    runs.length > 1
      ? { actionLabel: 'Show', onclickJs: call('_zvTidyOpen') }
      : { actionLabel: 'Undo', onclickJs: call('_zvTidyUndo', newest.id) };
  on.showToast({
    id: 'zvTidy',
    kind: 'info',
    title: `Your rules filed ${counted(moves.length, 'file')}`,
    msg: moves.slice(0, 3).join(', '),
    persistent: true,
    ...action,
  });
}
