/** The list of walkthroughs, and the stage on which one of them shows at a time. */
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, type IconKey } from '#core/page/kit.ts';
import type { WalkState } from '../shared/walkthrough.ts';

export interface WalkContext {
  /** A handler finds its state here at every press and after every wait, and does nothing when it is another's. */
  ST: { cur: WalkState | null };
  render(): void;
  /** Puts a state on the stage. */
  done(state: WalkState): void;
  stage(): HTMLElement | null;
  ico(name: IconKey, size: number): Html;
}
export interface Walkthrough {
  key: string;
  open(context: WalkContext, options: object): unknown;
  view(state: WalkState, context: WalkContext): Html;
}

const WIZ = new Map<string, Walkthrough>();

const context: WalkContext = {
  ST: { cur: null },
  stage: () => document.getElementById('zvStartStage'),
  ico: icon,
  done(state) {
    context.ST.cur = state;
    context.render();
  },
  render() {
    const [stage, state] = [context.stage(), context.ST.cur];
    if (!stage) return;
    const focusAgain = rememberFocus();
    const top = html`<div class="row">${button({ label: 'Start', icon: 'back', small: true, press: call('_zvsHome') })}<span class="grow"></span><span class="muted">${state?.said}</span></div>`;
    stage.innerHTML = html`${top}${state && WIZ.get(state.wiz)?.view(state, context)}`.text;
    focusAgain(stage);
  },
};

export function _zvsWizard(definition: Walkthrough): void {
  WIZ.set(definition.key, definition);
}

export function _zvsWizCtx(): WalkContext {
  return context;
}

export function _zvsStageOpen(place: HTMLElement): void {
  place.innerHTML = html`<div id="zvStartStage"></div>`.text;
  context.render();
}

/** Goes to the stage from any page, and starts a walkthrough there. */
export async function _zvsWizOpen(key: string, options: object = {}): Promise<void> {
  const walkthrough = WIZ.get(key);
  if (!walkthrough) return;
  context.ST.cur = null;
  await on.goPanel('walkthrough');
  await walkthrough.open(context, options);
}

export function _zvsHome(): Promise<boolean> {
  context.ST.cur = null;
  return on.goPanel('summary');
}
