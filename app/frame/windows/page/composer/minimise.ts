import { on } from '#core/page/handlers.ts';
import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { _zvDockAdd, _zvDockRemove } from '../shelf/shelf.ts';

const hiddenDrawer = 'compose-live';

function typed(id: string): string {
  return document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
}

const bodyOf = (drawer: HTMLElement): HTMLElement | null => drawer.querySelector('[contenteditable=true]');

function composerLabel(): string {
  const to = typed('inbCmpTo2');
  return typed('inbCmpSubj2').trim() || firstAddress(to) || to.split(',', 1)[0]?.trim() || 'Draft';
}

/** Where the caret stood in the mail that waits. */
let caret: Range | undefined;

/** Hides the composer's drawer as it stands: every field, file and the caret wait in it. The keyboard goes on at its pill. */
export function _composeMinimize(): void {
  const drawer = document.getElementById('inbComposeOverlay');
  if (!drawer) return;
  const selection = getSelection();
  caret = selection?.rangeCount && bodyOf(drawer)?.contains(selection.anchorNode) ? selection.getRangeAt(0).cloneRange() : undefined;
  drawer.hidden = true;
  _zvDockAdd(hiddenDrawer, 'pencil', composerLabel(), _composeRestore);
  document.querySelector<HTMLElement>(`#zvDock [data-pill="${hiddenDrawer}"]`)?.focus();
}

export function _composeRestore(): void {
  const drawer = document.getElementById('inbComposeOverlay');
  _zvDockRemove(hiddenDrawer);
  if (!drawer) return;
  drawer.hidden = false;
  bodyOf(drawer)?.focus();
  if (!caret) return;
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(caret);
}

/** A reply is written in a pane that is drawn again as the user moves on, so its draft is saved and waits on the shelf. */
export async function _composeMinimizeInline(): Promise<void> {
  const label = composerLabel();
  // A draft that was only looked at is not saved again, and waits all the same.
  const opened = on._mailCtx?.draftId;
  const id = (await on._mailDraftAutosave()) || opened;
  if (!(await on._inboxComposeClose(true))) return;
  if (id) _zvDockAdd(`draft-${id}`, 'pencil', label, () => _zvDockOpenDraft(id));
  else showToast({ kind: 'info', title: 'Nothing to keep', msg: 'The draft was empty, so there is nothing to dock.' });
}

/** Opens a draft from the shelf; false when it can't be reached now. */
export async function _zvDockOpenDraft(id: string): Promise<boolean> {
  const answer = await ask(autoDrafts, {});
  if (!('drafts' in answer)) {
    showToast({ kind: 'error', title: 'Could not open the draft' });
    return false;
  }
  const pending = answer.drafts.filter(({ status }) => status === 'pending');
  on._inboxDraftsCache = pending;
  if (pending.some((draft) => String(draft.id) === String(id))) await on._inboxOpenDraft(id);
  else showToast({ kind: 'info', title: 'Draft not found', msg: 'It may have been sent or deleted — check the Drafts tab.' });
  return true;
}
