import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { textOf } from '../../shared/note.ts';
import { evaluateMeeting } from '../../shared/note-routes.ts';
import { _ceNotesCache } from '../card/cache.ts';

const readAtOnce = 100_000;

function showNew(): unknown {
  return on._entityDetailState && on._entityDetailRefresh();
}

/** Has a meeting evaluated. That can last minutes: the button says so, and comes back when it fails. */
export async function _noteEvaluateMeeting(
  noteId: string,
  button?: HTMLButtonElement | null,
  done?: (answer: { ok: true }) => unknown,
): Promise<void> {
  if (!noteId) return;
  const { length } = textOf(_ceNotesCache[noteId] ?? {});
  const isLong = length > readAtOnce;
  const before = button?.innerHTML ?? '';
  if (button) {
    button.disabled = true;
    button.textContent = isLong ? 'Reading in passes…' : 'Evaluating…';
  }
  if (isLong) {
    const msg = `${length.toLocaleString()} characters — reading it in passes and merging. This takes a minute or two.`;
    on.showToast({ kind: 'info', title: 'Long transcript', msg });
  }
  const answer = await ask(evaluateMeeting, { noteId });
  if (answer.ok) {
    on.showToast({ kind: 'success', title: 'Meeting evaluated' });
    await (done ? done(answer) : showNew());
    return;
  }
  on.showToast({ kind: 'error', title: 'Evaluation failed', msg: answer.error });
  if (!button) return;
  button.disabled = false;
  button.innerHTML = before;
}
