/** What every walkthrough is drawn with, so that all look and behave alike. It keeps no state and never redraws. */
import { call } from '#core/page/handlers.ts';
import { attributes, type Call, escape, html, type Html } from '#core/page/html.ts';
import { button, type IconKey } from '#core/page/kit.ts';
import type { Part, WalkState } from '#day/start/shared/walkthrough.ts';

/** The context of the start page's walkthroughs, as far as the kit needs it. */
interface Context {
  ico?(name: IconKey, size: number): Html;
}

export interface Tile {
  /** What the pick handler is given. */
  k: string;
  t: string;
  sub?: string;
  icon?: IconKey;
}

export interface WalkKit {
  /** Text for the inside of an element, for the inside of a quoted attribute, and as an argument of an inline handler. */
  E(text: unknown): string;
  Q(text: unknown): string;
  J(value: unknown): string;
  num(number: number): string;
  plural(count: number, one: string, many?: string): string;
  err(answer: { error?: string } | null | undefined, fallback?: string): string;
  /** The styles of a secondary line, an input and a text area. */
  MUTED: string;
  INP: string;
  TA: string;
  head(title: string, subtitle: string, labels: readonly string[], step: number, onStep: string): Html;
  card(context: Context, content: Html, style?: string): Html;
  h2(context: Context, text: string): Html;
  lbl(text: string): Html;
  help(text: string): Html;
  chip(label: Html | string, press: Call, selected?: boolean, tooltip?: string): Html;
  btn(context: Context, label: string, press: Call, primary?: boolean): Html;
  tiles(context: Context, options: readonly Tile[], current: string, onPick: string): Html;
  /** The lines of the step before the press. */
  what(lines: readonly (string | Html | false | undefined)[]): Html;
  /** Without a step to go back to, or without `forward`, that button is left out. */
  nav(
    context: Context,
    state: Pick<WalkState, 'error' | 'busy' | 'busyText'>,
    back: number,
    forward: Call | '',
    label: string,
    onStep: string,
  ): Html;
  done(context: Context, title: string, parts: readonly (Omit<Part, 'text'> & { text: string | Html })[], buttons?: readonly Html[]): Html;
}

/** A walkthrough names its handler, and the kit adds the argument. */
const callWith = call as (name: string, argument: string | number) => Call;
const input = 'padding:6px 0;border:0;background:none;box-shadow:inset 0 -1px 0 var(--dim)';

function stepPill(label: string, number: number, step: number, isLast: boolean, onStep: string): Html {
  const words = `${number} · ${label}`;
  if (number === step) return html`<span class="wiz-step now" aria-current="step">${words}</span>`;
  if (number > step || isLast) return html`<span class="wiz-step">${words}</span>`;
  return html`<button type="button" class="wiz-step past" onclick="${callWith(onStep, number)}">${words}</button>`;
}

export const _zvsWizKit: WalkKit = {
  E: escape,
  Q: escape,
  J: (value) => escape(JSON.stringify(String(value))),
  num: (number) => number.toLocaleString('en-US'),
  plural: (count, one, many = `${one}s`) => `${count} ${count === 1 ? one : many}`,
  err: (answer, fallback) => answer?.error || fallback || 'That did not work. Try again in a moment.',
  MUTED: 'font-size:var(--font-sm);color:var(--muted)',
  INP: input,
  TA: `${input};width:100%;resize:vertical`,

  head: (title, subtitle, labels, step, onStep) =>
    html`<header class="wiz-head"><h1>${title}${subtitle && html` <small>${subtitle}</small>`}</h1>
      <nav aria-label="Steps">${labels.map((label, at) => stepPill(label, at + 1, step, step === labels.length, onStep))}</nav>
    </header>`,
  card: (_, content, style) => html`<section${attributes({ class: 'wiz-card', style })}>${content}</section>`,
  h2: (_, text) => html`<h2>${text}</h2>`,
  lbl: (text) => html`<p class="wiz-label">${text}</p>`,
  help: (text) => html`<p class="hint">${text}</p>`,
  chip: (label, press, selected = false, title) =>
    html`<button${attributes({ type: 'button', class: selected ? 'chip on' : 'chip', 'aria-pressed': String(selected), title, onclick: press })}>${label}</button>`,
  btn: (_, label, press, primary) => button({ label, press, kind: primary ? 'primary' : 'line' }),

  what: (lines) => html`<ul class="wiz-what">${lines.filter(Boolean).map((line) => html`<li>${line}</li>`)}</ul>`,
  tiles: ({ ico }, options, current, onPick) =>
    html`<div class="wiz-tiles">${options.map(
      ({ k, t, sub, icon }) =>
        html`<button type="button" aria-pressed="${String(k === current)}" onclick="${callWith(onPick, k)}"><b>${icon && ico?.(icon, 15)}${t}</b>${sub && html`<small>${sub}</small>`}</button>`,
    )}</div>`,

  nav: (_, { error, busy = false, busyText }, back, forward, label, onStep) =>
    html`${error && html`<p class="wiz-error" role="alert">${error}</p>`}
      <div class="wiz-nav">
        ${back > 0 && button({ label: 'Back', kind: 'line', press: callWith(onStep, back) })}
        ${forward && button({ label: label || 'Continue', kind: 'primary', press: forward, disabled: busy })}
        ${busy && busyText && html`<span class="muted" role="status">${busyText}</span>`}
      </div>`,

  done(context, title, parts, buttons = []) {
    const lines = parts.map(({ ok, text }) => {
      const [tone, mark] = ok === false ? ['late', '!'] : ok === null ? ['muted', '–'] : ['ok', '✓'];
      return html`<p class="wiz-part"><i class="${tone}">${mark}</i><span>${text}</span></p>`;
    });
    return _zvsWizKit.card(
      context,
      html`<h2 class="wiz-done">${title}</h2>${lines}${buttons.length > 0 && html`<div class="wiz-nav">${buttons}</div>`}`,
    );
  },
};
