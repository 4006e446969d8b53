import { atWork } from '#core/page/at-work.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { saveText } from '../../shared/document.ts';
import { _entityDocsCache, _zvDocPaneDocId } from './pane.ts';
import { documentSource, readShown } from './source.ts';

/** Opens a document's text to write on, in the pane that shows it. */
export async function _zvDocEditOpen(docId: string, filename = ''): Promise<void> {
  const pane = on._zvDocPaneEl();
  if (!pane) return;
  const shown = _zvDocPaneDocId;
  let [text, since] = ['', ''];
  try {
    const answer = await readShown(documentSource(docId, filename, '').shown);
    [text, since] = [await answer.text(), answer.headers.get('etag') ?? ''];
  } catch (error) {
    return void on.showToast({ kind: 'error', title: 'Could not load the file', msg: (error as Error).message });
  }
  // The user may have gone on to another document.
  if (_zvDocPaneDocId !== shown) return;
  // What is typed stays in hand while other windows change records.
  pane.classList.add('editing');
  pane.innerHTML = html`<header>
      <h3 class="cut">${filename || 'Document'}<span class="muted"> — editing</span></h3><span class="grow"></span>
      ${button({ label: 'Cancel', small: true, press: call('_zvDocEditCancel', element, docId) })}
      ${button({ label: 'Save', small: true, kind: 'primary', press: call('_zvDocEditSave', docId, element) })}
    </header>
    <textarea id="zvDocEditTa" aria-label="Text of the file" spellcheck="false"></textarea>`.text;
  const box = pane.querySelector<HTMLTextAreaElement>('#zvDocEditTa')!;
  box.value = text;
  box.dataset['since'] = since;
  box.focus();
  box.setSelectionRange(0, 0);
}

/** Shows on a button that its work runs; gives what puts the button back. What was typed meanwhile would be lost, so nothing can be. */
export function saving(control: HTMLButtonElement): () => void {
  const pane = control.closest<HTMLElement>('.doc-pane');
  const done = atWork(control, 'Saving…');
  if (pane) pane.inert = true;
  return () => {
    done();
    if (pane) pane.inert = false;
  };
}

/** The document as it stands now, in place of the editor that a button is in. */
export function showAgain(control: Element, docId: string, sheet?: number): void {
  // Closed meanwhile, or another document has its place.
  if (!control.isConnected) return;
  control.closest('.doc-pane')?.classList.remove('editing');
  const { filename = '', mimeType = '' } = _entityDocsCache[docId] ?? {};
  void on._zvDocOpenViewer(docId, filename, mimeType, undefined, sheet);
}

export async function _zvDocEditSave(docId: string, control: HTMLButtonElement): Promise<void> {
  const box = (control.closest('.doc-pane') ?? document).querySelector<HTMLTextAreaElement>('#zvDocEditTa');
  if (!box) return;
  const release = saving(control);
  const save = (since?: string) => ask(saveText, { id: docId, text: box.value, since });
  let answer = await save(box.dataset['since']);
  if ('isNewer' in answer) {
    const lines = ['Another program or window wrote to it since you opened it. Saving puts your text in the place of that.'];
    if (!(await on.showConfirm('This file has changed', lines, 'Save mine'))) return void release();
    answer = await save();
  }
  if (answer.ok) {
    on.showToast({ kind: 'success', title: 'Document saved', msg: `Written to the vault${answer.reextracted ? ' · re-extracted' : ''}.` });
    return showAgain(control, docId);
  }
  on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error || 'save failed' });
  release();
}
