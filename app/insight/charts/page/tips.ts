import { _zvZfix } from '#core/page/page-zoom.ts';

const gap = 12;
const edge = 8;
let box: HTMLElement | undefined;

function tipBox(): HTMLElement {
  box ??= Object.assign(document.createElement('div'), { className: 'zvc-tip', hidden: true });
  if (!box.isConnected) document.body.append(box);
  return box;
}

function place(tip: HTMLElement, { clientX, clientY }: PointerEvent): void {
  const { width, height } = tip.getBoundingClientRect();
  const isPast = { x: clientX + gap + width > innerWidth - edge, y: clientY + gap + height > innerHeight - edge };
  tip.style.left = `${_zvZfix(isPast.x ? clientX - gap - width : clientX + gap)}px`;
  tip.style.top = `${_zvZfix(isPast.y ? clientY - gap - height : clientY + gap)}px`;
}

const followed = new WeakSet<HTMLElement>();

/** Shows the text of whatever is under the pointer and carries a `data-tip`. */
export function followTips(host: HTMLElement): void {
  if (followed.has(host)) return;
  followed.add(host);
  host.addEventListener('pointermove', (move) => {
    const text = (move.target as Element).closest<HTMLElement>('[data-tip]:not([data-tip=""])')?.dataset['tip'];
    const tip = tipBox();
    tip.hidden = !text;
    if (!text) return;
    tip.textContent = text;
    place(tip, move);
  });
  host.addEventListener('pointerleave', () => (tipBox().hidden = true));
}
