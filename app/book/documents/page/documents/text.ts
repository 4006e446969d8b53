/** A document's text: read, copied, summarized, and saved as a note on its account. */
import { ask } from '#core/page/ask.ts';
import { sayDone } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, facts, field, onPressBeside, openDialog, select } from '#core/page/kit.ts';
import { onMac } from '#core/page/on-mac.ts';
import { capital } from '#core/shared/capital.ts';
import { quickNote } from '#book/notes/shared/note-routes.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { convertedText, documentText, summarizeDocument } from '../../shared/document.ts';
import { _emlIsEml } from '../../shared/file-kind.ts';
import type { FileEntry } from '../../shared/files.ts';
import { tell, whilePressed, whileSaying } from '../tell.ts';
import { _entityDocsCache } from '../viewer/pane.ts';

/** A document's HTML without anything that runs, loads or styles. */
export async function _zvDocHtmlClean(markup: string): Promise<string> {
  const { cleanHtml } = await import('#core/page/clean-html.ts');
  return cleanHtml(markup, { pictures: 'blocked' }).text;
}

async function converted(file: NonNullable<(typeof convertedText)['sent']>): Promise<string> {
  const answer = await ask(convertedText, file);
  if (!answer.ok || answer.text || !answer.html) return (answer.ok && answer.text) || '';
  const lines = (await _zvDocHtmlClean(answer.html)).replace(/<\/(p|li|tr|h\d)>/g, '$&\n');
  return new DOMParser().parseFromString(lines, 'text/html').body.textContent.trim();
}

/** The stored text, else the file converted now; empty when there is none. */
export async function _zvDocTextGet(docId: string): Promise<string> {
  const answer = await ask(documentText, { docId });
  return answer.ok && answer.text.trim() ? answer.text : converted({ docId });
}

export function textOf({ docId, emailId = '', idx = 0 }: Pick<FileEntry, 'docId' | 'emailId' | 'idx'>): Promise<string> {
  return docId ? _zvDocTextGet(docId) : converted({ emailId, idx });
}

/** Says that it is done on the button that was pressed, else in a toast. */
export async function copy(text: string, control?: HTMLElement): Promise<void> {
  if (!text.trim()) return tell.failed('Nothing to copy', 'No readable text has been extracted from this file.');
  if (!(await copyText(text))) return tell.failed('Could not copy', `Select the text and press ${onMac ? '⌘C' : 'Ctrl+C'}.`);
  if (!control) return tell.done('Copied', `${text.length.toLocaleString()} characters`);
  sayDone(control, '✓ Copied');
}

export const _zvDocCopyTextById = async (docId: string): Promise<void> => copy(await _zvDocTextGet(docId));
export const _zvDocTextCopy = (control: HTMLElement): Promise<void> =>
  copy(document.getElementById('zvDocTextPre')?.textContent ?? '', control);

export function _emlMetaRows(mail: { from?: string; to?: string; cc?: string; subject?: string; date?: string }): Html {
  const names = ['from', 'to', 'cc', 'subject', 'date'] as const;
  return facts(names.filter((name) => mail[name]).map((name) => [capital(name), mail[name]]));
}

const shownText = '#docTextModal, #docSummaryModal';

function showText(id: string, title: string, text: string, { head, action }: { head?: Html; action?: Html | false } = {}): void {
  document.querySelector<HTMLDialogElement>(shownText)?.close();
  const dialog = openDialog({
    id,
    title,
    width: 720,
    body: html`${head}<pre id="zvDocTextPre" class="doc-text" tabindex="0">${text}</pre>`,
    actions: html`${button({ label: 'Copy', press: call('_zvDocTextCopy', element) })}${action}${button({ label: 'Close', press: call('_dialogClose', element) })}`,
  });
  onPressBeside(dialog, () => dialog.close());
}

export async function _docShowTextModal(docId: string): Promise<void> {
  const answer = await ask(documentText, { docId });
  if (!answer.ok || !answer.text) return tell.failed('No extracted text', answer.ok ? answer.why : answer.error);
  const [head = '', ...letter] = answer.text.split('\n\n');
  if (!_emlIsEml(answer.name)) return showText('docTextModal', answer.name, answer.text);
  const row = /^(from|to|cc|subject|date): (.*)/i;
  const rows = head.split('\n').flatMap((line) => (row.test(line) ? [row.exec(line)!] : []));
  const others = head.split('\n').filter((line) => !row.test(line));
  const text = [others.join('\n'), ...letter].filter(Boolean).join('\n\n');
  const named = Object.fromEntries(rows.map(([, name = '', value]) => [name.toLowerCase(), value]));
  showText('docTextModal', answer.name, text, { head: _emlMetaRows(named) });
}

/** Where a note from a document goes. */
export interface NoteSource {
  /** The account, or where there is none the record that the file lies with. */
  companyId: string;
  fileName: string;
  coName: string;
}
let _zvDocNoteCtx: NoteSource = { companyId: '', fileName: '', coName: '' };
export const _zvNoteSrcCtx = (): NoteSource => _zvDocNoteCtx;
/** Whoever offers an action on a file says which. */
export function noteGoesTo({ companyId, company, recordId = '', record = '', name = '' }: Partial<FileEntry>): void {
  _zvDocNoteCtx = { companyId: companyId || recordId, coName: company || record, fileName: name };
}

let _lastDocSummary: { text: string; docId: string; source: NoteSource } | undefined;

