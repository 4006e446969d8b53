interface Size {
  width: number;
  height: number;
}

const clickable =
  'button, a, summary, select, [onclick], [role=button], [role=tab], [role=link], [role=menuitem], .btn, [class^="btn-"], [class*=" btn-"]';
const listRow = '.li, tr, [role=row]';
const bar = '.top, .side, .foot';

let current: HTMLElement | undefined;
let held: HTMLElement | undefined;
let waiting: ReturnType<typeof setTimeout> | undefined;
let hiddenAt = -Infinity;

/** Under a control in the upper half of the window, else over it, and always inside the window. */
export function placeTip(box: DOMRectReadOnly, tip: Size, view: Size): { left: number; top: number } {
  const under = box.top + box.height / 2 < view.height / 2;
  const left = box.left + box.width / 2 - tip.width / 2;
  const top = under ? box.bottom + 7 : box.top - 7 - tip.height;
  return {
    left: Math.round(Math.max(6, Math.min(left, view.width - tip.width - 6))),
    top: Math.round(Math.max(4, Math.min(top, view.height - tip.height - 4))),
  };
}

/** As large as the page lays it out, whatever font size it is zoomed to. */
function layoutSize(control: HTMLElement): Size {
  const { width, height } = control.getBoundingClientRect();
  return { width: width / control.currentCSSZoom, height: height / control.currentCSSZoom };
}

function isSmall(control: HTMLElement): boolean {
  if (control.matches(listRow)) return false;
  const { width, height } = layoutSize(control);
  if (control.closest(listRow)) return control.matches('button, [onclick], [role=button]') && width <= 36 && height <= 36;
  return width <= 240 && height <= 56;
}

/** The words of a button that has only room for its icon. */
function unseenWords(control: HTMLElement): string {
  return getComputedStyle(control).fontSize === '0px' ? control.textContent.trim() : '';
}

/** The small control under the pointer that has a hover text. */
function controlAt(target: Element): HTMLElement | undefined {
  const button = target.closest<HTMLElement>('.btn');
  const titled = button && unseenWords(button) ? button : target.closest<HTMLElement>('[title], [data-zvtip]');
  if (!titled || titled === document.body || titled === document.documentElement) return undefined;
  const pressed = titled.matches(clickable) || getComputedStyle(titled).cursor === 'pointer';
  return pressed && isSmall(titled) ? titled : undefined;
}

/** Takes over the hover text, so that the slow tooltip of the platform never shows on this control. */
function take(control: HTMLElement): string {
  const { title } = control;
  if (title) {
    control.dataset['zvtip'] = title;
    control.removeAttribute('title');
    if (!control.closest(bar)) control.dataset['zvtipBack'] = '1';
    else if (!control.ariaLabel && !control.textContent.trim()) control.ariaLabel = title;
  }
  return control.dataset['zvtip'] ?? unseenWords(control);
}

function giveBack(): void {
  if (held?.dataset['zvtipBack']) {
    held.title ||= held.dataset['zvtip'] ?? '';
    delete held.dataset['zvtip'];
    delete held.dataset['zvtipBack'];
  }
  held = undefined;
}

function tipElement(): HTMLElement {
  const found = document.getElementById('zvFastTip');
  if (found) return found;
  const made = document.createElement('div');
  made.id = 'zvFastTip';
  made.role = 'tooltip';
  made.popover = 'manual';
  document.body.append(made);
  return made;
}

function show(control: HTMLElement): void {
  const text = take(control);
  if (!text || !control.isConnected) return;
  const tip = tipElement();
  tip.textContent = text;
  tip.style.left = tip.style.top = '0';
  tip.showPopover();
  tip.classList.add('on');
  const seen = tip.getBoundingClientRect();
  const zoom = seen.width / tip.offsetWidth || 1;
  const { left, top } = placeTip(control.getBoundingClientRect(), seen, { width: innerWidth, height: innerHeight });
  tip.style.left = `${left / zoom}px`;
  tip.style.top = `${top / zoom}px`;
}

function hide(): void {
  clearTimeout(waiting);
  const tip = document.getElementById('zvFastTip');
  if (!tip?.classList.contains('on')) return;
  tip.classList.remove('on');
  tip.hidePopover();
  hiddenAt = performance.now();
}

function leave(): void {
  hide();
  giveBack();
  current = undefined;
}

function follow(event: PointerEvent): void {
  const control = controlAt(event.target as Element);
  if (control === current) return;
  leave();
  if (!control) return;
  const warm = performance.now() - hiddenAt < 400;
  current = held = control;
  take(control);
  waiting = setTimeout(() => control === current && show(control), warm ? 30 : control.closest(bar) ? 150 : 350);
}

document.addEventListener('pointerover', follow);
document.addEventListener('pointerdown', hide);
document.addEventListener('scroll', hide, { capture: true, passive: true });
document.documentElement.addEventListener('pointerleave', leave);
