import { attributes, type Call, html, type Html } from '#core/page/html.ts';

/** A small choice in a panel; a placeholder stands first and chooses nothing. */
export function _clSel(
  options: readonly (readonly [value: string, label: string])[],
  change: Call,
  now: unknown,
  placeholder?: string,
  style?: string,
): Html {
  const one = ([value, label]: readonly [string, string]): Html =>
    html`<option${attributes({ value, selected: value === String(now ?? '') })}>${label}</option>`;
  return html`<select${attributes({ class: 'cl-sel', style, onchange: change })}>${placeholder && one(['', placeholder])}${options.map(one)}</select>`;
}
