import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _lmEnsurePages } from '../../shared/layout.ts';
import { entitySignals, type Signals } from '../../shared/layout-routes.ts';
import type { PageState } from '../page-state.ts';
import { type Board, writeBoard } from './body.ts';
import { makeContext } from './context.ts';
import { writeHead } from './head.ts';
import { startLoads } from './loads.ts';
import { _edTabBadges, activePage } from './pages.ts';
import { cardsToDraw, sectionsOf } from './which-cards.ts';

/** How long a page waits for all of its cards before it shows those that are there. */
const patience = 150;

/** What the record has that cards may wait for; null when that can't be told. */
export async function _zvEntitySignals(type: string, id: string): Promise<Signals | null> {
  if (!type || !id) return null;
  const answer = await ask(entitySignals, { type, id });
  return answer.ok ? answer : null;
}

/** The latest drawing in each place: an older one that is still waiting for its data is given up. */
const latest = new WeakMap<HTMLElement, PageState>();

function paint(state: PageState, mount: HTMLElement, board: Board): void {
  const { scrollTop } = mount;
  const active = activePage(mount);
  board.context = board.loads.context();
  mount.innerHTML = html`${writeHead(state)}${writeBoard({ ...board, active })}`.text;
  mount.scrollTop = scrollTop;
  _edTabBadges(mount);
  for (const type of sectionsOf(board.cards)) {
    if (board.loads.pending.has(type)) continue;
    try {
      SECTION_REGISTRY[type]?.afterRender?.(board.context, mount);
    } catch (error) {
      console.error(`[page] the card ${type}:`, error);
    }
  }
}

/** Draws a record's page into `mount`; resolves when all of its cards are drawn. */
export async function renderEntityDetail(type: string, id: string, record: AnyRecord, mount: HTMLElement): Promise<void> {
  const redraw = on._edInternalRerender;
  on._edInternalRerender = false;
  const state: PageState = { type, id, record, scope: '', mountEl: mount };
  latest.set(mount, state);
  on._entityDetailState = state;
  if (!redraw) mount.innerHTML = writeHead(state).text;

  const [layout, signals] = await Promise.all([on.loadEntityLayout(type), _zvEntitySignals(type, id)]);
  if (latest.get(mount) !== state) return;
  const pages = _lmEnsurePages(layout);
  state.layout = layout;
  on._edPageLabels = Object.fromEntries(pages.map(({ id: page, label }) => [page, label]));
  const cards = cardsToDraw(layout, signals).filter((card) => card.type === 'group' || SECTION_REGISTRY[card.type]);
  const context = makeContext(state);
  const loads = startLoads(sectionsOf(cards), context);
  const board: Board = { layout, cards, loads, context };

  if (!redraw) {
    await Promise.race([loads.all, new Promise((done) => setTimeout(done, patience))]);
    if (latest.get(mount) !== state) return;
    if (loads.pending.size) paint(state, mount, board);
  }
  await loads.all;
  if (latest.get(mount) !== state) return;
  paint(state, mount, board);
}
