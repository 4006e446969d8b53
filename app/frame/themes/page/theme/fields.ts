import { attributes, html, type Html } from '#core/page/html.ts';
import { card, field, select } from '#core/page/kit.ts';
import { cssColorToHex, looksLike } from './colour.ts';
import { THEME_VARS, type ThemeField } from './properties.ts';

/** The fields that hold the edits; each names its property. */
export function themeFields(): (HTMLInputElement | HTMLSelectElement)[] {
  return [...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>('#themeEditorGrid [data-var-text]')];
}

export const isColour = ({ dataset }: HTMLElement): boolean =>
  THEME_VARS.some(({ key, type }) => key === dataset['varText'] && type === 'color');

function colourField({ key, label }: ThemeField, value: string): Html {
  const picker = html`<input${attributes({ type: 'color', 'data-var': key, 'aria-label': `Pick ${label}`, value: cssColorToHex(value) })} />`;
  return field({ label, value, end: picker, more: { 'data-var-text': key, class: 'num', spellcheck: 'false' } });
}

function choiceField({ key, label, type, options = [] }: ThemeField, value: string): Html {
  const known = options.find((option) => looksLike(option.value, value));
  const choices = known ? options : [{ value, label: 'As it is' }, ...options];
  const swatch = type === 'opacity' && html`<span class="swatch" style="background:${known?.value ?? value}"></span>`;
  return select({ label, value: known?.value ?? value, choices, ...(swatch && { end: swatch }), more: { 'data-var-text': key } });
}

function write(entry: ThemeField, value: string): Html {
  if (entry.type === 'color') return colourField(entry, value);
  if (entry.type === 'text') return field({ label: entry.label, value, more: { 'data-var-text': entry.key } });
  return choiceField(entry, value);
}

/** What the page wears now, as far as it can be edited. */
export function wornNow(): string {
  const style = getComputedStyle(document.documentElement);
  return THEME_VARS.map(({ key }) => style.getPropertyValue(key)).join('\n');
}

const groups: [title: string, types: ThemeField['type'][]][] = [
  ['Colors', ['color']],
  ['Lines and tints', ['opacity']],
  ['Letters and corners', ['select', 'text']],
];

/** Every field with the value that is on the page now. */
export function themeFieldCards(): Html[] {
  const style = getComputedStyle(document.documentElement);
  return groups.map(([title, types]) => {
    const own = THEME_VARS.filter(({ type }) => types.includes(type));
    return card({ title, body: own.map((entry) => write(entry, style.getPropertyValue(entry.key).trim())) });
  });
}

/** Keeps a colour's picker, its text and its swatch in step. A text that can't be read leaves the picker where it was. */
export function keepInStep({ target }: Event): void {
  const changed = target as HTMLInputElement;
  const line = changed.closest('.field');
  const picker = line?.querySelector<HTMLInputElement>('[data-var]');
  const text = line?.querySelector<HTMLInputElement>('[data-var-text]');
  const swatch = line?.querySelector<HTMLElement>('.swatch');
  if (swatch) swatch.style.background = changed.value;
  if (!picker || !text) return;
  if (changed === picker) text.value = picker.value;
  else {
    const hex = cssColorToHex(text.value);
    if (hex !== '#000000' || text.value.includes('0')) picker.value = hex;
  }
}
