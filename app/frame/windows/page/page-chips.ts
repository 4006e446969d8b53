import { onMac } from '#core/page/on-mac.ts';
import { call, on } from '#core/page/handlers.ts';
import type { Call, Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { panelOf, shownPanel } from '#core/page/panels.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { here } from './opened-as.ts';

const homePage = 'summary';
const ids = ['zvPagePopBtn', 'zvPageMinBtn', 'zvPageCardBtn', 'zvPageContactsBtn'];

/** Takes the buttons off a page that is being put aside. */
export function removePageChips(): void {
  for (const id of ids) document.getElementById(id)?.remove();
}

function chip(id: string | undefined, label: string, icon: IconKey, press?: Call): Html {
  return iconButton({ label, icon, small: true, ...(press && { press }), more: { id, 'data-page-chip': true } });
}

/** A person or an account can leave the app as a card. */
function cardChips({ type, id }: { type: string; id: string }): Html[] {
  if (!isAccount(type) && type !== 'contact' && type !== 'lead') return [];
  const card = chip(ids[2], 'Save as a contact card, or drag it to another app', 'contact');
  return onMac ? [chip(ids[3], 'Add to the Contacts app', 'useradd', call('_zvPageToContacts', type, id)), card] : [card];
}

export function _zvPageToContacts(type: string, id: string): Promise<void> {
  const name = on._navLocLabel(on._navCur);
  return on._zvToContactsApp(type, id, name, document.querySelector<HTMLButtonElement>(`#${ids[3]}`) ?? undefined);
}

/** What gives the page a window of its own; nothing in the window that it has. */
function popOutOf(panel: string, record: { type: string; id: string } | undefined): Call | undefined {
  if (record) return here.record?.type === record.type && here.record.id === record.id ? undefined : call('_zvPagePopOut');
  if (here.panel === panel && !here.record) return undefined;
  return panel === 'inbox' ? call('_zvInboxWinOpen') : call('_zvPanelPopOut', panel);
}

/** Puts the page's own buttons beside the chat's: into a window of its own, and onto the shelf. */
export function drawPageChips(): void {
  removePageChips();
  const panel = shownPanel();
  const stop = on._navCur;
  const record = stop?.kind === 'entity' ? stop : undefined;
  if (panel === homePage || (!record && panelOf(panel)?.within)) return;
  const popOut = popOutOf(panel, record);
  const minimise = record ? call('_zvPageMinimize') : call('_zvPanelMinimize', panel);
  const chips = [
    ...(record ? cardChips(record) : []),
    ...(popOut ? [chip(ids[0], 'Open in its own window', 'external', popOut)] : []),
    chip(ids[1], 'Put aside', 'shrink', minimise),
  ];
  document.body.insertAdjacentHTML('beforeend', chips.join(''));
  const card = document.getElementById('zvPageCardBtn');
  if (card && record) on._zvExportChip(card, { type: record.type, id: record.id });
  on._zvChatStackSync();
}
