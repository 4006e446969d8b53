import { call, on, type Handlers } from '#core/page/handlers.ts';
import { html, Html } from '#core/page/html.ts';
import { icon, isIcon } from '#core/page/icons/icon.ts';
import { button } from '#core/page/kit/button.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { showConfirm } from '#core/page/questions.ts';

export type Side = 'left' | 'right';
export const sides: readonly Side[] = ['left', 'right'];

/** A record that is read beside the page, or where the user went from there. */
interface Pane {
  stop: NonNullable<typeof on._navCur>;
  label: string;
  icon: Html | string;
  place: HTMLElement;
}

const panes: Record<Side, Pane | undefined> = { left: undefined, right: undefined };

const sideOf = (text: string): Side => (text === 'left' ? 'left' : 'right');

function headButton(label: string, title: string, press: ReturnType<typeof call>): Html {
  return button({ label, small: true, press, more: { title, 'aria-label': title } });
}

function headHtml(side: Side, { label, icon: mark }: Pane): Html {
  return html`${typeof mark === 'string' && isIcon(mark) ? icon(mark, 13) : mark}
    <span class="grow cut">${label}</span>
    ${headButton('⇄', 'Move this pane to the other side (swaps if both sides are open)', call('_zvSplitSwap', side))}
    ${headButton('⤢', 'Close the pane and open this page full size', call('_zvSplitFull', side))}
    ${headButton('✕', 'Close this pane (the record stays in Recently Viewed)', call('_zvSplitClose', side))}`;
}

/** Puts a pane at its side and names what it shows. Its page stays as it is, with all that is typed there. */
function paint(side: Side): void {
  const pane = panes[side];
  if (!pane) return;
  const { place, label } = pane;
  Object.assign(place, { id: `zvSplitPane_${side}`, className: `split-pane ${side}`, ariaLabel: label });
  place.querySelector('header')!.innerHTML = headHtml(side, pane).text;
  frameOf(pane).title = label;
}

function frameOf({ place }: Pane): HTMLIFrameElement {
  return place.querySelector('iframe')!;
}

/** The app's page in a pane; its functions come once it has loaded. */
function pageIn(pane: Pane): (Window & Partial<Handlers>) | null {
  return frameOf(pane).contentWindow as (Window & Partial<Handlers>) | null;
}

/** Whether the page in a pane would ask before it is left. */
function holdsTyped(side: Side): boolean {
  const page = panes[side] && pageIn(panes[side]);
  return page?.dispatchEvent(new Event('beforeunload', { cancelable: true })) === false;
}
// Who ends the app asks its windows alone.
asksBeforeLeaving(() => sides.some(holdsTyped));

/** A frame that is taken away asks nobody. */
async function mayGo(side: Side): Promise<boolean> {
  return showConfirm('Discard what you typed?', [`It is not saved yet in ${panes[side]?.label}.`], 'Discard');
}

/** Takes the pane away and gives what it showed; the page gets its room back. */
function close(side: Side): Pane | undefined {
  const pane = panes[side];
  panes[side] = undefined;
  pane?.place.remove();
  _zvSplitApplyMargins();
  return pane;
}

/** Opens a record's page in one half of the window; false when the pane that is there is to stay. */
export async function _zvSplitOpen(where: string, type: string, id: string, label: string, mark: Html | string): Promise<boolean> {
  const side = sideOf(where);
  if (holdsTyped(side) && !(await mayGo(side))) return false;
  close(side);
  const place = document.createElement('section');
  place.innerHTML = html`<header></header><iframe src="/?zvsplit=${encodeURIComponent(`${type}:${id}`)}"></iframe>`.text;
  panes[side] = { stop: { kind: 'entity', type, id }, label, icon: mark, place };
  paint(side);
  document.body.append(place);
  _zvSplitApplyMargins();
  return true;
}

/** Gives the page the part of the window that the panes leave. */
export function _zvSplitApplyMargins(): void {
  const { classList } = document.documentElement;
  for (const side of sides) classList.toggle(`split-${side}`, panes[side] !== undefined);
  on._zvChatStackSync();
}

export function _zvSplitSwap(where: string): void {
  if (!panes[sideOf(where)]) return;
  [panes.left, panes.right] = [panes.right, panes.left];
  sides.forEach(paint);
  _zvSplitApplyMargins();
}

export async function _zvSplitClose(where: string): Promise<void> {
  const side = sideOf(where);
  if (!holdsTyped(side) || (await mayGo(side))) close(side);
}

/** The page of the pane takes the whole window. */
export async function _zvSplitFull(where: string): Promise<void> {
  const side = sideOf(where);
  if (holdsTyped(side) && !(await mayGo(side))) return;
  const stop = close(side)?.stop;
  if (stop?.kind === 'entity') void on._openEntityPage(stop.type, stop.id);
  else if (stop) void on.goPanel(stop.panel);
}

/** Names what a pane shows now, once the user went on in there. */
function followPane(side: Side): void {
  const pane = panes[side];
  if (!pane) return;
  const page = pageIn(pane);
  const stop = page?._navCur;
  if (!stop || JSON.stringify(stop) === JSON.stringify(pane.stop)) return;
  const mark = stop.kind === 'entity' ? on._zvDockIconFor(stop.type, { id: stop.id }) : 'grid';
  Object.assign(pane, { stop, label: page._navLocLabel?.(stop) ?? '', icon: mark });
  paint(side);
}
// Each visit is noted where all windows and panes hear of it.
addEventListener('storage', () => sides.forEach(followPane));
