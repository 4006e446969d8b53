import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { _lmEnsurePages, type LayoutEntry } from '../../shared/layout.ts';
import { writeBoard } from '../draw/body.ts';
import { paint } from '../draw/paint.ts';
import { cardsToDraw } from '../draw/which-cards.ts';

/** The cards of a shared view, as its layout places them; while they are arranged they can be taken and pulled. */
export function _edViewBoard(layout: LayoutEntry[], context: CardContext): Html {
  _lmEnsurePages(layout);
  return writeBoard({ layout, cards: cardsToDraw(layout, null, on._edInlineEdit), context, pending: new Set(), around: [] });
}

/** Writes a shared view into its place. A card that says the same stays as the user left it, unless the cards are being arranged. */
export function _edPaintView(mount: HTMLElement, content: Html): void {
  if (on._edInlineEdit) return void (mount.innerHTML = content.text);
  // The page around it scrolls, and would jump if the view were shorter for a moment.
  mount.style.minHeight = `${mount.offsetHeight}px`;
  paint(mount, content, () => {});
  mount.style.minHeight = '';
}
