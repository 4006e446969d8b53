import { readColour } from '../frame/ink.ts';

/** Any colour as `#` and six hexadecimal digits, as a colour field takes it; black for what can't be read. */
export function cssColorToHex(text: string): string {
  const trimmed = text.trim();
  if (/^#[\da-f]{6}$/i.test(trimmed)) return trimmed;
  const channels = readColour(trimmed) ?? [0, 0, 0];
  return `#${channels.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;
}

function computed(colour: string): string {
  const probe = document.createElement('i');
  probe.style.color = colour;
  document.body.append(probe);
  const { color } = getComputedStyle(probe);
  probe.remove();
  return color;
}

/** Whether two values of a property look the same, however they are written. */
export function looksLike(one: string, other: string): boolean {
  const plain = (text: string): string => text.replace(/["'\s]/g, '').toLowerCase();
  if (plain(one) === plain(other)) return true;
  return CSS.supports('color', one) && CSS.supports('color', other) && computed(one) === computed(other);
}
