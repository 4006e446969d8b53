import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { entitySignals, type Signals } from '../../shared/layout-routes.ts';
import { _lmEnsurePages, type LayoutEntry } from '../../shared/layout.ts';
import { pagesAround } from '../around/pages-around.ts';
import { keepOpen } from '../around/tabs.ts';
import { drawMap, redrawHeader } from '../band/band.ts';
import { _zvLayoutScope } from '../layout/scope.ts';
import type { PageState } from '../page-state.ts';
import { previewPlace } from '../preview.ts';
import { loadFieldSources, markFieldSources } from '../sources/field-sources.ts';
import { type Board, writeBoard } from './body.ts';
import { makeContext } from './context.ts';
import { writeHead } from './head.ts';
import { startLoads } from './loads.ts';
import { _edTabBadges, activePage, markClipped } from './pages.ts';
import { paint } from './paint.ts';
import { cardsToDraw, sectionsOf } from './which-cards.ts';

/** How long a page that was just opened waits for all of its cards before it shows those that are there. */
const patience = 150;

/** What the record has that cards may wait for; null when that can't be told. */
export async function _zvEntitySignals(type: string, id: string): Promise<Signals | null> {
  if (!type || !id) return null;
  const answer = await ask(entitySignals, { type, id });
  return answer.ok ? answer : null;
}

interface Drawing {
  state: PageState;
  /** What was drawn last, with all that its cards loaded. */
  board?: Board;
}
/** The latest drawing in each place: an older one that still waits for its data is given up. */
const latest = new WeakMap<HTMLElement, Drawing>();

function paintBoard(place: HTMLElement, { state }: Drawing, board: Board): void {
  board.context = board.loads.context();
  const around = state.mountEl ? board.around : [];
  const content = html`${writeHead(state)}${writeBoard({ ...board, around, active: activePage(place) })}`;
  const drawn = paint(
    place,
    content,
    (page) => markFieldSources(page, state.type),
    (page) => {
      keepOpen(place, page);
      _edTabBadges(page);
    },
  );
  markClipped(place);
  for (const type of sectionsOf(board.cards.filter((card) => drawn.has(card.type) || card.type === 'group'))) {
    if (board.loads.pending.has(type)) continue;
    try {
      SECTION_REGISTRY[type]?.afterRender?.(board.context, place);
    } catch (error) {
      console.error(`[page] the card ${type}:`, error);
    }
  }
  drawMap(place);
  setTimeout(() => on._edPersistPlacementIfDirty());
}

interface Reads {
  layout: Promise<LayoutEntry[]>;
  signals: Promise<Signals | null>;
}

/** Asks for what a page needs beside its record. */
export function readPage(type: string, id: string): Reads {
  return { layout: on.loadEntityLayout(type), signals: _zvEntitySignals(type, id) };
}

/** The head shows what the server says beside the record as soon as it is there; only cards that need it wait. */
async function takeSignals(state: PageState, signals: Reads['signals']): Promise<void> {
  const known = JSON.stringify(state.signals);
  state.signals = await signals;
  const head =
    on._entityDetailState === state &&
    document.querySelector(state.mountEl ? '#viewEntityDetail #edRecordHead' : '#entityPreview #edRecordHead');
  if (head && JSON.stringify(state.signals) !== known) redrawHeader(head, state);
}

async function loadBoard(state: PageState, reads: Reads): Promise<Board> {
  const signalled = takeSignals(state, reads.signals);
  const around = pagesAround(state);
  const [layout] = await Promise.all([reads.layout, loadFieldSources()]);
  if (layout.some(({ when, enabled }) => when && enabled)) await signalled;
  _lmEnsurePages(layout);
  state.layout = layout;
  const context = makeContext(state);
  const cards = cardsToDraw(layout, state.signals, on._edInlineEdit);
  const loads = startLoads(sectionsOf(cards), context);
  const board: Board = { layout, cards, context, loads, around: [] };
  const takeAround = async (): Promise<void> => void (board.around = await around);
  board.loads = { ...loads, all: Promise.all([loads.all, takeAround()]).then(() => {}) };
  return board;
}

interface Prepared {
  state: PageState;
  loading: Promise<Board>;
  /** All of its cards have loaded. */
  ready: boolean;
}
let prepared: Prepared | undefined;

/** Loads a page that is about to be drawn; resolves when all of its cards have what they need. */
export async function prepare(type: string, id: string, record: AnyRecord, reads: Reads): Promise<void> {
  const state: PageState = { type, id, record, scope: _zvLayoutScope() };
  const own: Prepared = (prepared = { state, loading: loadBoard(state, reads), ready: false });
  await (
    await own.loading
  ).loads.all;
  own.ready = true;
}

/** The page that was prepared for this record, once. */
function takePrepared(record: AnyRecord): Prepared | undefined {
  const found = prepared?.state.record === record ? prepared : undefined;
  prepared = undefined;
  return found;
}

/** Draws the open page as its layout is in this window now, from what its cards have loaded already. */
export function showArranged(): void {
  const state = on._entityDetailState;
  const place = state?.mountEl ?? document.getElementById('entityPreview');
  const drawing = place ? latest.get(place) : undefined;
  if (!place || state?.scope === 'room' || !drawing?.board) return void on._entityDetailRefresh();
  const layout = drawing.state.layout ?? [];
  drawing.board = { ...drawing.board, layout, cards: cardsToDraw(layout, drawing.state.signals, on._edInlineEdit) };
  paintBoard(place, drawing, drawing.board);
}

/** Nothing of the record that was open is drawn into `place` any more. */
export function leaveRecord(place: HTMLElement): void {
  latest.delete(place);
  on._entityDetailState = null;
}

/** Draws a record's page into `mount`, or over the app without one; resolves when all of its cards are drawn. */
export async function renderEntityDetail(type: string, id: string, record: AnyRecord, mount?: HTMLElement): Promise<void> {
  const place = mount ?? previewPlace();
  const redraw = on._edInternalRerender;
  const before = redraw ? latest.get(place)?.state : undefined;
  on._edInternalRerender = false;
  const ahead = redraw ? undefined : takePrepared(record);
  const state: PageState = ahead?.state ?? {
    type,
    id,
    record,
    scope: _zvLayoutScope(),
    layout: before?.layout,
    ...(before && { signals: before.signals }),
  };
  state.mountEl = mount;
  const drawing: Drawing = { state };
  const isLatest = (): boolean => latest.get(place) === drawing;
  latest.set(place, drawing);
  on._entityDetailState = state;
  on._edOwnedReturn = null;
  if (type === 'company') void on._edLoadCustomerStatus(id);
  // Nothing of another record stays, not even what was typed there.
  if (!redraw) place.innerHTML = ahead?.ready ? '' : writeHead(state).text;

  const board = await (ahead?.loading ?? loadBoard(state, readPage(type, id)));
  if (!isLatest()) return;
  drawing.board = board;
  if (!redraw && board.loads.pending.size) {
    await Promise.race([board.loads.all, new Promise((done) => setTimeout(done, patience))]);
    if (isLatest() && board.loads.pending.size) paintBoard(place, drawing, board);
  }
  await board.loads.all;
  if (isLatest()) paintBoard(place, drawing, board);
}
