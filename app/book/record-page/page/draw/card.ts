import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { empty, waitingRows } from '#core/page/kit/waiting.ts';
import { SECTION_REGISTRY, type CardContext, type Section } from '#core/page/sections.ts';
import { _lmPos, heightOf, widthOf } from '../../shared/grid.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { bandInCard } from '../band/band.ts';
import { _cardEditing } from '../editing.ts';
import { titleOf } from '../layout/labels.ts';
import { foldButton, foldMarks, sizeButtons } from './card-chrome.ts';
import { idsOf } from './card-ids.ts';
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
  if (context.mode === 'room') return on._roomSectionBody(type, context) || undefined;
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
  /** In Arrange mode: the card is taken by its head and pulled by its corner, and what is in it can't be pressed. */
  arranged?: { take: Call; grip: Html };
}

/** Which form of the record's own a card shows; a shared view has none. */
const formIn = ({ type }: LayoutEntry, { mode }: CardContext): ReturnType<typeof _cardEditing> =>
  mode === 'room' ? undefined : _cardEditing(type);

/** The element of a card, with the marks by which the editing of the page and other features know it. */
export function cardFrame({ entry, context, head, body, arranged }: Frame): Html {
  const place = _zvCardPosFor(entry, context);
  const accent = /^#[\da-f]{3,8}$/i.test(entry.accent ?? '') && `--card-accent:${entry.accent}`;
  const fills = context._fill && entry.type === 'group' && 'min-height:calc(100 * var(--vh) - 230px);max-height:none';
  const open = [place, accent, `--rows:${heightOf(entry.h)}`, fills].filter(Boolean).join(';');
  const folding = arranged ? undefined : foldMarks(entry, context, open);
  const { tab, pane } = arranged ? {} : idsOf(entry.type, context);
  const own = {
    id: pane,
    'aria-labelledby': tab,
    'aria-label': tab ? undefined : titleOf(entry),
    class: arranged ? 'card arrange' : formIn(entry, context) ? 'card editing' : 'card',
    'data-edkey': cardKey(entry),
    'data-form': arranged ? undefined : formIn(entry, context),
    'data-edpage': on._edPageLabels[context._edPageId ?? ''] ?? '',
    'data-edw': widthOf(entry.w),
    'data-edh': heightOf(entry.h),
    style: open,
    onkeydown: !arranged && formIn(entry, context) && call('_cardEditKey', event),
    ...folding,
  };
  const content = attributes({
    class: 'card-body',
    'data-cardbody': '1',
    hidden: folding?.['data-folded'] === '1',
    inert: Boolean(arranged),
  });
  const headed = html`<header${attributes({ onpointerdown: arranged?.take })}>${head}</header>`;
  return html`<section${attributes(own)}>${headed}${arranged?.grip}${context.mode !== 'room' && bandInCard(entry.type, context)}<div${content}>${body}</div></section>`;
}

/** The head of a form: what it is a form of, how saving goes, and the two ways out. */
function formHead(title: Html): Html {
  return html`${title}<span class="muted cut sm" role="status"></span><span class="grow"></span>
    ${button({ label: 'Cancel', small: true, press: call('_cardEditCancel', element) })}
    ${button({ label: 'Save', small: true, kind: 'primary', press: call('_cardEditSave', element) })}`;
}

export function cardTitle(entry: LayoutEntry, context: CardContext): Html {
  return html`<h2${attributes({ id: idsOf(entry.type, context).tab })}>${titleOf(entry)}</h2>`;
}

/** The head of a card: its title and count, what a reader may do to any card, and the card's own buttons. */
export function cardHead(entry: LayoutEntry, context: CardContext, title: Html = cardTitle(entry, context)): Html {
  // The older details card grows beside the form, and has none itself.
  if (formIn(entry, context) && SECTION_REGISTRY[entry.type]?.saveFields) return formHead(title);
  // What the head of a card counts and offers is about the user's own record.
  const section = context.mode === 'room' ? undefined : SECTION_REGISTRY[entry.type];
  const count = section && attempt(section, () => section.count?.(context));
  const actions = section && attempt(section, () => section.headerActions?.(context));
  const number = { id: idsOf(entry.type, context).count, class: 'num muted' };
  const [fold, size] = entry.alone ? [] : [foldButton(entry, context), sizeButtons(entry)];
  return html`${fold}${title}${count !== undefined && html`<span${attributes(number)}>${count}</span>`}${size}<span class="grow"></span>${actions}`;
}

/** Brings the head of a card in step with what it shows now. */
export function _edCardHead(card: Element, context: CardContext): void {
  const entry = on._entityDetailState?.layout?.find((one) => one.type === (card as HTMLElement).dataset['edkey']);
  const head = card.querySelector(':scope > header');
  if (entry && head) head.innerHTML = cardHead(entry, context).text;
}

/** A card of the page; nothing when its section has nothing to show. */
export function _entitySectionCard(entry: LayoutEntry, context: CardContext): Html | undefined {
  const body = _entitySectionBody(entry.type, context);
  return body && cardFrame({ entry, context, head: cardHead(entry, context), body });
}

/** Stands where a card will be while its data is on its way. */
export function waitingCard(entry: LayoutEntry, context: CardContext): Html {
  const rows = Math.max(1, Math.min(2 * heightOf(entry.h) - 1, 9));
  return cardFrame({
    entry,
    context,
    head: cardTitle(entry, context),
    body: waitingRows({ rows, marks: entry.type === 'contacts' }),
  });
}
