import { ask, noServer } from '#core/page/ask.ts';
import { isTypedIn } from '#core/page/changed-fields.ts';
import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, icon, openDialog, textArea } from '#core/page/kit.ts';
import { latinKey } from '#core/page/latin-key.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { ListItem } from '#book/lists/shared/list.ts';
import { parseLinks, saveList } from '#book/lists/shared/list-routes.ts';
import { captureExtract, captureSave, type ClippedText } from '../shared/capture.ts';
import { withoutEnds } from '../shared/selection.ts';
import { _captureBookmarkletStr, _captureCopyBookmarklet, readClipperKey } from './clipper.ts';
import { _captureRenderPreview } from './preview.ts';
import { find, lists, newState, shared, type Ticks } from './state.ts';

export interface Prefill extends Partial<ClippedText> {
  /** Reads the text at once. */
  autoExtract?: boolean;
}

function contentOf({ text = '', sourceUrl = '', sourceTitle = '' }: Prefill): Html {
  const source = sourceTitle || sourceUrl;
  const clipper = {
    href: '#',
    id: 'captureClipper',
    class: 'btn small line',
    draggable: 'true',
    title: 'Drag this onto your bookmarks bar',
    onclick: call('_captureClipperClick', event),
    ondragstart: call('_captureClipperDrag', event),
  };
  return html`<span id="captureSource" class="muted cut" title="${sourceUrl}"${attributes({ hidden: !source })}>from ${source}</span>
    ${textArea({ label: 'Text', bare: true, rows: 7, value: text, more: { id: 'captureText', placeholder: 'Paste anything: a signature, a page, a list, meeting notes' } })}
    <div class="row capture-tools">
      ${button({ label: 'Extract', kind: 'line', press: call('_captureExtract'), more: { id: 'captureExtractBtn' } })}
      <span id="captureStatus" class="muted grow" role="status"></span>
      <a${attributes(clipper)}>${icon('bookmark', 's')}Clip to zovira</a>${button({ label: 'Copy the clipper', small: true, kind: 'quiet', press: call('_captureCopyBookmarklet') })}
    </div>
    <div id="capturePreview"></div>`;
}

function closeForm(): void {
  const form = find<HTMLDialogElement>('captureModal');
  form?.close();
  form?.remove();
}

/** Whether the form is open with something of the user's own in it. */
export function isCapturing(): boolean {
  const form = find<HTMLDialogElement>('captureModal');
  return form?.open === true && isTypedIn(form);
}

/** The keys that open the form paste plain text on many computers: within it they do that. */
function leavePasting(press: KeyboardEvent): void {
  if (press.shiftKey && (press.ctrlKey || press.metaKey) && latinKey(press) === 'v') press.stopPropagation();
}

/** Opens the form that turns pasted text into records. */
export function _captureOpen(prefill: Prefill = {}): void {
  if (!prefill.text && isCapturing()) return find('captureText')?.focus();
  shared.state = newState(prefill.sourceUrl, prefill.sourceTitle);
  closeForm();
  const commit = button({
    label: 'File',
    kind: 'primary',
    disabled: true,
    press: call('_captureCommit'),
    more: { id: 'captureCommitBtn' },
  });
  const dialog = openDialog({
    id: 'captureModal',
    title: 'Quick capture',
    width: 680,
    body: contentOf(prefill),
    actions: html`<div id="captureFooter" class="row grow" hidden><span id="captureCount" class="muted grow"></span>${commit}</div>`,
  });
  keepsTyped(dialog);
  dialog.addEventListener('keydown', leavePasting);
  void readClipperKey().then(() => find('captureClipper')?.setAttribute('href', _captureBookmarkletStr()));
  setTimeout(() => {
    const text = find<HTMLTextAreaElement>('captureText');
    text?.focus();
    if (prefill.autoExtract && text?.value.trim()) void _captureExtract();
  }, 40);
}

