/** Puts a table of questions and answers into a reply; where none can be opened, into a new mail or onto the clipboard. */
import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { isWithinLine } from '#core/page/within-line.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { type QaCategory, readQaDraft } from '../../shared/qa.ts';
import { answeringSubject } from '../../shared/turns/threads.ts';
import { _inboxLiveHash, registerThreadOf } from '../conversation/context.ts';
import { inbox } from '../state.ts';
import { _inboxQaTable, _qaCaptureCats, plainTable, replyTable, sourceOf } from './table.ts';

/** The table that the insert menu offered last. */
export let _zvQaMenuCats: QaCategory[] = [];

const sizeOf = (cats: readonly QaCategory[]): number => cats.reduce((sum, { items }) => sum + items.length, 0);

/** What is being written to a conversation; a new mail may take any table. Nobody gets the answers to another's questions. */
function editor(hash: string, atCaret: boolean): HTMLElement | undefined {
  const answered = writtenHash();
  const composer = !answered || _inboxLiveHash(answered) === hash ? document.getElementById('inbCmpBody2') : null;
  const aimed = atCaret ? document.getElementById(on._evtTargetRte) : null;
  return (
    [aimed, composer, document.getElementById(`msgv_${hash}`)].find((one) => one?.isContentEditable && one.checkVisibility()) ?? undefined
  );
}

/** At the saved caret, else above the signature and the history. */
function put(cats: readonly QaCategory[], hash: string, atCaret = false): boolean {
  const target = editor(hash, atCaret);
  if (!target) return false;
  target.focus();
  const saved = atCaret ? on._evtSavedRange : null;
  const place = saved && target.contains(saved.commonAncestorContainer) ? saved : new Range();
  if (place !== saved) place.setStart(target, 0);
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(place);
  const markup = html`${isWithinLine(place) && html`<br />`}`.text + replyTable(cats);
  if (!document.execCommand('insertHTML', false, markup)) target.insertAdjacentHTML('afterbegin', markup);
  target.dispatchEvent(new Event('input', { bubbles: true }));
  return true;
}

function done(msg = 'Questions in bold, your answers in red.'): void {
  document.querySelector<HTMLDialogElement>('#qaModal')?.close();
  showToast({ kind: 'success', title: 'Inserted into your reply', msg });
}

async function copyOut(cats: readonly QaCategory[]): Promise<void> {
  const isCopied = await copyText(plainTable(cats));
  showToast(
    isCopied
      ? {
          kind: 'warning',
          title: 'Copied instead',
          msg: 'A reply could not be opened here, so the Q&A is on your clipboard: paste it into your message.',
        }
      : { kind: 'error', title: 'The Q&A could not be inserted', msg: 'Use Copy in the Q&A table and paste it into your message.' },
  );
}

async function insert(cats: readonly QaCategory[], given: string, atCaret = false): Promise<void> {
  const [hash, subject] = [_inboxLiveHash(given), on._qaSubj];
  if (!sizeOf(cats)) return;
  // What lies under an open dialog can't take the focus.
  document.querySelector<HTMLDialogElement>('#qaModal')?.close();
  if (put(cats, hash, atCaret)) return done();
  if (hash) {
    showToast({ id: 'qa-insert', kind: 'info', title: 'Opening a reply…', msg: 'The Q&A goes in as soon as it is open.' });
    await on._inboxBarCompose(hash, 'reply', false);
    if (put(cats, hash)) return done();
  }
  await on._mailCompose({ subject: subject && answeringSubject(subject), companyId: on._qaCid, source: 'qa_table' });
  if (put(cats, hash)) done('A new message is open with the Q&A in it.');
  else await copyOut(cats);
}

/** The conversation of the mail that asked; the reader may show another one. Without such a mail, the one that is open. */
const askedHash = (): string => (on._qaSrcId ? (registerThreadOf(on._qaSrcId, true) ?? '') : inbox._inboxCurThreadHash);

export const _zvQaInsert = (): Promise<void> => insert(_qaCaptureCats(), askedHash());
export const _zvQaMenuPut = (): Promise<void> => insert(_zvQaMenuCats, answeredHash(), true);
export const _zvQaMenuStart = (): Promise<void> => _inboxQaTable(answeredHash());

/** The conversation that the mail in the composer answers; nothing for a new mail. */
function writtenHash(): string | undefined {
  return on._inboxThreadData[on._mailCtx?.hash ?? '']?.msgs.length ? on._mailCtx?.hash : undefined;
}

/** The conversation that the mail being written answers; the reader may show another one by now. */
function answeredHash(): string {
  const quick = /^msgv_(.+)/.exec(on._evtTargetRte)?.[1];
  return quick ?? writtenHash() ?? inbox._inboxCurThreadHash;
}

/** The composer's insert menu: the table that was saved for the mail being answered, or the way to one. */
export async function _zvQaInsertMenu(
  heading: (title: string) => Html,
  item: (label: string, action: Call, detail: string, icon: string) => Html,
): Promise<Html | ''> {
  const message = sourceOf(answeredHash());
  if (!message) return '';
  const start = item('Q&A table from this email…', call('_zvQaMenuStart'), 'Pull the questions out and answer them', 'list');
  const answer = message.id ? await ask(readQaDraft, { key: message.id }) : undefined;
  const cats = answer?.ok ? (answer.draft?.cats ?? []) : [];
  if (!sizeOf(cats)) return html`${heading('Q&A table')}${start}`;
  _zvQaMenuCats = cats;
  const size = `${counted(sizeOf(cats), 'question')} · your saved answers`;
  return html`${heading('Q&A table')}${item('Insert the Q&A table', call('_zvQaMenuPut'), size, 'list')}
    ${item('Open the Q&A table…', call('_zvQaMenuStart'), 'Change the answers first', 'pencil')}`;
}
