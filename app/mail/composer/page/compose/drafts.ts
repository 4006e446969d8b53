/** Nothing typed is lost: the open mail is saved after each pause in typing, before it is left, and when its window goes. */
import { ask } from '#core/page/ask.ts';
import { unblockPictures } from '#core/page/clean-html.ts';
import { say } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { dismissToast, showToast, type ToastOptions } from '#core/page/toast.ts';
import { discardDraft } from '#mail/inbox/shared/routes.ts';
import { type DraftToSave, readDraft, saveDraft, type WrittenDraft } from '../../shared/routes.ts';
import { byId } from '../editor/dom.ts';
import { _zvHtmlToPlain } from '../editor/plain.ts';
import { _zvComposeStyleHint, noteOf } from '../quote/island.ts';
import { composer, type DraftState, type Envelope, envelopeOf, inTurn, statusLine, type Writing } from '../state.ts';

const pauseMs = 2000;
/** After a save that failed: the server may be starting again, and nothing more be typed. */
const retryMs = 10_000;
const unsavedKey = 'zovira_unsaved_draft_';
/** The mail that was being written when this window's page went; it lasts for the next page. */
const leftKey = 'zovira_left_draft';
/** In the address of the composer's own window: the shell brings that back after a restart, and nothing else of it. */
const heldKey = 'zvdraft';
const notSaved = 'The draft could not be saved';

/** Whether there is anything to keep. A signature counts only where the user did more than open the composer. */
export function holdsWork(writing: Writing, { signed }: { signed?: boolean } = {}): boolean {
  if (on._mailJustSent || (!writing.saved && writing.opened && isAt(writing, writing.opened))) return false;
  const { editor } = writing;
  const { subject } = envelopeOf(writing);
  if (subject !== writing.begun.subject && subject.length >= 3) return true;
  const hasFiles = on._mailAtts.length > 0 || noteOf(editor).querySelector('img') !== null;
  return hasFiles || noteOf(editor, { signed }).textContent.trim().length >= 3;
}

/** Whether the user chose other recipients than it began with, or goes on with a draft. */
export function wasAddressed(writing: Writing): boolean {
  const recipients = ({ to, cc, bcc }: Envelope): string => [to, cc, bcc].join('\n');
  return writing.opened !== undefined || recipients(envelopeOf(writing)) !== recipients(writing.begun);
}

function draftOf(writing: Writing): WrittenDraft {
  const { editor, context, answers, style } = writing;
  return {
    ...envelopeOf(writing),
    body: _zvHtmlToPlain(noteOf(editor, { signed: true }).innerHTML),
    bodyHtml: unblockPictures(editor.innerHTML),
    companyId: context.companyId,
    recordId: context.recordId,
    answers,
    replyStyle: style,
    followUps: context.followUps,
  };
}

const holdsFilesOf = ({ files }: DraftState): boolean =>
  files.length === on._mailAtts.length && files.every((file, at) => file === on._mailAtts[at]);

const isAt = (writing: Writing, state: DraftState): boolean => holdsFilesOf(state) && state.text === JSON.stringify(draftOf(writing));

/** A draft that was only looked at stays as it was, and whose it was. */
export function rememberAsOpened(writing: Writing): void {
  writing.opened = { text: JSON.stringify(draftOf(writing)), files: [...on._mailAtts] };
}

/** What the server doesn't have yet; nothing when it has it all. */
function unsaved(writing: Writing): { draft: DraftToSave & { id: string }; state: DraftState } | undefined {
  const written = draftOf(writing);
  const state = { text: JSON.stringify(written), files: [...on._mailAtts] };
  const hasSameFiles = writing.saved !== undefined && holdsFilesOf(writing.saved);
  if (hasSameFiles && writing.saved?.text === state.text) return undefined;
  const which = { id: on._mailDraftId || writing.newId, isStored: on._mailDraftId !== '' };
  const save = { ...which, edition: `${writing.newId}.${Date.now()}`, after: writing.edition };
  return { draft: { ...written, ...save, ...(!hasSameFiles && { attachments: state.files }) }, state };
}

