import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty } from '#core/page/kit/waiting.ts';
import type { CardContext } from '#core/page/sections.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { _sectionLabelScoped, titleOf } from '../layout/labels.ts';
import { _entityPlaceholder, _entitySectionBody, cardFrame, cardHead } from './card.ts';
import { idsOf } from './card-ids.ts';

/** A combined card is 3 rows high until somebody sizes it. */
const usualHeight = 3;

/** The key that a card's element bears; a combined card may have been stored without any. */
export function keyOnPage(entry: LayoutEntry): string {
  return cardKey(entry) || 'grp';
}

function tabButton(type: string, group: string, first: boolean, context: CardContext): Html {
  const own = {
    id: idsOf(type, context).tab,
    type: 'button',
    role: 'tab',
    class: ['cap', first && 'on', context.mode === 'room' && 'room-tab'].filter(Boolean).join(' '),
    'aria-selected': String(first),
    tabindex: first ? 0 : -1,
    'data-group': group,
    'data-tab': type,
    onclick: call('_edGroupTab', element),
  };
  return html`<button${attributes(own)}>${_sectionLabelScoped(type, true)}</button>`;
}

function pane(type: string, group: string, first: boolean, context: CardContext): Html {
  const { tab, pane: id } = idsOf(type, context);
  const own = {
    id,
    role: 'tabpanel',
    'aria-labelledby': tab,
    class: context.mode === 'room' && 'room-pane',
    'data-group': group,
    'data-tab': type,
    hidden: !first,
  };
  return html`<div${attributes(own)}>${_entitySectionBody(type, context) ?? _entityPlaceholder(type)}</div>`;
}

/** A card with one tab for each of its sections. */
export function _entityGroupCard(grp: LayoutEntry, context: CardContext): Html {
  const entry = { ...grp, id: keyOnPage(grp), h: grp.h || usualHeight };
  const types = grp.tabs ?? [];
  const none = context.mode === 'room' ? 'Empty combined card — add tabs in Customize layout.' : 'Empty combined card.';
  if (!types.length) return cardFrame({ entry, context, head: cardHead(entry, context), body: empty({ text: none }) });
  const buttons = types.map((type, at) => tabButton(type, entry.id, at === 0, context));
  const head = cardHead(entry, context, html`<div class="tabs caps" role="tablist" aria-label="${titleOf(entry)}">${buttons}</div>`);
  return cardFrame({ entry, context, head, body: html`${types.map((type, at) => pane(type, entry.id, at === 0, context))}` });
}

/** The same in a shared view, as wide as the page until somebody sizes it. */
export function _roomGroupCard(grp: LayoutEntry, context: object): Html {
  return _entityGroupCard({ ...grp, w: grp.w || 12 }, { ...context, mode: 'room' } as CardContext);
}

export function _edGroupTab(pressed: HTMLElement): void {
  _roomSwitchTab(pressed.closest('.card'), pressed.dataset['group'] ?? '', pressed.dataset['tab'] ?? '');
}

/** Shows one tab of one combined card within `root`. */
export function _roomSwitchTab(root: Element | null, group: string, tab: string): void {
  for (const one of root?.querySelectorAll<HTMLElement>(`[data-group="${CSS.escape(group)}"]`) ?? []) {
    const shown = one.dataset['tab'] === tab;
    if (one.role === 'tabpanel') one.hidden = !shown;
    else {
      one.classList.toggle('on', shown);
      one.ariaSelected = String(shown);
      one.tabIndex = shown ? 0 : -1;
    }
  }
}

/** A combined card that is drawn anew goes on showing the tab that was chosen, if it still has it. */
export function keepTab(old: Element, fresh: Element): void {
  const { group = '', tab = '' } = old.querySelector<HTMLElement>('[role=tab][data-group][aria-selected=true]')?.dataset ?? {};
  if (fresh.querySelector(`[role=tab][data-group="${CSS.escape(group)}"][data-tab="${CSS.escape(tab)}"]`))
    _roomSwitchTab(fresh, group, tab);
}
