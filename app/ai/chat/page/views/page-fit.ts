const gap = 12;
const least = 300;

/** The height of a box that starts `above` pixels down in a scrolling area `room` pixels tall. */
export function _zvChatFitHeight(room: number, above: number): number {
  return Math.max(least, Math.floor(room - above - gap));
}

function scrollerOf({ parentElement: parent }: HTMLElement): HTMLElement | undefined {
  if (!parent || parent === document.body) return undefined;
  return /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : scrollerOf(parent);
}

const sizes = new ResizeObserver(() => requestAnimationFrame(_zvChatFit));
const observed = new WeakSet<Element>();

/**
 * Makes the box of the Chat page as tall as the room under its top edge. It is measured, since the font size zooms the page.
 * The page calls this once it has drawn the box; from then on the box follows every change of size.
 */
export function _zvChatFit(): void {
  const mount = document.getElementById('chatPageMount');
  const box = mount?.firstElementChild;
  if (!mount?.checkVisibility() || !(box instanceof HTMLElement) || !document.getElementById('chatRoomList')) return;
  const area = scrollerOf(mount);
  if (!area) return;
  for (const part of [area, mount].filter((one) => !observed.has(one))) {
    observed.add(part);
    sizes.observe(part);
  }

  const { top, height } = box.getBoundingClientRect();
  const measured = height / box.offsetHeight;
  const zoom = measured > 0.25 && measured < 4 ? measured : 1;
  const wanted = _zvChatFitHeight(area.clientHeight, (top - area.getBoundingClientRect().top) / zoom + area.scrollTop);
  if (Math.abs(wanted - box.offsetHeight) > 1 || box.style.minHeight !== `${least}px`)
    Object.assign(box.style, { height: `${wanted}px`, minHeight: `${least}px` });
  if (area.scrollTop && area.scrollHeight <= area.clientHeight + 1) area.scrollTop = 0;
}