/** Notes the draft that the composer's own window holds; an empty id for none. */
export function noteInAddress(id: string): void {
  const address = new URL(location.href);
  if (!on._zvComposeFrame || (address.searchParams.get(heldKey) ?? '') === id) return;
  if (id) address.searchParams.set(heldKey, id);
  else address.searchParams.delete(heldKey);
  history.replaceState(history.state, '', address);
}

/** Saves until the server has what stands in the composer, in the writing's turn. False when it can't, which is said there. */
export async function saveInTurn(writing: Writing): Promise<boolean> {
  while (composer.writing === writing && !on._mailJustSent) {
    const change = unsaved(writing);
    if (!change) break;
    // The app may end before the answer comes.
    noteInAddress(change.draft.id);
    const answer = await ask(saveDraft, change.draft);
    if (composer.writing !== writing) return answer.ok;
    if (!answer.ok) {
      say(statusLine, `${notSaved}: ${answer.error}`, 'late');
      saveAfterPause(writing, retryMs);
      return false;
    }
    // Under another id the files are not there yet.
    writing.saved = answer.id === change.draft.id || change.draft.attachments ? change.state : { ...change.state, files: [] };
    on._mailDraftId = answer.id;
    writing.edition = change.draft.edition;
    noteInAddress(answer.id);
    on._inboxDraftsN = null;
    if (answer.isTwin) showToast({ kind: 'info', title: 'Also written on in another window', msg: 'Both versions are under Drafts.' });
  }
  if (byId(statusLine)?.textContent.startsWith(notSaved)) say(statusLine, '');
  _zvComposeStyleHint();
  return true;
}

function save(writing: Writing): Promise<boolean> {
  clearTimeout(writing.pause);
  return inTurn(writing, () => saveInTurn(writing));
}

export function saveAfterPause(writing: Writing, ms: number = pauseMs): void {
  clearTimeout(writing.pause);
  writing.pause = setTimeout(() => composer.writing === writing && holdsWork(writing) && void save(writing), ms);
}

/** The user turned to another window, or ends the app: nothing waits for a pause in typing any more. */
export function saveAtOnce(): void {
  const { writing } = composer;
  if (writing && holdsWork(writing)) void save(writing);
}

/** Saves and says how it went. */
export async function saveAloud(writing: Writing): Promise<boolean> {
  const isSaved = await save(writing);
  const id = 'draft-saved';
  if (!isSaved) showToast({ id, kind: 'error', title: notSaved, msg: 'Your text is still in the composer.' });
  else if (!on._mailJustSent) showToast({ id, kind: 'success', title: 'Draft saved', msg: 'Find it under Drafts in the Inbox.' });
  return isSaved;
}

/** Saves the open mail; gives its draft's id, or the empty text when nothing was saved. */
export async function _mailDraftAutosave(): Promise<string> {
  const { writing } = composer;
  return writing && holdsWork(writing, { signed: true }) && (await saveAloud(writing)) ? on._mailDraftId : '';
}

/** Removes the draft that the mail was saved into; false when it stays. */
export function dropDraft(writing: Writing): Promise<boolean> {
  clearTimeout(writing.pause);
  return inTurn(writing, async () => {
    const answer = on._mailDraftId && !on._mailJustSent ? await ask(discardDraft, { id: on._mailDraftId }) : undefined;
    if (answer && !answer.ok) say(statusLine, `The draft could not be discarded: ${answer.error}`, 'late');
    on._inboxDraftsN = null;
    return answer?.ok !== false;
  });
}

let discarded: DraftToSave | undefined;
const discardedToast = 'draft-saved';
/** A mail that has a window of its own closes it when it is discarded: the others offer it back, until one of them has taken it. */
const windows = new BroadcastChannel('zovira-discarded');
/** The same mail, for the next window that opens where no other is there to hear of it. */
const discardedKey = 'zovira_discarded_draft';

function offerDiscarded(draft: DraftToSave, more: ToastOptions = { title: 'Email discarded', duration: 9000 }): void {
  discarded = draft;
  const undo = { actionLabel: 'Undo', onclickJs: call('_mailBringBack') };
  showToast({ id: discardedToast, msg: draft.subject, ...undo, ...more });
}

