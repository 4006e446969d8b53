import { grouped } from '#core/shared/counted.ts';
import { attributes, type Call, html, type Html } from '../html.ts';
import { icon as draw, type IconKey } from '../icons/icon.ts';

/** Figures, dates and codes, in the fixed-width font; a count as the app writes it. */
export function figure(value: unknown, tone: '' | 'muted' | 'soon' | 'late' = ''): Html {
  return html`<span class="num ${tone}">${Number.isInteger(value) ? grouped(Number(value)) : value}</span>`;
}

/** A key to press, as it is written beside a command. */
export function keyHint(key: string): Html {
  return html`<kbd class="kbd">${key}</kbd>`;
}

/** Words that turn bold when they are chosen; they keep the room for it, so that nothing beside them moves. */
export function steady(words: string): Html {
  return html`<span class="steady" data-words="${words}">${words}</span>`;
}

export interface ChipOptions {
  label: string;
  figure?: string | number;
  icon?: IconKey;
  on?: boolean;
  press: Call;
  more?: Record<string, unknown>;
}

/** A quick filter: one of a few ways to look at the same list. */
export function chip(options: ChipOptions): Html {
  const { label, icon, on = false, press, more } = options;
  const given = { type: 'button', class: on ? 'chip on' : 'chip', 'aria-pressed': String(on), onclick: press, ...more };
  const count = options.figure === undefined ? undefined : figure(options.figure);
  return html`<button${attributes(given)}>${icon && draw(icon, 's')}${label} ${count}</button>`;
}

/** A state that needs saying in capitals. */
export function pill(label: string, tone: 'text' | 'muted' | 'green' | 'amber' | 'red' = 'text'): Html {
  return html`<span class="pill ${tone}">${label}</span>`;
}

/** News that wait, `9+` at most. `room` is the colour of messages and shares, the other that of leads and mail. */
export function badge(count: number, room = false): Html {
  if (count <= 0) return html``;
  return html`<b class="${room ? 'count room' : 'count'}">${count > 9 ? '9+' : count}</b>`;
}

export type Outcome = 'open' | 'won' | 'risk' | 'lost';

/** How far something is: five ticks beside its word. */
export function stage(label: string, reached: number, outcome: Outcome = 'open'): Html {
  const ticks = [1, 2, 3, 4, 5].map((tick) => html`<i${attributes({ class: tick <= reached && 'on' })}></i>`);
  return html`<span class="stage"><span class="gauge ${outcome}" aria-hidden="true">${ticks}</span>${label}</span>`;
}
