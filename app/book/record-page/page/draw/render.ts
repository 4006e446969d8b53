import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _zvLayoutScope } from '../layout/scope.ts';
import type { PageState } from '../page-state.ts';
import { previewPlace } from '../preview.ts';
import { fillBoard } from './fill-board.ts';
import { writeHead } from './head.ts';
import { loadBoard, readPage, type LoadingBoard, type Reads } from './load-board.ts';
import { measure } from './pages.ts';
import { paintBoard } from './paint-board.ts';
import { cardsToDraw } from './which-cards.ts';

interface Drawing {
  state: PageState;
  /** What was drawn last, with all that its cards loaded. */
  board?: LoadingBoard;
}
/** The latest drawing in each place: an older one that still waits for its data is given up. */
const latest = new WeakMap<HTMLElement, Drawing>();

interface Prepared {
  state: PageState;
  loading: Promise<LoadingBoard>;
  /** It is known which cards it has. */
  ready: boolean;
}
let prepared: Prepared | undefined;

/** Starts to load a page that is about to be drawn; resolves when its cards have asked for what they need. */
export async function prepare(type: string, id: string, record: AnyRecord, reads: Reads): Promise<void> {
  const state: PageState = { type, id, record, scope: _zvLayoutScope() };
  const own: Prepared = (prepared = { state, loading: loadBoard(state, reads), ready: false });
  await own.loading;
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
  Object.assign(drawing.board, { layout, cards: cardsToDraw(layout, drawing.state.signals, on._edInlineEdit) });
  paintBoard(place, drawing.board);
  measure(place);
}

/** Nothing of the record that was open is drawn into `place` any more. */
export function leaveRecord(place: HTMLElement): void {
  latest.delete(place);
  on._entityDetailState = null;
  on._edOwnedReturn = null;
}

/** The drawing that is not done yet: what its cards asked for may be older than what has changed since. */
export let underWay: Promise<void> | undefined;

/** Draws a record's page into `mount`, or over the app without one; resolves when all of its cards are drawn. */
export async function renderEntityDetail(type: string, id: string, record: AnyRecord, mount?: HTMLElement): Promise<void> {
  const own = (underWay = draw(type, id, record, mount));
  try {
    await own;
  } finally {
    if (underWay === own) underWay = undefined;
  }
}

async function draw(type: string, id: string, record: AnyRecord, mount?: HTMLElement): Promise<void> {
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
  if (!redraw) return fillBoard(place, board, isLatest);
  // What stands there is better than its loading state.
  await board.allLoaded();
  if (!isLatest()) return;
  paintBoard(place, board);
  measure(place);
}
