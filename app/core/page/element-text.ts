import { escape as esc2, Html, trusted as _raw } from './html.ts';

export { esc2, _raw };

type Child = Html | string | number | boolean | null | undefined;

const voidTags = /^(area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i;

/** A style is a text, or an object of properties. */
function styleText(style: unknown): string {
  if (typeof style !== 'object' || style === null) return String(style);
  const rules = Object.entries(style).filter(([, value]) => value !== undefined && value !== null && value !== false);
  return rules.map(([name, value]) => `${name.replace(/[A-Z]/g, (mark) => `-${mark.toLowerCase()}`)}:${value}`).join(';');
}

function propertyText([name, value]: [string, unknown]): string {
  if (value === undefined || value === null || value === false) return '';
  return ` ${name === 'className' ? 'class' : name}="${esc2(name === 'style' ? styleText(value) : value)}"`;
}

/** Writes one element as HTML; every child that is not HTML itself is written as text. */
export function _h(tag: string, props?: Record<string, unknown> | null, children?: Child | Child[]): Html {
  const opened = `<${tag}${Object.entries(props ?? {})
    .map(propertyText)
    .join('')}>`;
  if (voidTags.test(tag)) return _raw(opened);
  const written = [children].flat().map((child) => (child instanceof Html ? child.text : child === false ? '' : esc2(child)));
  return _raw(`${opened}${written.join('')}</${tag}>`);
}
