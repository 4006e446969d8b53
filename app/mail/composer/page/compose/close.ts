/** How a mail's time in the composer ends: saved, thrown away or drawn over. */
import { rememberFocus } from '#core/page/focus-again.ts';
import { on } from '#core/page/handlers.ts';
import { composer, type Writing } from '../state.ts';
import { _mailArrived } from './arriving.ts';
import { dropDraft, holdsWork, saveAloud, wasAddressed, wayBack } from './drafts.ts';
import { bringForward, leaveHost } from './host.ts';

let focusAgain: ((within: Document) => unknown) | undefined;

/** Once the composer closes, the focus goes back to where it is now. */
export function noteFocus(): void {
  focusAgain = rememberFocus();
}

function close(writing: Writing): void {
  if (composer.writing !== writing) return;
  leaveHost(writing);
  if (on._zvComposeFrame) on._zvComposeSoloClose();
  else if (document.activeElement === document.body) focusAgain?.(document);
}

/**
 * Saves what was written and closes; `isWanted` when the user asked for the mail to be kept as it stands. False when it could
 * not be saved: the composer stays open then.
 */
export async function _inboxComposeClose(isWanted = false): Promise<boolean> {
  const { writing } = composer;
  if (!writing) return true;
  await _mailArrived(writing.editor);
  if (composer.writing !== writing) return true;
  if (holdsWork(writing, { signed: isWanted || wasAddressed(writing) })) {
    if (!(await saveAloud(writing))) {
      bringForward(writing);
      return false;
    }
  } else if (on._mailDraftId === writing.newId && !on._mailJustSent) {
    // What a pause in typing saved has been taken out again since.
    await dropDraft(writing);
  }
  close(writing);
  return true;
}

export async function _mailComposeDiscard(): Promise<void> {
  const { writing } = composer;
  const offerBack = writing && wayBack(writing);
  if (!writing || !(await dropDraft(writing))) return;
  close(writing);
  offerBack?.();
}

/** A pane that held the composer shows another message now. */
export function closeIfDrawnOver(): void {
  const { writing } = composer;
  if (!writing || writing.view.isConnected) return;
  if (holdsWork(writing)) void _inboxComposeClose();
  else close(writing);
}
