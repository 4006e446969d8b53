import { html, type Html } from '#core/page/html.ts';

/** What a cell without a value shows where a value is expected. */
export const emptyMark: Html = html`<i class="no-value">∅</i>`;

export type Tone = 'green' | 'lime' | 'cyan' | 'amber' | 'orange' | 'red' | 'muted';

/** A word or figure in the colour of its meaning. */
export function toned(text: unknown, tone: Tone): Html {
  return html`<span class="toned ${tone}">${text}</span>`;
}

/** The same on a tint of its colour. */
export function tinted(text: unknown, tone: Tone, title?: string): Html {
  return html`<span class="toned tinted ${tone}" title="${title}">${text}</span>`;
}

/** The tone of the highest step that a number reaches. */
export function toneFor(value: number, steps: readonly (readonly [least: number, tone: Tone])[]): Tone {
  return steps.find(([least]) => value >= least)?.[1] ?? 'red';
}

export function isEmpty(value: unknown): boolean {
  return value === null || value === undefined || value === '';
}

/** A value that may be kept as its JSON text; undefined when that can't be read. */
export function readJson(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}
