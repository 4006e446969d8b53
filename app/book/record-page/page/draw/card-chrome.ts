import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import type { CardContext } from '#core/page/sections.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { foldLooks, isFolded } from './fold.ts';

/** The same card on every record of a type. */
function foldKeyOf(entry: LayoutEntry, { type }: CardContext): string {
  return `${type}/${cardKey(entry)}`;
}

/** How a card looks folded and open, written ahead so that folding never touches its place. */
export function foldMarks(entry: LayoutEntry, context: CardContext, open: string): Record<string, unknown> {
  const folded = isFolded(foldKeyOf(entry, context), entry.collapsed);
  const fold = `${open};align-self:start;height:auto;min-height:0`;
  return {
    style: folded ? fold : open,
    'data-foldkey': foldKeyOf(entry, context),
    'data-folded': folded ? '1' : '0',
    'data-stylefold': fold,
    'data-styleopen': open,
  };
}

export function foldButton(entry: LayoutEntry, context: CardContext): Html {
  const folded = isFolded(foldKeyOf(entry, context), entry.collapsed);
  const { sign, tip } = foldLooks[folded ? 'folded' : 'open'];
  const own = {
    type: 'button',
    class: 'fold',
    title: tip,
    'aria-label': tip,
    'aria-expanded': String(!folded),
    onclick: call('_cdcFoldToggle', element),
  };
  return html`<button${attributes(own)}>${sign}</button>`;
}

/** Two ways to see more of a card: by itself over the page, or taller in its place. */
export function sizeButtons(entry: LayoutEntry): Html {
  const grown = entry._hWas !== undefined;
  return html`<span class="size">
    ${iconButton({ label: 'Open this card large', icon: 'expand', small: true, press: call('_cardDrawerOpen', element) })}
    ${iconButton({ label: grown ? 'Back to its former height' : 'Make this card taller', icon: grown ? 'arrowup' : 'arrowdown', small: true, press: call('_cardGrowToggle', element), more: { 'data-grow': Number(grown) } })}
  </span>`;
}
