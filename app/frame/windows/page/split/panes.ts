import { call, on } from '#core/page/handlers.ts';
import { html, Html } from '#core/page/html.ts';
import { icon, isIcon } from '#core/page/icons/icon.ts';
import { button } from '#core/page/kit/button.ts';

export type Side = 'left' | 'right';
export const sides: readonly Side[] = ['left', 'right'];

/** A record that is read beside the page. */
interface Pane {
  type: string;
  id: string;
  label: string;
  icon: Html | string;
}

const panes: Partial<Record<Side, Pane>> = {};

const sideOf = (text: string): Side => (text === 'left' ? 'left' : 'right');
const other = (side: Side): Side => (side === 'left' ? 'right' : 'left');

function headButton(label: string, title: string, press: ReturnType<typeof call>): Html {
  return button({ label, small: true, press, more: { title, 'aria-label': title } });
}

function paneHtml(side: Side, { type, id, label, icon: mark }: Pane): Html {
  const address = `/?zvsplit=${encodeURIComponent(`${type}:${id}`)}`;
  return html`<section id="zvSplitPane_${side}" class="split-pane ${side}" aria-label="${label}">
    <header>
      ${typeof mark === 'string' && isIcon(mark) ? icon(mark, 13) : mark}
      <span class="grow cut">${label}</span>
      ${headButton('⇄', 'Move this pane to the other side (swaps if both sides are open)', call('_zvSplitSwap', side))}
      ${headButton('⤢', 'Close the pane and open this page full size', call('_zvSplitFull', side))}
      ${headButton('✕', 'Close this pane (the record stays in Recently Viewed)', call('_zvSplitClose', side))}
    </header>
    <iframe title="${label}" src="${address}"></iframe>
  </section>`;
}

/** Takes the pane away and gives the record that it showed; the page gets its room back unless told otherwise. */
function close(side: Side, isSilent = false): Pane | undefined {
  const pane = panes[side];
  delete panes[side];
  document.getElementById(`zvSplitPane_${side}`)?.remove();
  if (!isSilent) _zvSplitApplyMargins();
  return pane;
}

/** Opens a record's page in one half of the window. */
export function _zvSplitOpen(where: string, type: string, id: string, label: string, mark: Html | string): void {
  const side = sideOf(where);
  close(side, true);
  const pane = { type, id, label, icon: mark };
  panes[side] = pane;
  document.body.insertAdjacentHTML('beforeend', paneHtml(side, pane).text);
  _zvSplitApplyMargins();
}

/** Gives the page the part of the window that the panes leave. */
export function _zvSplitApplyMargins(): void {
  const { classList } = document.documentElement;
  for (const side of sides) classList.toggle(`split-${side}`, panes[side] !== undefined);
  on._zvChatStackSync();
}

export function _zvSplitSwap(where: string): void {
  const side = sideOf(where);
  if (!panes[side]) return;
  const moved = close(side, true);
  const met = close(other(side), true);
  if (moved) _zvSplitOpen(other(side), moved.type, moved.id, moved.label, moved.icon);
  if (met) _zvSplitOpen(side, met.type, met.id, met.label, met.icon);
}

export function _zvSplitClose(where: string): void {
  close(sideOf(where));
}

/** The page of the pane takes the whole window. */
export function _zvSplitFull(where: string): void {
  const pane = close(sideOf(where));
  if (pane) void on._openEntityPage(pane.type, pane.id);
}