/** The clipper is for the bookmarks bar; here there is nothing to clip. */
export function _captureClipperClick(click: UIEvent): void {
  click.preventDefault();
  // Nobody can drag with a key.
  if (!click.detail || !find('captureStatus')) void _captureCopyBookmarklet();
  else say('Drag it onto your bookmarks bar.');
}

function say(content: Html | string): void {
  const line = find('captureStatus');
  if (line) line.innerHTML = html`${content}`.text;
}

const allOf = (list: readonly unknown[]): Ticks => Object.fromEntries(list.map((_, at) => [at, true]));

/** Has the server find the records in the text; offers its links as a list when there are none. */
export async function _captureExtract(): Promise<void> {
  const { state } = shared;
  const text = withoutEnds(find<HTMLTextAreaElement>('captureText')?.value ?? '');
  if (!state) return;
  if (!text) return say('Paste some text first.');
  const start = find<HTMLButtonElement>('captureExtractBtn');
  if (start) start.disabled = true;
  say('Extracting…');
  find('capturePreview')?.replaceChildren();
  find('captureFooter')?.setAttribute('hidden', '');
  const { sourceUrl, sourceTitle } = state;
  const answer = await ask(captureExtract, { text, sourceUrl, sourceTitle });
  if (start) start.disabled = false;
  if (shared.state !== state) return;
  if (!answer.ok && answer.error === noServer) return say('Error contacting server.');
  if (!answer.ok) return offerList(text, answer.error || 'Extraction failed.');
  say('');
  for (const { key, ticks } of lists) Object.assign(state, { [key]: answer[key] ?? [], [ticks]: allOf(answer[key] ?? []) });
  _captureRenderPreview();
}

let links: ListItem[] = [];

async function offerList(text: string, error: string): Promise<void> {
  say(error);
  const answer = await ask(parseLinks, { text });
  links = answer.ok ? answer.items : [];
  if (!links.length) return;
  const label = `Save ${counted(links.length, 'link')} as a list instead`;
  say(html`${error} ${button({ label, small: true, press: call('_captureSaveAsList') })}`);
}

export async function _captureSaveAsList(): Promise<void> {
  const items = links;
  links = [];
  if (!items.length) return;
  const answer = await ask(saveList, { name: shared.state?.sourceTitle || 'Captured links', items });
  if (!answer.ok) return void offerList(find<HTMLTextAreaElement>('captureText')?.value ?? '', answer.error);
  closeForm();
  showToast({ kind: 'success', title: 'Saved as a list', msg: answer.list.name });
}

/** Files what is ticked. */
export async function _captureCommit(): Promise<void> {
  const { state } = shared;
  const commit = find<HTMLButtonElement>('captureCommitBtn');
  if (!state || commit?.disabled) return;
  if (commit) commit.disabled = true;
  const chosen = <Item>(list: Item[], ticks: Ticks): Item[] => list.filter((_, at) => ticks[at]);
  const answer = await ask(captureSave, {
    companies: chosen(state.companies, state.selCo),
    contacts: chosen(state.contacts, state.selCt),
    notes: chosen(state.notes, state.selNote),
    events: chosen(state.events, state.selEv),
    sourceUrl: state.sourceUrl,
    sourceTitle: state.sourceTitle,
    namesOthers: state.companies.some((_, at) => !state.selCo[at]),
  });
  if (commit) commit.disabled = false;
  if (!answer.ok) return say(answer.error);
  closeForm();
  const made = Object.values(answer.saved).reduce((sum, count) => sum + count, 0);
  const open = answer.first && { actionLabel: 'Open', onclickJs: call('_openEntityPage', answer.first.type, answer.first.id) };
  showToast({
    kind: 'success',
    title: made ? `Filed ${counted(made, 'record')}` : 'Nothing new to file',
    msg: answer.known ? `${answer.known} on file already` : undefined,
    ...open,
  });
}
