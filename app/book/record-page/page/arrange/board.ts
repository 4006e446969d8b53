import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { figure } from '#core/page/kit/marks.ts';
import { empty } from '#core/page/kit/waiting.ts';
import type { CardContext } from '#core/page/sections.ts';
import { heightOf, widthOf } from '../../shared/grid.ts';
import { cardKey, type LayoutEntry, type LayoutPage } from '../../shared/layout.ts';
import { _entitySectionBody, cardFrame } from '../draw/card.ts';
import { titleOf } from '../layout/labels.ts';

function head(entry: LayoutEntry): Html {
  const key = cardKey(entry);
  const title = titleOf(entry);
  const own = {
    type: 'button',
    class: 'take',
    title: 'Drag to move; arrow keys move it too',
    'aria-label': `Move ${title}`,
    onkeydown: call('_edArrangeKey', event, key),
  };
  return html`<h2><button${attributes(own)}>${icon('grip', 's')}</button>${title}</h2>
    ${figure(`${widthOf(entry.w)}×${heightOf(entry.h)}`, 'muted')}<span class="grow"></span>
    ${button({ label: 'Move', small: true, press: call('_edMoveMenu', element, key), more: { 'data-edmove': key, 'aria-haspopup': 'menu' } })}
    ${iconButton({ label: 'Take off this page', icon: 'close', small: true, press: call('_edRemoveCard', key) })}`;
}

function grip(entry: LayoutEntry): Html {
  const key = cardKey(entry);
  const own = {
    type: 'button',
    class: 'grip',
    'aria-label': `Resize ${titleOf(entry)}`,
    title: 'Drag to resize; arrow keys do so too',
    onkeydown: call('_edResizeKey', event, key),
    onpointerdown: call('_edPull', event, key),
  };
  return html`<button${attributes(own)}></button>`;
}

/** A card that can be taken by its head and pulled by its corner. What is in it can't be pressed meanwhile. */
function arrangedCard(entry: LayoutEntry, context: CardContext): Html {
  const sections = entry.type === 'group' ? (entry.tabs ?? []) : [entry.type];
  const body =
    sections.map((type) => _entitySectionBody(type, context)).find(Boolean) ?? empty({ text: 'Nothing to show on this record.' });
  return cardFrame({
    entry,
    context,
    head: head(entry),
    body,
    arranged: { take: call('_edTake', event, cardKey(entry)), grip: grip(entry) },
  });
}

/** A page of the record in Arrange mode: its name, and its cards on the cells of the grid. */
export function arrangedPage({ id, label }: LayoutPage, entries: LayoutEntry[], context: CardContext, single: boolean): Html {
  const hint = html`<div class="empty" data-edpagehdr="${id}"><span>Empty page — drop a card’s <b>Move</b> here.</span></div>`;
  const own = { class: 'ed-grid edGridPage arranging', id: single && 'edGrid', 'data-edpageid': id };
  const cards = entries.map((entry) => arrangedCard(entry, context));
  return html`<section class="ed-page" data-page="${id}">
    <header data-edpagehdr="${id}"><h2>${label || id}</h2><span class="muted">${entries.length} card${entries.length !== 1 && 's'}</span></header>
    ${entries.length ? html`<div${attributes(own)}>${cards}</div>` : hint}
  </section>`;
}
