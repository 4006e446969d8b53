import { call, on } from '#core/page/handlers.ts';
import { panelOf, shownPanel } from '#core/page/panels.ts';
import { iconButton } from '#core/page/kit/button.ts';

const homePage = 'summary';
const ids = ['zvPagePopBtn', 'zvPageMinBtn'];

/** Takes the buttons off a page that is being put aside. */
export function removePageChips(): void {
  for (const id of ids) document.getElementById(id)?.remove();
}

/** Puts the page's own buttons beside the chat's: into a window of its own, and onto the shelf. */
export function drawPageChips(): void {
  removePageChips();
  const panel = shownPanel();
  const isRecord = on._navCur?.kind === 'entity';
  if (panel === homePage || (!isRecord && panelOf(panel)?.within)) return;
  const popOut = isRecord ? call('_zvPagePopOut') : call('_zvPanelPopOut', panel);
  const minimise = isRecord ? call('_zvPageMinimize') : call('_zvPanelMinimize', panel);
  const chips = [
    iconButton({ label: 'Open in its own window', icon: 'external', small: true, press: popOut, more: { id: ids[0], 'data-page-chip': true } }),
    iconButton({ label: 'Put aside', icon: 'shrink', small: true, press: minimise, more: { id: ids[1], 'data-page-chip': true } }),
  ];
  document.body.insertAdjacentHTML('beforeend', chips.join(''));
  on._zvChatStackSync();
}
