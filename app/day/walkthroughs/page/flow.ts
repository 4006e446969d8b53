/** The life that all walkthroughs share: they read, go from step to step, and end in one press and a card that says what it did. */
import { call, type Handlers, on, wrap } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { drawRowsInView } from '#core/page/late-rows.ts';
import { followPages, touches } from '#core/page/panels.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Part, WalkState } from '#day/start/shared/walkthrough.ts';
import { _zvsWizKit as kit } from './kit.ts';

type Context = ReturnType<Handlers['_zvsWizCtx']>;
export type Walkthrough = Extract<Parameters<Handlers['_zvsWizard']>[0], { view: unknown }>;

/** A state with the user's answers in `o`. */
export interface FlowState extends WalkState {
  o: object;
  /** The first read failed, with this sentence: there is nothing to press but to try again. */
  unread?: string;
  /** What the walkthrough was opened with. */
  given?: object;
}
/** The fields that the flow sets by itself. */
type Own = 'view' | 'wiz' | 'said' | 'step' | 'error' | 'busy' | 'busyText' | 'unread' | 'given' | 'parts';
export type Opened<State> = Omit<State, Own> & { step?: number; error?: string };

export interface Step<State> {
  /** In its pill. */
  label: string;
  /** Over its card; the label when absent. */
  title?: string | ((state: State) => string);
  draw(state: State): Html | Html[] | string;
  /** The sentence for what must be there before any later step. */
  needs?(state: State): string | false | undefined;
  /** Stands under the card. */
  below?(state: State): Html | '';
  /** The forward button where it isn't the next step's "Continue"; `null` withholds it. */
  forward?(state: State): { label: string; press: Call } | null;
}
export interface FlowPlan<State extends FlowState> {
  key: string;
  /** At the right of the top row: "closing the week". */
  said: string;
  title: string;
  subtitle?(state: State): string;
  /** The name of the handler that `step` stands behind. */
  onStep: string;
  /** Reads what the first step needs. A refusal is shown, and can be tried again. */
  open(options: object): Promise<Opened<State> | Refused> | Opened<State> | Refused;
  /**
   * The user came back to these steps from another page, such as one where they were to make a sequence: puts into the state what
   * is offered now. What they have chosen stays.
   */
  again?(state: State): Promise<unknown>;
  /** The tables that others may write while the steps show; `again` reads them then, too. */
  tables?: string[];
  /** All but the done card, which is the last one; a function where they depend on the user's answers. */
  steps: readonly Step<State>[] | ((state: State) => readonly Step<State>[]);
  done: { title: string | ((state: State) => string); buttons?(state: State): Html[] };
}

export interface Flow<State extends FlowState> {
  /** What is registered. */
  walkthrough: Walkthrough;
  /** Its state, while it is the one on the stage. */
  mine(): State | undefined;
  /** Changes the state and draws it; does nothing while a press runs. */
  change(edit: (state: State) => unknown, redraw?: boolean): void;
  /** Stores one answer. Text boxes don't redraw, so the caret stays where it is. */
  set<Key extends keyof State['o']>(key: Key, given: State['o'][Key], redraw?: boolean): void;
  /** Goes to a step, or to the first before it that still needs something. */
  step(to: number): void;
  /** Changes a state after a wait; it is drawn if the user is still there. */
  update(state: State, fields: Partial<State>): void;
  /** Runs a press once: its parts lead to the done card, a sentence stands on the step. `say` tells what runs. */
  press(
    busyText: string,
    work: (state: State, say: (busyText: string) => void) => Promise<Part[] | string | { step: number }>,
  ): Promise<void>;
}

const width = 'max-width:900px';
const textOf = <State>(text: string | ((state: State) => string), state: State): string => (typeof text === 'string' ? text : text(state));
const isRefused = (opened: object): opened is Refused => 'ok' in opened && opened.ok === false;

/** Reads again in the place of the failure. */
export async function _zvsWizAgain(): Promise<void> {
  const context = on._zvsWizCtx();
  const { wiz, said, given } = context.ST.cur as FlowState;
  context.done({ view: 'loading', said });
  await on._zvsWizOpen(wiz, given);
}

