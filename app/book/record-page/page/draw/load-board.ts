import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { entitySignals, type Signals } from '../../shared/layout-routes.ts';
import { _lmEnsurePages, type LayoutEntry } from '../../shared/layout.ts';
import { pagesAround } from '../around/pages-around.ts';
import type { AroundPage } from '../around/tabs.ts';
import { redrawHeader } from '../band/band.ts';
import { openRecord, type PageState } from '../page-state.ts';
import { loadFieldSources } from '../sources/field-sources.ts';
import { makeContext } from './context.ts';
import { makeLoads, type Loads } from './loads.ts';
import { _edSplitPages } from './pages.ts';
import { cardsToDraw, sectionsOf } from './which-cards.ts';

/** What the record has that cards may wait for; null when that can't be told. */
export async function _zvEntitySignals(type: string, id: string): Promise<Signals | null> {
  if (!type || !id) return null;
  const answer = await ask(entitySignals, { type, id });
  return answer.ok ? answer : null;
}

export interface Reads {
  layout: Promise<LayoutEntry[]>;
  signals: Promise<Signals | null>;
}

/** Asks for what a page needs beside its record. */
export function readPage(type: string, id: string): Reads {
  return { layout: on.loadEntityLayout(type), signals: _zvEntitySignals(type, id) };
}

/** The head shows what the server says beside the record as soon as it is there; only cards that need it wait. */
export async function takeSignals(state: PageState, signals: Reads['signals']): Promise<void> {
  const known = JSON.stringify(state.signals);
  state.signals = await signals;
  const head =
    openRecord() === state && document.querySelector(state.mountEl ? '#viewEntityDetail #edRecordHead' : '#entityPreview #edRecordHead');
  if (head && JSON.stringify(state.signals) !== known) redrawHeader(head, state);
}

/** The cards of a record, and what has come for them so far. */
export interface LoadingBoard {
  state: PageState;
  layout: LayoutEntry[];
  cards: LayoutEntry[];
  loads: Loads;
  around: AroundPage[];
  allLoaded(): Promise<void>;
}

/** The cards of the page that a record opens with: those behind the other tabs can wait. */
function cardsInView(layout: readonly LayoutEntry[], cards: LayoutEntry[]): LayoutEntry[] {
  return _edSplitPages(layout, cards)?.find((page) => page.cards.length)?.cards ?? cards;
}

/** Finds out which cards the record has, and has those of its first page ask for their data at once, the others after them. */
export async function loadBoard(state: PageState, reads: Reads): Promise<LoadingBoard> {
  const signalled = takeSignals(state, reads.signals);
  const around = pagesAround(state);
  const [layout] = await Promise.all([reads.layout, loadFieldSources()]);
  _lmEnsurePages(layout);
  state.layout = layout;
  const loads = makeLoads(sectionsOf(cardsToDraw(layout, null, true)), makeContext(state));
  loads.start(sectionsOf(cardsInView(layout, cardsToDraw(layout, null))));
  if (layout.some(({ when, enabled }) => when && enabled)) await signalled;
  const cards = cardsToDraw(layout, state.signals, on._edInlineEdit);
  loads.start(sectionsOf(cardsInView(layout, cards)));
  loads.startLater(sectionsOf(cards));
  const aroundTaken = around.then((pages) => void (board.around = pages));
  const board: LoadingBoard = {
    state,
    layout,
    cards,
    loads,
    around: [],
    async allLoaded() {
      loads.start(loads.pending);
      while (loads.pending.size) await loads.next();
      await aroundTaken;
    },
  };
  return board;
}
