/** What the right button offers for a selected text, and for a picture or a link in a mail. */
import { _zvCtxClose, type ContextItem, type Pressed, selectionGroups } from '#core/page/context-menu.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { icon as draw } from '#core/page/icons/icon.ts';
import { counted } from '#core/shared/counted.ts';
import { companyIn, phonesIn } from '../../shared/person-in-text.ts';
import { withoutEnds } from '../../shared/selection.ts';
import { _inboxClipLogo, _inboxClipNote, _inboxSaveImgToAccount, _selCtxAcct, _selCtxExtract, _selCtxNote } from './account.ts';
import { _leadCtxQa, _leadFromSelOpen } from './lead.ts';
import { packItems } from './packs.ts';
import { _inboxClipContactPhone, _phonesOpen, _zvCtxAcctFromSel, _zvCtxContactFromSel } from './people.ts';
import { _evtCtxSelFull, _evtCtxSelText, keepPressed, pressedMail } from './pressed.ts';

const shortest = 8;
const shortestLead = 15;

/** One row of the menu of the right button. */
export function _zvCtxItem(label: string, icon: IconKey, action: Call, colour?: string): Html {
  return html`<button${attributes({ type: 'button', role: 'menuitem', style: colour && `color:${colour}`, onclick: action })}>${draw(icon)}${label}</button>`;
}

/** The row that leads the menu of a selection, and the line under it. */
export function _zvCtxCopyItem(): Html {
  return html`${on._zvCtxItem('Copy', 'copy', call('_zvCtxCopy'))}<hr />`;
}

export async function _zvCtxCopy(): Promise<void> {
  const text = _evtCtxSelFull || _evtCtxSelText;
  _zvCtxClose();
  if (text) await copyText(text);
}
export { _zvCtxCopy as _leadCtxCopy };

/** A passage of a mail may describe somebody worth keeping. */
function leadItems(text: string): ContextItem[] {
  if (!pressedMail() || text.length < shortestLead) return [];
  const group = selectionGroups.lead;
  const heading = `${counted(text.split(/\s+/).length, 'word')} highlighted`;
  return [
    { group, heading, label: 'New lead from this…', icon: 'user', run: _leadFromSelOpen },
    { group, label: 'Q&A table from this', icon: 'list', run: _leadCtxQa },
  ];
}

/** Offered where the text names a firm. */
function _zvCtxAcctFromSelItem(text: string): ContextItem[] {
  const item: ContextItem = {
    group: selectionGroups.file,
    label: 'Create account from selection',
    icon: 'building',
    run: _zvCtxAcctFromSel,
  };
  return companyIn(text).name ? [item] : [];
}

function selectionItems(text: string): ContextItem[] {
  const { copy, file } = selectionGroups;
  const hasPhone = phonesIn(text).length > 0;
  const phones: ContextItem[] = [
    ...(pressedMail()
      ? [{ group: file, order: 8, label: 'Save phone to the sender', icon: 'phone' as const, run: _inboxClipContactPhone }]
      : []),
    { group: file, order: 8, label: 'Keep a phone number…', icon: 'phone', run: () => _phonesOpen() },
  ];
  return [
    { group: copy, label: 'Copy', icon: 'copy', run: _zvCtxCopy },
    { group: file, label: 'File this…', icon: 'folder', run: () => on._zvSelCapShow({ text }) },
    { group: file, label: 'Add selection as note', icon: 'pencil', run: _selCtxNote },
    { group: file, label: 'Add to account info', icon: 'target', run: _selCtxAcct },
    ..._zvCtxAcctFromSelItem(text),
    { group: file, label: 'Extract contacts from selection', icon: 'user', run: _selCtxExtract },
    { group: file, order: 7, label: 'Create contact from selection', icon: 'user', run: _zvCtxContactFromSel },
    ...(hasPhone ? phones : []),
  ];
}

/** Pictures and links of a mail go to its account. */
function partItems({ picture, link }: Pressed): ContextItem[] {
  const group = selectionGroups.copy - 1;
  if (!pressedMail()) return [];
  const ofPicture: ContextItem[] = [
    { group, label: 'Save picture to the account', icon: 'image', run: _inboxSaveImgToAccount },
    { group, label: 'Make it the account’s logo', icon: 'building', run: _inboxClipLogo },
  ];
  const ofLink: ContextItem[] = [
    { group, label: 'Open link', icon: 'external', run: () => window.open(link, '_blank', 'noopener') },
    { group, label: 'Copy link', icon: 'link', run: () => copyText(link ?? '') },
    { group, label: 'Add link to the account’s notes', icon: 'pencil', run: () => _inboxClipNote('link') },
  ];
  return [...(picture ? ofPicture : []), ...(link && /^https?:/i.test(link) ? ofLink : [])];
}

/** Offers what can be done with what was pressed with the right button. */
export function offerSelection(pressed: Pressed): ContextItem[] {
  keepPressed(pressed);
  const text = withoutEnds(pressed.selection);
  const ofText = text.length < shortest ? [] : [...leadItems(text), ...selectionItems(text), ...packItems(text)];
  return [...partItems(pressed), ...ofText];
}