export async function _docSummarize(docId: string): Promise<void> {
  const source = { ..._zvDocNoteCtx, fileName: _entityDocsCache[docId]?.filename || _zvDocNoteCtx.fileName || 'document' };
  const answer = await whileSaying('Summarizing…', ask(summarizeDocument, { docId }));
  if (!answer.ok) return tell.failed('Summary failed', answer.error);
  _lastDocSummary = { text: answer.summary, docId, source };
  const action = Boolean(source.companyId && answer.summary) && button({ label: 'Save as note', press: call('_saveDocSummaryAsNote') });
  showText('docSummaryModal', `Summary — ${source.fileName}`, answer.summary || '(no summary)', { action });
}

export async function _saveDocSummaryAsNote(): Promise<void> {
  const summary = _lastDocSummary;
  if (!summary?.text || !summary.source.companyId) return tell.failed('Nothing to save');
  _lastDocSummary = undefined;
  const text = `AI summary of "${summary.source.fileName}":\n\n${summary.text}`;
  const answer = await ask(quickNote, { companyId: summary.source.companyId, text, kind: 'ai_doc_summary', docId: summary.docId });
  if (!answer.ok) {
    _lastDocSummary ??= summary;
    return tell.failed('Save failed', answer.error);
  }
  document.querySelector<HTMLDialogElement>('#docSummaryModal')?.close();
  tell.done('Saved as note');
  await on.refreshCompanyNotes();
}

const noteKinds = ['intel', 'note', 'meeting_note', 'call_note', 'contract_term', 'pricing'];
const spaced = (kind: string): string => kind.replaceAll('_', ' ');
let _zvFilesSelText = '';

/** Offers to save a text from a document as a note on its account, which is asked for when the file has none. */
export async function _zvFilesSelSave(text: string): Promise<void> {
  if (!_zvDocNoteCtx.companyId) {
    const picked = await on._zvCompanyPick({ title: 'Save the note to…' });
    if (!picked || 'create' in picked) return;
    _zvDocNoteCtx = { ..._zvDocNoteCtx, companyId: picked.id, coName: picked.name };
  }
  _zvFilesSelText = text;
  const { companyId, coName, fileName } = _zvDocNoteCtx;
  const scopes = [
    { value: '', label: 'As the text reads' },
    { value: 'internal', label: 'Internal only' },
    { value: 'external', label: 'External only' },
  ];
  const save = button({ label: 'Save note', kind: 'primary', press: call('_zvFilesSelCommit', companyId), more: { id: 'zvFilesSelGo' } });
  openDialog({
    id: 'zvFilesSelModal',
    title: `Save to ${coName || 'the account'}`,
    width: 520,
    body: html`<p class="muted cut">${text.length.toLocaleString()} characters from ${fileName || 'the file'}</p>
      <pre class="doc-text short" tabindex="0">${text.slice(0, 4000)}</pre>
      ${select({ label: 'Note type', value: 'intel', choices: noteKinds.map((value) => ({ value, label: capital(spaced(value)) })), more: { id: 'zvFilesSelKind' } })}
      ${field({ label: 'Date', type: 'date', more: { id: 'zvFilesSelDate', max: _zvTodayLocal() } })}
      ${select({ label: 'Scope', choices: scopes, more: { id: 'zvFilesSelScope' } })} ${checkbox({ label: 'This is a transcript', more: { id: 'zvFilesSelTx' } })}`,
    actions: [button({ label: 'Cancel', press: call('_dialogClose', element) }), save],
  });
}

export async function _zvFilesSelCommit(companyId: string): Promise<void> {
  const [text, control] = [_zvFilesSelText.trim(), document.querySelector<HTMLButtonElement>('#zvFilesSelGo')];
  if (!text || !control) return;
  const [kind, date, scope] = [typed('zvFilesSelKind') || 'intel', typed('zvFilesSelDate'), typed('zvFilesSelScope')];
  const isTranscript = document.querySelector<HTMLInputElement>('#zvFilesSelTx')?.checked ?? false;
  const source = `document: ${_zvDocNoteCtx.fileName || 'file'}`;
  const answer = await whilePressed(control, 'Saving…', ask(quickNote, { companyId, text, kind, date, scope, isTranscript, source }));
  if (!answer.ok) return tell.failed('Note not saved', answer.error);
  control.closest('dialog')?.close();
  document.getElementById('zvFilesSelChip')?.remove();
  tell.done(
    /^(company|partner)$/.test(answer.entityType) ? 'Saved to the account' : `Saved to ${answer.name}`,
    `Filed as ${spaced(kind)}${isTranscript ? ' transcript' : ''}${scope && `, ${scope} only`}${date && `, dated ${date}`}.`,
  );
}

export async function _zvDocNoteAll(docId: string): Promise<void> {
  const source = _zvDocNoteCtx;
  const text = await whileSaying('Reading the document…', _zvDocTextGet(docId));
  if (!text.trim()) return tell.failed('No text yet', 'There is no readable text in this file to save. Try Re-extract the text first.');
  _zvDocNoteCtx = source;
  await _zvFilesSelSave(text);
}

/** A picture as large as the window allows; a press anywhere closes it. */
export function _zvImgLightbox(url: string, name: string): void {
  document.querySelector<HTMLDialogElement>('#zvImgLightbox')?.close();
  const dialog = openDialog({ id: 'zvImgLightbox', title: name, body: html`<img${attributes({ src: url, alt: name })} />` });
  dialog.addEventListener('click', () => dialog.close());
}
