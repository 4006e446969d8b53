import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty } from '#core/page/kit/waiting.ts';
import type { CardContext } from '#core/page/sections.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { _sectionLabelScoped, titleOf } from '../layout/labels.ts';
import { _entityPlaceholder, _entitySectionBody, cardFrame, cardHead } from './card.ts';

/** A combined card is 3 rows high until somebody sizes it. */
const usualHeight = 3;

/** The key that a card's element bears; a combined card may have been stored without any. */
export function keyOnPage(entry: LayoutEntry): string {
  return cardKey(entry) || 'grp';
}

function tabButton(type: string, group: string, first: boolean): Html {
  const own = {
    type: 'button',
    role: 'tab',
    class: first ? 'cap on' : 'cap',
    'aria-selected': String(first),
    tabindex: first ? 0 : -1,
    'data-group': group,
    'data-tab': type,
    onclick: call('_edGroupTab', element),
  };
  return html`<button${attributes(own)}>${_sectionLabelScoped(type, true)}</button>`;
}

function pane(type: string, group: string, first: boolean, context: CardContext): Html {
  const own = { role: 'tabpanel', 'data-group': group, 'data-tab': type, hidden: !first };
  return html`<div${attributes(own)}>${_entitySectionBody(type, context) ?? _entityPlaceholder(type)}</div>`;
}

/** A card with one tab for each of its sections. */
export function _entityGroupCard(grp: LayoutEntry, context: CardContext): Html {
  const entry = { ...grp, id: keyOnPage(grp), h: grp.h || usualHeight };
  const types = grp.tabs ?? [];
  if (!types.length) return cardFrame({ entry, context, head: cardHead(entry, context), body: empty({ text: 'Empty combined card.' }) });
  const buttons = types.map((type, at) => tabButton(type, entry.id, at === 0));
  const head = cardHead(entry, context, html`<div class="tabs caps" role="tablist" aria-label="${titleOf(entry)}">${buttons}</div>`);
  return cardFrame({ entry, context, head, body: html`${types.map((type, at) => pane(type, entry.id, at === 0, context))}` });
}

/** Shows the pane of a pressed tab in its combined card. */
export function _edGroupTab(pressed: HTMLElement): void {
  const { tab } = pressed.dataset;
  for (const one of pressed
    .closest('.card')
    ?.querySelectorAll<HTMLElement>(`[data-group="${CSS.escape(pressed.dataset['group'] ?? '')}"]`) ?? []) {
    const shown = one.dataset['tab'] === tab;
    if (one.role === 'tabpanel') one.hidden = !shown;
    else {
      one.classList.toggle('on', shown);
      one.ariaSelected = String(shown);
      one.tabIndex = shown ? 0 : -1;
    }
  }
}
