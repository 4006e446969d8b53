import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit/marks.ts';
import { empty, waitingRows } from '#core/page/kit/waiting.ts';
import { SECTION_REGISTRY, type CardContext, type Section } from '#core/page/sections.ts';
import { _lmPos, heightOf, widthOf } from '../../shared/grid.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { titleOf } from '../layout/labels.ts';
import { _zvCardPos } from './card-style.ts';

/** The place of a card on the page that it is being drawn on. */
export function _zvCardPosFor(sec: LayoutEntry, context: Partial<CardContext>): string {
  const { x, y } = _lmPos(sec, context._edPageId || context._pageId || sec.page || '');
  return _zvCardPos(sec.w, sec.h, x, y);
}

/** One callback of a card; what goes wrong in it stays with the card. */
function attempt<Result>(section: Section, step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    console.error(`[page] the card ${section.type}:`, error);
    return undefined;
  }
}

/** Stands in a tab of a combined card for a section that can't be drawn. */
export function _entityPlaceholder(type: string): Html {
  return empty({ text: `${titleOf({ type })} has nothing to show here yet.` });
}

/** The content of a section; nothing when it has nothing to show. */
export function _entitySectionBody(type: string, context: CardContext): Html | undefined {
  const section = SECTION_REGISTRY[type];
  const { renderEntity } = section ?? {};
  if (!section || !renderEntity) return undefined;
  let failed = false;
  const drawn = attempt(section, () => renderEntity(context)) ?? ((failed = true), undefined);
  if (failed) return empty({ text: 'This card could not be drawn.', alert: true });
  return String(drawn ?? '').trim() ? (drawn as Html) : undefined;
}

export interface Frame {
  entry: LayoutEntry;
  context: CardContext;
  head: Html | Html[];
  body: Html;
}

/** The element of a card, with the marks by which the editing of the page and other features know it. */
export function cardFrame({ entry, context, head, body }: Frame): Html {
  const pageId = context._edPageId ?? '';
  const own = {
    class: 'card',
    'data-edkey': cardKey(entry),
    'data-edpage': on._edPageLabels[pageId] ?? '',
    'data-edw': widthOf(entry.w),
    'data-edh': heightOf(entry.h),
    style: [_zvCardPosFor(entry, context), `--rows:${heightOf(entry.h)}`].filter(Boolean).join(';'),
  };
  return html`<section${attributes(own)}><header>${head}</header><div class="card-body" data-cardbody="1">${body}</div></section>`;
}

export function cardHead(entry: LayoutEntry, context: CardContext): Html {
  const section = SECTION_REGISTRY[entry.type];
  const count = section && attempt(section, () => section.count?.(context));
  const actions = section && attempt(section, () => section.headerActions?.(context));
  return html`<h2>${titleOf(entry)}</h2>${count !== undefined && figure(count, 'muted')}<span class="grow"></span>${actions}`;
}

/** A card of the page; nothing when its section has nothing to show. */
export function _entitySectionCard(entry: LayoutEntry, context: CardContext): Html | undefined {
  const body = _entitySectionBody(entry.type, context);
  return body && cardFrame({ entry, context, head: cardHead(entry, context), body });
}

/** Stands where a card will be while its data is on its way. */
export function waitingCard(entry: LayoutEntry, context: CardContext): Html {
  const rows = Math.max(1, Math.min(2 * heightOf(entry.h) - 1, 9));
  return cardFrame({ entry, context, head: html`<h2>${titleOf(entry)}</h2>`, body: waitingRows({ rows }) });
}
