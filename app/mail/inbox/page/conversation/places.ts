import type { Html } from '#core/page/html.ts';
import { type Anchor, openFloat } from '#core/page/kit/float.ts';

/** Opens a popover under its one fixed id, in the place of an open one. */
export function openPop(id: string, anchor: Anchor, label: string, content: Html): HTMLElement {
  document.getElementById(id)?.remove();
  return Object.assign(openFloat(anchor, { content, label, side: 'end' }), { id });
}

/** Runs `work` once the page has shown what was drawn before. */
export function afterFrame(work: () => unknown): void {
  requestAnimationFrame(() => setTimeout(work));
}
