/** The walkthroughs by their keys, and what each is given to stand on the stage. */
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/kit.ts';
import type { ViewState } from '../../shared/view.ts';
import type { WalkState } from '../../shared/walkthrough.ts';
import { band, besides, chipRow, goRow, homePicture, metricBoxes, viewTitle } from '../home/pieces.ts';
import { cameFrom, done, goToStage, render, setBusy, show, takeBack } from './stage.ts';
import { addView, ST, stage } from './state.ts';

export interface WalkContext {
  /** A handler finds its state in `cur` at every press and after every wait, and does nothing when it is another's. */
  ST: typeof ST;
  render(): void;
  /** Puts a state on the stage; Back returns to the one before. */
  show(state: ViewState): void;
  /** Puts a state on the stage in place of the one that told to wait. */
  done(state: ViewState): void;
  setBusy(isBusy: boolean): void;
  stage(): HTMLElement | null;
  ico(name: IconKey, size: number): Html;
  /** Goes to the stage from any page; false when it can't be had. */
  come(): Promise<boolean>;
  /** Has Back lead to the page that the user came from. */
  cameFrom(place: ViewState): void;
  /** Takes the view that told to wait off again. */
  takeBack(): void;
  /** The head of a view about one record, and a row of counts. */
  band: typeof band;
  counts: typeof metricBoxes;
  title: typeof viewTitle;
  chips: typeof chipRow;
  go: typeof goRow;
  picture: typeof homePicture;
  besides: typeof besides;
}
export interface Walkthrough {
  key: string;
  open(context: WalkContext, options: object): unknown;
  view(state: WalkState, context: WalkContext): Html;
  /** Is offered what is typed into the chat box while it shows; true when it took it. */
  typed?(state: WalkState, text: string): boolean;
  /** Says in the chat box what can be typed. */
  hint?: string;
  /** Runs when its step stands in the page, each time. */
  after?(state: WalkState, context: WalkContext): unknown;
}
/** One whose code comes when it is first opened. */
export interface LaterWalkthrough {
  key: string;
  load(): Promise<Walkthrough>;
}

const WIZ = new Map<string, Walkthrough | LaterWalkthrough>();
const context: WalkContext = {
  ST,
  render,
  show,
  done,
  setBusy,
  stage,
  ico: icon,
  come: goToStage,
  cameFrom,
  takeBack,
  band,
  counts: metricBoxes,
  title: viewTitle,
  chips: chipRow,
  go: goRow,
  picture: homePicture,
  besides,
};

export function _zvsWizard(definition: Walkthrough | LaterWalkthrough): void {
  WIZ.set(definition.key, definition);
}

export function _zvsWizCtx(): WalkContext {
  return context;
}

export function hasWalkthrough(key: string): boolean {
  return WIZ.has(key);
}

/** The walkthrough on the stage. */
export function openWalkthrough(): Walkthrough | undefined {
  const found = WIZ.get(ST.cur?.wiz ?? '');
  return found && 'view' in found ? found : undefined;
}

/** Starts a walkthrough, from any page. */
export async function _zvsWizOpen(key: string, options: object = {}): Promise<void> {
  const known = WIZ.get(key);
  if (!known || !(await goToStage())) return;
  const walkthrough = 'load' in known ? await known.load() : known;
  WIZ.set(key, walkthrough);
  // Its first state takes the place of this one.
  show({ view: 'loading' });
  await walkthrough.open(context, options);
}

addView<WalkState>('wiz', {
  draw(state) {
    const open = openWalkthrough();
    const drawn = open?.view(state, context) ?? html``;
    // One that listens to the chat box is an answer in the chat.
    return open?.typed ? html`<div class="cf-wrap">${drawn}</div>` : drawn;
  },
  after: (state) => openWalkthrough()?.after?.(state, context),
  hasBox: () => openWalkthrough()?.typed !== undefined,
});
