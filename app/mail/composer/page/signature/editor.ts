import { cleanHtml } from '#core/page/clean-html.ts';
import { drawInto, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { button, field, icon, openFloat } from '#core/page/kit.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { keepAddresses, logoOf, logoToken, signatureHtml, withLineEnds } from '#mail/mailbox/shared/signature.ts';
import { completeAddress } from '../../shared/text.ts';

export let _sigPreviewVisible = true;
let saving: ReturnType<typeof setTimeout> | undefined;
/** What was typed since the last save. */
let unsaved: string | undefined;

const box = (): (HTMLTextAreaElement & { _zvSigPaste?: boolean }) | null => document.querySelector('#cfgSignature');
const faint = (words: string): string => `<i style="color:dimgray">${words}</i>`;

async function save(): Promise<void> {
  clearTimeout(saving);
  const signature = unsaved;
  unsaved = undefined;
  if (signature === undefined) return;
  if (await on._cfgSave({ signature }, 'sigSaveStatus', { ms: 1500 })) on._cachedSignature = signature;
}
for (const leaving of ['blur', 'pagehide']) addEventListener(leaving, save);

/** One save for each pause in typing. The text is taken now: the box may be gone by then. */
export function _sigAutoSave(): void {
  unsaved = box()?.value ?? unsaved;
  clearTimeout(saving);
  saving = setTimeout(save, 800);
}

export function _sigRefreshPreview(): void {
  if (!_sigPreviewVisible) return;
  const signing = { signature: box()?.value, orgLogo: on._cachedOrgLogo, orgLogoUrl: on._cachedOrgLogoUrl };
  const mark = '\uE000';
  const written = signatureHtml(logoOf(signing) ? signing : { signature: signing.signature?.replaceAll(logoToken, mark) });
  drawInto('sigPreview', cleanHtml(written.replaceAll(mark, faint('[org logo — upload one above]')) || faint('signature preview')));
}

export function _sigChanged(): void {
  _sigRefreshPreview();
  _sigAutoSave();
}

export function _sigPreviewToggle(): void {
  _sigPreviewVisible = !_sigPreviewVisible;
  show('sigPreview', _sigPreviewVisible);
  drawInto('sigPreviewToggleBtn', html`${icon('eye', 's')}${_sigPreviewVisible ? ' Hide preview' : ' Preview'}`);
  _sigRefreshPreview();
}

/** A browser takes seconds to type hundreds of lines. */
const longestTyped = 5000;

/** Writes over the selection as typing does: whatever else changes a text can't be undone. */
export function _sigInsertAtCursor(text: string): void {
  const area = box();
  area?.focus();
  if (text.length > longestTyped || !document.execCommand('insertText', false, text))
    area?.setRangeText(text, area.selectionStart, area.selectionEnd, 'end');
  _sigChanged();
}

/** The words that a link will replace, as they read. */
function selectedWords(): string {
  const area = box();
  const source = area?.value.slice(area.selectionStart, area.selectionEnd) ?? '';
  return new DOMParser().parseFromString(keepAddresses(source), 'text/html').body.textContent.trim();
}

export function _sigLinkPop(anchor: Element, isMail: boolean): void {
  const content = html`${field({ label: isMail ? 'Mail address' : 'Web address', over: true, full: true, more: { id: 'zvSigLinkA' } })}
    ${field({ label: 'Text', value: selectedWords(), over: true, full: true, more: { id: 'zvSigLinkB' } })}
    ${button({ label: 'Insert', kind: 'primary', small: true, press: call('_sigLinkPopAdd', isMail) })}`;
  const pop = openFloat(anchor, { label: 'Insert a link', content });
  pop.id = 'zvSigLinkPop';
  pop.addEventListener(
    'keydown',
    ({ key, target }) => key === 'Enter' && target instanceof HTMLInputElement && setTimeout(_sigLinkPopAdd, 0, isMail),
  );
}

export function _sigLinkPopAdd(isMail: boolean): void {
  const [address, text] = [typed('zvSigLinkA'), typed('zvSigLinkB')];
  if (!address) return document.getElementById('zvSigLinkA')?.focus();
  document.getElementById('zvSigLinkPop')?.hidePopover();
  const href = isMail ? `mailto:${firstAddress(address) || address}` : completeAddress(address);
  const shown = text || address.replace(/^(?:mailto|tel):/i, '');
  const isPage = /^https?:/i.test(href);
  _sigInsertAtCursor(html`<a href="${href}" style="color:#0071e3"${isPage && trusted(' target="_blank"')}>${shown}</a>`.text);
}

/** What another program put on the clipboard, without its style sheets, comments and scripts. */
export function _sigCleanPasted(fragment: string): string {
  const { body } = new DOMParser().parseFromString(cleanHtml(fragment).text, 'text/html');
  // A picture among that program's own files would reach no reader.
  for (const picture of body.querySelectorAll('img:not([src^="http" i], [src^="data:" i])')) picture.remove();
  return body.innerHTML.trim();
}

export function _sigWirePaste(): void {
  const area = box();
  if (!area || area._zvSigPaste) return;
  area._zvSigPaste = true;
  area.addEventListener('paste', (paste) => {
    const cleaned = _sigCleanPasted(paste.clipboardData?.getData('text/html') ?? '');
    if (!cleaned) return;
    paste.preventDefault();
    _sigInsertAtCursor(cleaned);
    on.showToast({
      kind: 'success',
      title: 'Pasted with its formatting',
      msg: 'The HTML is in the box — the preview shows what will send.',
    });
  });
}

export function _sigStripFormatting(): void {
  const area = box();
  if (!area) return;
  if (!/<[a-z][a-z\d]*[\s/>]/i.test(area.value)) return void on.showToast({ kind: 'info', title: 'Already plain text' });
  // Mail programs break their HTML anywhere: only its tags say where a line ends.
  const source = withLineEnds(keepAddresses(area.value)).replace(/\s+/g, ' ');
  const broken = source.replace(/<br\b[^>]*>(?: ?<\/(?:p|div|li)>)?|<\/(?:p|div|tr|li|h[1-6]|table)>/gi, '\n');
  const text = new DOMParser().parseFromString(broken.replace(/<\/?t(?:able|body|head|r|d|h)\b[^>]*>/gi, ' '), 'text/html').body
    .textContent;
  const plain = text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n');
  area.select();
  _sigInsertAtCursor(plain.trim());
  on.showToast({ kind: 'success', title: 'Formatting removed' });
}
