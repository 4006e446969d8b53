import { typed } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, field, iconButton } from '#core/page/kit.ts';
import { completeAddress } from '../../shared/text.ts';
import { run } from './commands.ts';
import { announceInput, byId, closePopover, composerBody, currentRange, focusAt, openPopover } from './dom.ts';

const popover = 'zvLinkPop';

/** The editor and the selection that the templates' link popover is open for. */
export let _rteLinkCtx: { rteId: string; range: Range | null } | null = null;
/** The selection that the composer's link popover is open for. */
export let _rteSavedRange: Range | null = null;

const addressField = (placeholder: string, value = ''): Html =>
  field({ label: 'Address', bare: true, value, more: { id: 'zvLinkUrl', placeholder } });
const textField = (placeholder: string, value = ''): Html =>
  field({ label: 'Text', bare: true, value, more: { id: 'zvLinkText', placeholder } });
const okButton = (label: string, press: Call): Html => button({ label, kind: 'primary', press });

function openLinkForm(editor: HTMLElement, range: Range | null, content: Html, commit: () => void): void {
  const at = range?.getClientRects()[0] ?? editor.getBoundingClientRect();
  const anchor = { clientX: at.left, clientY: Math.min(at.bottom, at.top + 24) };
  const form = openPopover(popover, anchor, 'Insert link', html`<div class="rte-link">${content}</div>`);
  form.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter' || !(press.target instanceof HTMLInputElement)) return;
    press.preventDefault();
    commit();
  });
  byId('zvLinkUrl')?.focus();
  byId<HTMLInputElement>('zvLinkUrl')?.select();
}

export function _rteLinkClose(): void {
  closePopover(popover);
}

/** What was typed into the popover, which closes; nothing without an address. A link without words of its own shows where it leads. */
function takeLink(): { address: string; text: string } | undefined {
  const [written, text] = [typed('zvLinkUrl'), typed('zvLinkText')];
  _rteLinkClose();
  if (!written || written === 'https://') return undefined;
  const address = completeAddress(written);
  return { address, text: text || address.replace(/^mailto:/, '') };
}

export function _rteInsertLink(editorId: string): void {
  const editor = byId(editorId);
  if (!editor) return;
  focusAt(editor, currentRange());
  const range = currentRange();
  _rteLinkCtx = { rteId: editorId, range };
  const content = html`<b>Insert link</b>${textField('Link text (optional)', String(range ?? ''))}${addressField('https://', 'https://')}
    <footer>${button({ label: 'Cancel', press: call('_rteLinkClose') })}${okButton('Insert', call('_rteLinkCommit'))}</footer>`;
  openLinkForm(editor, range, content, _rteLinkCommit);
}

export function _rteLinkCommit(): void {
  const link = takeLink();
  const editor = _rteLinkCtx && byId(_rteLinkCtx.rteId);
  if (!link || !editor) return;
  focusAt(editor, _rteLinkCtx?.range ?? null);
  run('insertHTML', html`<a href="${link.address}" target="_blank" rel="noopener">${link.text}</a>`.text);
  announceInput(editor);
}

export function _inbRteLink(): void {
  const editor = byId(composerBody);
  if (!editor) return;
  focusAt(editor, currentRange());
  _rteSavedRange = currentRange();
  const selected = String(_rteSavedRange ?? '').trim();
  const close = iconButton({ label: 'Close', icon: 'close', press: call('_rteLinkClose') });
  const content = html`${selected && html`<p class="muted cut">Link for: “${selected.slice(0, 44)}”</p>`}${addressField('https://…')}
    ${!selected && textField('Text to show (optional)')}<footer>${okButton('Add', call('_inbRteLinkGo'))}${close}</footer>`;
  openLinkForm(editor, _rteSavedRange, content, _inbRteLinkGo);
}

export function _inbRteLinkGo(): void {
  const [link, editor, range] = [takeLink(), byId(composerBody), _rteSavedRange];
  _rteSavedRange = null;
  if (!link || !editor) return;
  focusAt(editor, range);
  if (String(range ?? '').trim()) run('createLink', link.address);
  else run('insertHTML', html`<a href="${link.address}">${link.text}</a>`.text);
}
