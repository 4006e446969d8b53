import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import { _lmRect, LM_COLS, type Rect } from '../../shared/grid.ts';
import type { LayoutEntry } from '../../shared/layout.ts';

export interface PageCard {
  entry: LayoutEntry;
  context: CardContext;
}
interface Piece {
  rect: Rect;
  drawn: Html;
}
/** From column `x` to just before `x2`. */
type Span = Pick<Rect, 'x' | 'x2'>;

/** The groups between which a straight line runs without touching a card. */
function cut(pieces: readonly Piece[], from: 'x' | 'y'): Piece[][] {
  const to = `${from}2` as const;
  const groups: Piece[][] = [];
  let end = 0;
  for (const piece of pieces.toSorted((a, b) => a.rect[from] - b.rect[from])) {
    if (!groups.length || piece.rect[from] >= end) groups.push([]);
    groups.at(-1)?.push(piece);
    end = Math.max(end, piece.rect[to]);
  }
  return groups;
}

/** Rows that share the same lanes stay together, so that a short card leaves no hole beside a tall one. */
function bandsOf(pieces: readonly Piece[]): Piece[][] {
  const bands: Piece[][] = [];
  for (const row of cut(pieces, 'y')) {
    const above = bands.at(-1) ?? [];
    const together = [...above, ...row];
    if (above.length && cut(together, 'x').length > 1) bands[bands.length - 1] = together;
    else bands.push(row);
  }
  return bands;
}

function spanOf(pieces: readonly Piece[]): Span {
  return { x: Math.min(...pieces.map(({ rect }) => rect.x)), x2: Math.max(...pieces.map(({ rect }) => rect.x2)) };
}

function write(pieces: Piece[], within: Span): Html | undefined {
  const lanes = cut(pieces, 'x');
  const { x, x2 } = spanOf(pieces);
  if (lanes.length > 1 || x > within.x || x2 < within.x2) return writeLanes(lanes, within);
  if (pieces.length === 1) return pieces[0]?.drawn;
  const bands = bandsOf(pieces);
  const written = bands.length > 1 ? bands.map((band) => write(band, within)) : [];
  return written.length && written.every(Boolean) ? html`${written}` : undefined;
}

function writeLanes(lanes: Piece[][], within: Span): Html | undefined {
  const written = lanes.map((lane) => {
    const own = spanOf(lane);
    const content = write(lane, own);
    return content && html`<div class="lane" style="grid-column:${own.x - within.x + 1}/span ${own.x2 - own.x}">${content}</div>`;
  });
  return written.every(Boolean) ? html`<div class="lanes" style="--columns:${within.x2 - within.x}">${written}</div>` : undefined;
}

/** Where this record has no card for a lane, its neighbours take the room. */
function fill(pieces: readonly Piece[]): Piece[] {
  const lanes = cut(pieces, 'x').map((lane) => ({ lane, own: spanOf(lane) }));
  return lanes.flatMap(({ lane, own }, at) => {
    const x = at ? own.x : 1;
    const x2 = lanes[at + 1]?.own.x ?? LM_COLS + 1;
    return lane.map(({ rect, drawn }) => ({
      drawn,
      rect: { ...rect, x: rect.x === own.x ? x : rect.x, x2: rect.x2 === own.x2 ? x2 : rect.x2 },
    }));
  });
}

/** A card that is written meanwhile takes no cells of the grid. */
export function inLanes<Written>(draw: () => Written): Written {
  on._zvFlowRender = true;
  try {
    return draw();
  } finally {
    on._zvFlowRender = false;
  }
}

/**
 * The cards of a page as they were arranged, each as tall as its content, with no holes below short ones. Empty for an
 * arrangement that no straight lines divide, which keeps to the cells of the grid.
 */
export function _zvFlowPageHtml(
  cards: readonly PageCard[],
  pageId: string,
  draw: (card: PageCard) => Html | undefined,
  more: Record<string, unknown> = {},
): Html | '' {
  const pieces = cards.flatMap((card) => {
    const drawn = inLanes(() => draw(card));
    return drawn ? [{ drawn, rect: _lmRect(card.entry, pageId) }] : [];
  });
  const content = pieces.length ? write(pieces.length < cards.length ? fill(pieces) : pieces, { x: 1, x2: LM_COLS + 1 }) : html``;
  return content ? html`<div${attributes(more)}>${content}</div>` : '';
}
