import type { Html } from '#core/page/html.ts';
import type { startHome, StartPack } from '../../shared/home.ts';
import type { Blocks } from '../../shared/blocks.ts';
import type { ViewState } from '../../shared/view.ts';

/** Where an element stood before the stage borrowed it. */
export interface Place {
  parent: Element;
  next: Node | null;
}

interface StartState {
  /** The view on the stage. */
  cur: ViewState | null;
  /** The views that Back returns to, the newest last. */
  stack: ViewState[];
  /** The last answer about the home page. */
  home?: NonNullable<(typeof startHome)['answer']>;
  pack?: StartPack | undefined;
  listingsOn: boolean;
  /** Whether this page fills the dashboard's widgets, as last told; `pending` while it is read. */
  blk?: (Partial<Blocks> & { pending?: boolean }) | undefined;
  /** Where the dashboard's main area belongs while the stage holds it. */
  bm?: (Place & { css: string }) | undefined;
  /** Where the assistant's conversation and the chat box belong. */
  th?: Place | undefined;
  ia?: Place | undefined;
  /** The view on the stage has no chat box under it. */
  barOff: boolean;
  /** The chat's own way to send, while this page listens first. */
  raw?: () => unknown;
}
export const ST: StartState = { cur: null, stack: [], listingsOn: false, barOff: false };

export interface View<State extends ViewState> {
  draw(state: State): Html;
  /** Runs when it stands in the page, each time. */
  after?(state: State): unknown;
  /** Runs before it is taken off the page, also to be drawn anew. */
  before?(state: State): unknown;
  /** False where no chat box belongs under it; it does under most. */
  hasBox?(state: State): boolean;
}
const views = new Map<string, View<ViewState>>();

/** Adds one of the views that the stage can show. */
export function addView<State extends ViewState>(name: State['view'], view: View<State>): void {
  views.set(name, view as unknown as View<ViewState>);
}
export function viewOf({ view }: ViewState): View<ViewState> | undefined {
  return views.get(view);
}

export function stage(): HTMLElement | null {
  return document.getElementById('zvStartStage');
}
