import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { isPages, type LayoutEntry, type LayoutPage } from '../../shared/layout.ts';
import { _lmEnsureXY } from '../../shared/placing.ts';
import { type AroundPage, aroundContainer, aroundTab } from '../around/tabs.ts';
import { arrangedPage } from '../arrange/board.ts';
import { _entitySectionCard, waitingCard } from './card.ts';
import { _edCardCtx } from './context.ts';
import { _entityGroupCard } from './group-card.ts';
import { _zvFlowPageHtml, inLanes, type PageCard } from './lanes.ts';
import { _edPageTabStrip, _edSplitPages } from './pages.ts';
import { cardsToDraw, sectionsOf } from './which-cards.ts';

export interface Board {
  layout: LayoutEntry[];
  /** The cards to draw, in the order of the layout. */
  cards: LayoutEntry[];
  /** The sections whose data is still on its way. */
  pending: ReadonlySet<string>;
  context: CardContext;
  /** The page that shows first. */
  active?: string | undefined;
  /** The pages that show what lives around the record. */
  around: AroundPage[];
  /** Is told of each card as it is written. */
  placed?(card: PlacedCard): void;
}

/** One page of a record with its cards; `single` when the layout has no other. */
export interface Sheet {
  page: LayoutPage;
  entries: LayoutEntry[];
  single: boolean;
}

/** A card and where it stands: all that it takes to write it again by itself. */
export interface PlacedCard extends PageCard {
  sheet: Sheet;
  inLane: boolean;
}

/** The record types whose pages other features dress when they stand in lanes. */
const lanePages: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'lead']);

export function isWaiting(entry: LayoutEntry, pending: Board['pending']): boolean {
  return sectionsOf([entry]).some((type) => pending.has(type));
}

function drawCard({ entry, context }: PageCard, pending: Board['pending']): Html | undefined {
  if (isWaiting(entry, pending)) return waitingCard(entry, context);
  if (entry.type === 'group') return _entityGroupCard(entry, context);
  const drawn = _entitySectionCard(entry, context);
  on._edEmptyCards[entry.type] = !drawn;
  return drawn;
}

/** One card of a board that stands already, with what has been loaded since; nothing when it has nothing to show. */
export function writeCardAgain({ entry, context, inLane }: PlacedCard, board: Board): Html | undefined {
  const draw = (): Html | undefined => drawCard({ entry, context: { ...context, ...board.context } }, board.pending);
  return inLane ? inLanes(draw) : draw();
}

/**
 * Gives each card a cell before any is drawn: one without would flow past every row that is taken, far below the others.
 * Cards that this record has no use for get theirs too, for the layout is that of all records of the type.
 */
function placeAll(layout: readonly LayoutEntry[], pages: readonly LayoutPage[]): void {
  const cards = cardsToDraw(layout, null, true);
  for (const { id } of pages)
    if (
      _lmEnsureXY(
        cards.filter(({ page }) => page === id),
        id,
      )
    )
      on._edLayoutDirty = true;
}

export function writeSheet(board: Board, sheet: Sheet): Html {
  const { page, entries, single } = sheet;
  const alone = entries.length === 1 && board.context.mode !== 'room';
  const context = { ..._edCardCtx(board.context, page.id), ...(alone && { _fill: true }) };
  const cards = entries.map((entry) => ({ entry, context }));
  const own = { id: single && board.context.mode !== 'room' && 'edGrid', 'data-edpageid': page.id };
  let shown = 0;
  const draw = (card: PageCard): Html | undefined => {
    board.placed?.({ ...card, sheet, inLane: on._zvFlowRender });
    const drawn = drawCard(card, board.pending);
    if (drawn) shown++;
    return drawn;
  };
  const flowing = lanePages.has(context.type) ? 'edGridPage edFlowPage' : 'edGridPage';
  const laned = _zvFlowPageHtml(cards, page.id, draw, { ...own, class: flowing });
  if (!shown)
    return empty({
      text: 'Nothing to show here yet.',
      action: button({ label: 'Choose cards', small: true, press: call('_edCustomize') }),
    });
  return laned || html`<div${attributes({ ...own, class: 'ed-grid edGridPage' })}>${cards.map(draw)}</div>`;
}

/** A page of the shipped layout may hold only cards that this app has no feature for; it has no tab until it does. */
function isKnown({ cards }: { cards: LayoutEntry[] }): boolean {
  return !cards.length || sectionsOf(cards).some((type) => Object.hasOwn(SECTION_REGISTRY, type));
}

function container(page: LayoutPage, content: Html, shown: boolean): Html {
  return html`<div${attributes({ class: 'ed-page', role: 'tabpanel', 'aria-label': page.label, 'data-page': page.id, hidden: !shown })}>${content}</div>`;
}

function arrangedPages({ layout, cards, context }: Board, split: ReturnType<typeof _edSplitPages>): Html {
  const pages =
    split ??
    layout
      .find(isPages)
      ?.pages?.slice(0, 1)
      .map((page) => ({ page, cards })) ??
    [];
  const written = pages.map(({ page, cards: own }) => arrangedPage(page, own, _edCardCtx(context, page.id), !split));
  return context.mode === 'room' ? html`${written}` : html`<div class="ed-body" id="edBody">${written}</div>`;
}

/** The tabs and the pages of a record, all but one of them hidden. */
export function writeBoard(board: Board): Html {
  const { layout, cards } = board;
  const pagesHere = layout.find(isPages)?.pages ?? [];
  const [first] = pagesHere;
  on._edPageLabels = Object.fromEntries(pagesHere.map(({ id, label }) => [id, label]));
  placeAll(layout, pagesHere);
  const split = _edSplitPages(layout, cards);
  if (on._edInlineEdit) return arrangedPages(board, split);
  on._edEmptyCards = {};
  const { around } = board;
  const only = (): Html | undefined => first && writeSheet(board, { page: first, entries: cards, single: true });
  // A shared view stands within the body of the record's page.
  if (board.context.mode === 'room') return html`${only()}`;
  if (!split && !around.length) return html`<div class="ed-body" id="edBody">${only()}</div>`;
  const own = split?.filter(isKnown) ?? (first ? [{ page: first, cards }] : []);
  const active =
    [...own.map(({ page }) => page.id), ...around.map(({ id }) => id)].find((id) => id === board.active) ?? own[0]?.page.id ?? '';
  const pages = own.map(({ page, cards: entries }) =>
    container(page, writeSheet(board, { page, entries, single: !split }), page.id === active),
  );
  const tabs = around.map((page) => aroundTab(page, page.id === active));
  return html`${_edPageTabStrip(
    own.map(({ page }) => page),
    active,
    tabs,
  )}
    <div class="ed-body" id="edBody">${pages}${around.map((page) => aroundContainer(page, page.id === active))}</div>`;
}