windows.onmessage = ({ data }: MessageEvent<DraftToSave | null>) => {
  if (!data) return dismissToast(discardedToast);
  if (on._zvComposeFrame) return;
  keep(discardedKey, '');
  offerDiscarded(data);
};

function offerElsewhere(draft: DraftToSave): void {
  keepDraft(discardedKey, draft);
  windows.postMessage(draft);
}

/** Offers back what was discarded while no other window was open. */
function offerLeftDiscarded(): void {
  const left = !on._zvComposeFrame && kept(discardedKey);
  if (!left) return;
  keep(discardedKey, '');
  offerDiscarded(JSON.parse(left) as DraftToSave, { title: 'Email discarded', persistent: true });
}

/** Gives a way back to a mail that is about to be discarded; nothing for one that holds no work. */
export function wayBack(writing: Writing): (() => void) | undefined {
  if (!writing.opened && !holdsWork(writing)) return undefined;
  const draft = { ...draftOf(writing), attachments: [...on._mailAtts] };
  return () => (on._zvComposeFrame ? offerElsewhere(draft) : offerDiscarded(draft));
}

export async function _mailBringBack(): Promise<void> {
  windows.postMessage(null);
  dismissToast(discardedToast);
  const answer = discarded && (await ask(saveDraft, discarded));
  if (answer?.ok) await on._inboxOpenDraft(answer.id);
  else if (answer) showToast({ kind: 'error', title: notSaved, msg: answer.error });
}

/** The words first: the storage may have no room for the files. */
function keepDraft(key: string, draft: DraftToSave): void {
  keep(key, JSON.stringify({ ...draft, attachments: undefined }));
  if (draft.attachments) keep(key, JSON.stringify(draft));
}

/** A window that goes can't wait for the server. It leaves what is unsaved for the next window that is open. */
export function leaveUnsaved(): void {
  const { writing } = composer;
  if (!writing || !holdsWork(writing)) return;
  // One that is on its way out is not to be gone on with.
  const isLeaving = writing.view.querySelector<HTMLButtonElement>('#inbCmpSend2')?.disabled;
  if (!isLeaving) keep(leftKey, on._mailDraftId || writing.newId, 'sessionStorage');
  const draft = unsaved(writing)?.draft;
  if (!draft) return;
  keepDraft(unsavedKey + draft.id, draft);
}

/** Another window has left something; a pane of this one tells it of the mail that it held. */
export function hearOfLeft({ key, newValue }: StorageEvent): void {
  void (key === leftKey && newValue ? tellOfLeftDraft() : saveLeftDrafts());
}

/** Saves what closed windows left, one window at a time. Gives the ids under which it is kept now, by those that it had. */
export async function saveLeftDrafts(): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  for (const key of Object.keys(localStorage).filter((one) => one.startsWith(unsavedKey))) {
    await navigator.locks.request(key, async () => {
      const left = kept(key);
      const answer = left ? await ask(saveDraft, JSON.parse(left) as WrittenDraft) : undefined;
      if (!answer?.ok) return;
      ids.set(key.slice(unsavedKey.length), answer.id);
      if (kept(key) === left) localStorage.removeItem(key);
    });
  }
  return ids;
}

/**
 * A window that was loaded anew, as the one for new mail is each time, says where the mail went that stood in it; so does one
 * that held a pane with a mail.
 */
export async function tellOfLeftDraft(): Promise<void> {
  offerLeftDiscarded();
  const left = kept(leftKey, 'sessionStorage');
  const held = left || new URLSearchParams(location.search).get(heldKey);
  if (held) keep(leftKey, '', 'sessionStorage');
  const saved = await saveLeftDrafts();
  if (!held) return;
  // It may have been sent or discarded since, and what was written on then is a draft of its own.
  const id = saved.get(held) ?? held;
  if (!saved.has(held) && !(await ask(readDraft, { id })).ok) return;
  const title = 'The email you were writing is under Drafts';
  // Nobody may be looking while the app starts.
  showToast({ kind: 'info', title, persistent: !left, duration: 10_000, actionLabel: 'Open it', onclickJs: call('_inboxOpenDraft', id) });
}
