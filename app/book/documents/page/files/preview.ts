/** The viewer beside a group's tree, and what is done with the file that is open in it. */
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { shareInto } from '../documents/actions.ts';
import { _zvDocMenuShow, addToList } from '../documents/menu.ts';
import { fileToAccount } from '../documents/moving.ts';
import { _zvFilesSelSave, copy, noteGoesTo, textOf } from '../documents/text.ts';
import { tell } from '../tell.ts';
import { _entityDocsCache, _zvDocPaneClose, markedText, mayLeave } from '../viewer/pane.ts';
import { sourceOf } from '../viewer/source.ts';
import { show } from '../viewer/viewer.ts';
import { _zvFilesEl, _zvFilesFind, _zvFilesFindAnywhere, files } from './state.ts';
import { _inboxFilesRedraw } from './tree.ts';

const viewer = (): HTMLElement | null | undefined => _zvFilesEl('zvFilesPane')?.querySelector<HTMLElement>('.doc-pane');

/** Why a file's bytes can't be had; nothing when they can. */
async function whyMissing(url: string): Promise<{ reason: string; detail?: string } | undefined> {
  try {
    const answer = await fetch(url, { headers: { range: 'bytes=0-0' } });
    if (answer.headers.get('content-type')?.startsWith('application/json')) {
      const { error = '' } = (await answer.json()) as { error?: string };
      return { reason: answer.ok ? 'the server returned an error instead of the file' : `HTTP ${answer.status}`, detail: error };
    }
    await answer.body?.cancel();
    return answer.ok ? undefined : { reason: `HTTP ${answer.status}` };
  } catch (error) {
    return { reason: (error as Error).message };
  }
}

/** Runs beside the viewer, so that a healthy file shows at once. */
async function _zvFilesPreviewCheck(url: string, key: string, shown: Promise<void>): Promise<void> {
  const [missing] = await Promise.all([whyMissing(url), shown]);
  const body = viewer()?.querySelector('.doc-body');
  if (!missing || !body || files._zvFilesSelKey !== key) return;
  body.innerHTML = html`<div id="zvFilesFrame" class="files-missing" role="alert">
    <h3 class="strong">This file is not on disk</h3>
    <p>zovira still has the record, but the file behind it could not be read — ${missing.reason}</p>
    ${missing.detail && html`<p class="muted">${missing.detail.slice(0, 140)}</p>`}
    <p class="muted">Moved or deleted outside zovira? Delete the record, or re-file the file.</p>
  </div>`.text;
}

export async function _zvFilesPreview(key: string): Promise<void> {
  const [file, pane] = [_zvFilesFind(key), viewer()];
  if (!file || !pane) return;
  if (!(await mayLeave(pane))) return;
  files._zvFilesSelKey = key;
  if (file.docId) _entityDocsCache[file.docId] = { id: file.docId, filename: file.name, mimeType: file.mime, file };
  document.getElementById('zvFilesSelChip')?.remove();
  // Marked in place: a row that is drawn anew would lose the menu that is being opened on it.
  for (const line of _zvFilesEl('zvFilesTree')?.querySelectorAll<HTMLElement>('[data-fkey]') ?? [])
    line.classList.toggle('current', line.dataset['fkey'] === key);
  const source = sourceOf(file);
  const shown = show(source, pane, 0);
  await (file.docId ? _zvFilesPreviewCheck(source.saved, key, shown) : shown);
}

export function closeViewer(): void {
  files._zvFilesSelKey = '';
  const pane = viewer();
  if (pane) _zvDocPaneClose(pane);
  _inboxFilesRedraw();
}

/** The menu acts on what is on screen, so a file that is not open is opened first. */
export function _zvFilesCtx(press: MouseEvent, key: string = files._zvFilesSelKey): false {
  const file = _zvFilesFind(key);
  const isOpen = key === files._zvFilesSelKey;
  if (!file) return false;
  if (!isOpen) void _zvFilesPreview(key);
  return _zvDocMenuShow(press, file, 'files', isOpen ? markedText() : '');
}

const textOfKey = async (key: string): Promise<string> => textOf(_zvFilesFind(key) ?? {});

export async function _zvFilesNoteAll(key: string = files._zvFilesSelKey): Promise<void> {
  const text = await textOfKey(key);
  if (!text.trim()) return tell.failed('No text yet', 'There is no readable text in this file to save.');
  noteGoesTo(_zvFilesFind(key) ?? {});
  await _zvFilesSelSave(text);
}

export async function _zvFilesCopyText(control: HTMLElement | null, key: string = files._zvFilesSelKey): Promise<void> {
  await copy(await textOfKey(key), control ?? undefined);
}

/** Fewer characters are a stray click. */
const leastSelected = 8;
let selected = '';

function offerSelection(pane: HTMLElement, { target }: Event): void {
  if ((target as Element).closest('#zvFilesSelChip')) return;
  document.getElementById('zvFilesSelChip')?.remove();
  selected = String(getSelection() ?? '').trim();
  if (selected.length < leastSelected || !files._zvFilesSelKey) return;
  const save = button({ label: 'Save to account…', small: true, kind: 'primary', press: call('_zvFilesSelNote') });
  pane.insertAdjacentHTML(
    'beforeend',
    html`<div id="zvFilesSelChip"><span class="muted sm">${selected.length.toLocaleString()} characters selected</span>${save}</div>`.text,
  );
}

export async function _zvFilesSelNote(): Promise<void> {
  noteGoesTo(_zvFilesFind(files._zvFilesSelKey) ?? {});
  await _zvFilesSelSave(selected);
}

/** Gives the viewer its menu, and offers marked text as a note. */
export function _zvFilesSelWire(): void {
  const pane = _zvFilesEl('zvFilesPane');
  if (!pane) return;
  pane.oncontextmenu = (press) => {
    if (files._zvFilesSelKey && !(press.target as Element).closest('textarea, input')) _zvFilesCtx(press);
  };
  // The selection is settled only after the release.
  pane.onmouseup = pane.onkeyup = (release: Event) => void setTimeout(() => offerSelection(pane, release), 10);
}

export async function _zvFilesAddToList(key: string): Promise<void> {
  const file = _zvFilesFind(key);
  if (file) await addToList(file);
}

export async function _zvFilesFileToAccount(key: string): Promise<void> {
  const { file, group } = _zvFilesFindAnywhere(key) ?? {};
  if (file) await fileToAccount(file, file.companyId || group?.companyId || '');
}

export async function _zvFilesShareRoom(key: string): Promise<void> {
  const { file, group } = _zvFilesFindAnywhere(key) ?? {};
  const accountId = file?.companyId || group?.companyId;
  if (!file) return;
  if (!accountId || accountId.startsWith('_'))
    return tell.info('No account', 'File it under an account first, then share it into that account’s shared view.');
  if (!file.docId)
    return tell.info('Not filed yet', 'This is an email attachment that is not in the account folder yet — file it, then share.');
  await shareInto(accountId, file, 'company');
}

/** Goes to the mail that a file came with. */
export const _filesOpenMsg = (emailId: string): Promise<void> => on._inboxShowConversation(emailId);