export function _zvsWizFlow<State extends FlowState>(plan: FlowPlan<State>): Flow<State> {
  const { key, said } = plan;
  const stepsOf = (state: State): readonly Step<State>[] => (typeof plan.steps === 'function' ? plan.steps(state) : plan.steps);
  const context = (): Context => on._zvsWizCtx();

  function mine(): State | undefined {
    const { cur } = context().ST;
    return cur?.view === 'wiz' && cur.wiz === key ? (cur as State) : undefined;
  }
  /** The state when something may be done with it. */
  function idle(): State | undefined {
    const state = mine();
    return state?.busy || state?.unread ? undefined : state;
  }
  function update(state: State, fields: Partial<State>): void {
    const moves = fields.step !== undefined && fields.step !== state.step;
    Object.assign(state, fields);
    if (mine() !== state) return;
    if (!moves) return redraw();
    context().render();
    context().stage()?.scrollTo(0, 0);
  }
  const lists = (): HTMLElement[] => [...(context().stage()?.querySelectorAll<HTMLElement>('.wiz-people') ?? [])];
  /** Draws the same step anew. Its lists stay where they were scrolled: each row of them may have a button. */
  function redraw(): void {
    const tops = lists().map(({ scrollTop }) => scrollTop);
    context().render();
    const now = lists();
    if (now.length !== tops.length || !tops.some(Boolean)) return;
    for (const [at, list] of now.entries()) {
      list.scrollTop = tops[at]!;
      drawRowsInView(list);
    }
  }

  async function open(at: Context, given: object): Promise<void> {
    const waiting = { view: 'loading', said };
    at.done(waiting);
    const opened = await plan.open(given);
    if (at.ST.cur !== waiting) return;
    const failed = isRefused(opened) ? { unread: kit.err(opened) } : opened;
    at.done(Object.assign({ view: 'wiz', wiz: key, said, step: 1, error: '', given }, failed));
  }

  function view(given: WalkState, at: Context): Html {
    const state = given as State;
    const { step, unread, parts = [] } = state;
    if (unread !== undefined) {
      const failure = empty({ text: unread, action: tryAgain(call('_zvsWizAgain')), alert: true });
      return html`${kit.head(plan.title, '', [], 1, plan.onStep)}${kit.card(at, failure, width)}`;
    }
    const steps = stepsOf(state);
    const labels = [...steps.map(({ label }) => label), 'Done'];
    const head = kit.head(plan.title, plan.subtitle?.(state) ?? '', labels, step, plan.onStep);
    const shown = steps[step - 1];
    if (!shown) return html`${head}${kit.done(at, textOf(plan.done.title, state), parts, plan.done.buttons?.(state) ?? [home(at)])}`;
    const next = shown.forward ? shown.forward(state) : { label: '', press: toStep(step + 1) };
    const card = html`${kit.h2(at, textOf(shown.title ?? shown.label, state))}${shown.draw(state)}${kit.nav(at, state, step - 1, next?.press ?? '', next?.label ?? '', plan.onStep)}`;
    return html`${head}${kit.card(at, card, width)}${shown.below?.(state)}`;
  }
  const toStep = (to: number): Call => (call as (name: string, to: number) => Call)(plan.onStep, to);
  const home = (at: Context): Html => kit.btn(at, 'Back to Start', call('_zvsHome'), true);

  async function readAgain(): Promise<void> {
    const state = idle();
    // The page that was left for another is followed, too.
    if (!state || state.parts || !context().stage()?.checkVisibility()) return;
    await plan.again?.(state);
    update(state, {});
  }
  if (plan.again) followPages(readAgain);
  if (plan.tables)
    wrap('_zvDataApply', `walkthrough ${key}`, (before) => (changed) => {
      before(changed);
      if (touches(changed, plan.tables!)) void readAgain();
    });

  /** Whoever changes something has heard what was wrong. */
  function forget(state: State): void {
    state.error = '';
    context().stage()?.querySelector('.wiz-error')?.remove();
  }

  return {
    walkthrough: { key, open, view },
    mine,
    update,
    change(edit, isDrawn = true) {
      const state = idle();
      if (!state) return;
      forget(state);
      edit(state);
      if (isDrawn) redraw();
    },
    set(name, given, isDrawn = true) {
      const state = idle();
      if (!state) return;
      forget(state);
      (state as { o: State['o'] }).o[name] = given;
      if (isDrawn) redraw();
    },
    step(to) {
      const state = idle();
      if (!state) return;
      for (const [at, { needs }] of stepsOf(state)
        .slice(0, to - 1)
        .entries()) {
        const error = needs?.(state);
        if (error) return update(state, { step: at + 1, error } as Partial<State>);
      }
      update(state, { step: to, error: '' } as Partial<State>);
    },
    async press(busyText, work) {
      const state = idle();
      if (!state) return;
      const say = (text: string): void => update(state, { busy: true, busyText: text, error: '' } as Partial<State>);
      say(busyText);
      let outcome: Part[] | string | { step: number };
      try {
        outcome = await work(state, say);
      } catch (error) {
        console.warn(`[${key}]`, error);
        outcome = kit.err(null);
      }
      const parts = Array.isArray(outcome) && { parts: outcome, step: stepsOf(state).length + 1 };
      const end = typeof outcome === 'string' ? { error: outcome } : parts || outcome;
      update(state, { busy: false, busyText: '', ...end } as Partial<State>);
    },
  };
}

/** The lines of the step before the press. */
export function whatHappens(lines: readonly (string | Html | false | undefined)[]): Html {
  return kit.what(lines);
}

/** The answer of a press that reports its own parts, or the one line that says why there are none. */
export function partsOf(answer: { ok: true; parts: readonly Part[] } | Refused, fallback?: string): Part[] {
  return answer.ok ? [...answer.parts] : [{ ok: false, text: kit.err(answer, fallback) }];
}
