import { attributes, type Call, html, type Html } from '../html.ts';
import { icon } from '../icons/icon.ts';

export interface FieldOptions {
  label: string;
  name?: string;
  value?: string | number | undefined;
  /** The label stands over the value, as in a card that is being edited. */
  over?: boolean;
  /** Takes the whole width of a card that is being edited, not half of it. */
  full?: boolean;
  /** The label is only read out, where a title says it already. */
  bare?: boolean;
  /** A line of help under the field. */
  hint?: string | undefined;
  /** What is wrong with the value; shown in its line and read out with it. */
  error?: string | undefined;
  disabled?: boolean;
  change?: Call;
  input?: Call;
  /** Stands at the end of the line: a button, a unit. */
  end?: Html;
  /** Other attributes of the control, such as `placeholder`, `required` or `maxlength`. */
  more?: Record<string, unknown>;
}
export interface Choice {
  value: string;
  label: string;
}

let made = 0;

function controlAttributes({ name, disabled, error, hint, change, input, more }: FieldOptions, id: string): Record<string, unknown> {
  const described = [error && `${id}-why`, hint && `${id}-hint`].filter(Boolean).join(' ');
  return {
    id,
    name,
    disabled,
    onchange: change,
    oninput: input,
    'aria-invalid': error ? 'true' : undefined,
    'aria-describedby': described || undefined,
    ...more,
  };
}

function framed(options: FieldOptions, draw: (given: Record<string, unknown>) => Html, classes = '', style?: string): Html {
  const { over, full, bare, hint, error, disabled, end, more } = options;
  const id = String(more?.['id'] ?? `field-${++made}`);
  const names = [over ? 'cell' : 'field', classes || (full && 'full'), error && 'bad', disabled && 'locked'].filter(Boolean).join(' ');
  const label = html`<label for="${id}" class="${bare ? 'unseen' : ''}">${options.label}</label>`;
  const why = error && html`<span class="why" id="${id}-why">${error}</span>`;
  const control = draw(controlAttributes(options, id));
  const below = hint && html`<p class="hint" id="${id}-hint">${hint}</p>`;
  if (over)
    return html`<div${attributes({ class: names, style })}><div class="over">${label}${disabled && icon('lock', 'xs')}${why}${end}</div>${control}</div>${below}`;
  return html`<div class="${names}">${label}${control}${why}${end}</div>${below}`;
}

/** A line to type on; `type` is the input's own, such as `email`, `date` or `number`. */
export function field(options: FieldOptions & { type?: string }): Html {
  const { type = 'text', value } = options;
  // A line would drop the breaks of what it holds, and the next save store it so.
  if (type === 'text' && String(value ?? '').includes('\n')) return textArea(options);
  const figures = /^(number|date|time|datetime-local|tel)$/.test(type) ? 'num' : undefined;
  return framed(options, (given) => html`<input${attributes({ type, value, class: figures, autocomplete: 'off', ...given })} />`);
}

/** Under a label that stands over it, a text has room for three lines, and grows by those that are asked for beyond. */
export function textArea(options: FieldOptions & { rows?: number }): Html {
  const { rows = 3, over, value } = options;
  const taller = (than: number): string | undefined => (over && rows > 3 ? `height: ${than + 18 * (rows - 3)}px` : undefined);
  const draw = (given: Record<string, unknown>): Html =>
    html`<textarea${attributes({ rows, style: taller(62), ...given })}>${value}</textarea>`;
  return framed(options, draw, 'full tall', taller(88));
}

export function select(options: FieldOptions & { choices: (Choice | string)[] }): Html {
  const choices = options.choices.map((choice) => (typeof choice === 'string' ? { value: choice, label: choice } : choice));
  const one = ({ value, label }: Choice): Html =>
    html`<option${attributes({ value, selected: value === String(options.value ?? '') })}>${label}</option>`;
  return framed(options, (given) => html`<select${attributes(given)}>${choices.map(one)}</select>${icon('down', 's')}`);
}

export interface TickOptions {
  label: string;
  checked?: boolean;
  name?: string;
  value?: string;
  disabled?: boolean;
  change?: Call;
  more?: Record<string, unknown>;
}

function tick(options: TickOptions, given: Record<string, unknown>): Html {
  const { checked, name, value, disabled, change, more } = options;
  return html`<input${attributes({ checked, name, value, disabled, onchange: change, ...given, ...more })} />`;
}

export function checkbox(options: TickOptions): Html {
  return html`<label class="tick">${tick(options, { type: 'checkbox', class: 'chk' })}${options.label}</label>`;
}

export function radio(options: TickOptions & { name: string; value: string }): Html {
  return html`<label class="tick">${tick(options, { type: 'radio', class: 'radio' })}${options.label}</label>`;
}

/** A setting that takes effect at once: its name at the left, the switch at the right end of the line. */
export function toggle(options: TickOptions): Html {
  return html`<label class="field toggle"><span class="grow">${options.label}</span>${tick(options, { type: 'checkbox', role: 'switch', class: 'switch' })}</label>`;
}
