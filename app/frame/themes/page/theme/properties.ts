import type { Choice } from '#core/page/kit.ts';

/** A property that the theme editor offers. */
export interface ThemeField {
  key: string;
  label: string;
  type: 'color' | 'select' | 'opacity' | 'text';
  options?: Choice[];
}

/** A colour let through to a part: it goes with whatever colour it is taken from. */
export function thin(colour: string, percent: number): string {
  return `color-mix(in srgb, ${colour} ${percent}%, transparent)`;
}

const colour = (key: string, label: string): ThemeField => ({ key, label, type: 'color' });
const choice = (key: string, label: string, options: Choice[]): ThemeField => ({ key, label, type: 'select', options });
const strengths = { Faint: 6, Soft: 12, Clear: 20, Strong: 32 };
const opacity = (key: string, label: string, of: string): ThemeField => ({
  key,
  label,
  type: 'opacity',
  options: Object.entries(strengths).map(([name, percent]) => ({ value: thin(`var(${of})`, percent), label: name })),
});
const pixels = (from: number, to: number): Choice[] =>
  Array.from({ length: to - from + 1 }, (_, at) => ({ value: `${from + at}px`, label: `${from + at} px` }));

/** What a theme may set. Everything else on the page is computed from these. */
export const THEME_VARS: readonly ThemeField[] = [
  colour('--bg', 'Page'),
  colour('--surface', 'Bars'),
  colour('--surface2', 'Hover'),
  colour('--surface3', 'Tiles'),
  colour('--text', 'Words'),
  colour('--muted', 'Quiet words'),
  colour('--dim', 'Marks'),
  colour('--accent', 'Accent'),
  colour('--green', 'Done'),
  colour('--amber', 'Due soon'),
  colour('--red', 'Late'),
  opacity('--border', 'Lines', '--text'),
  opacity('--border-bright', 'Edges', '--text'),
  opacity('--accent-glow', 'Accent glow', '--accent'),
  opacity('--accent-dim', 'Accent tint', '--accent'),
  opacity('--green-dim', 'Done tint', '--green'),
  opacity('--amber-dim', 'Due soon tint', '--amber'),
  opacity('--red-dim', 'Late tint', '--red'),
  choice('--sans', 'Words in', [
    { value: "'Syne', system-ui, sans-serif", label: 'Syne' },
    { value: 'system-ui, sans-serif', label: 'Your system’s font' },
    { value: 'ui-serif, Georgia, serif', label: 'A serif font' },
  ]),
  choice('--mono', 'Figures in', [
    { value: "'IBM Plex Mono', ui-monospace, monospace", label: 'Plex Mono' },
    { value: 'ui-monospace, monospace', label: 'Your system’s font' },
  ]),
  choice('--font-base', 'Size of words', pixels(12, 16)),
  choice('--font-sm', 'Size of details', pixels(10, 13)),
  choice('--font-xs', 'Size of labels', pixels(9, 12)),
  choice('--font-lg', 'Size of headings', pixels(14, 18)),
  choice('--radius', 'Corners', pixels(0, 14)),
  choice('--radius-lg', 'Corners of cards', pixels(0, 18)),
];

/** Set by presets alone: the colours of the product's mark, and what the bars and the page wear without a backdrop. */
export const presetOnly: readonly string[] = ['--logo-c1', '--logo-c2', '--logo-mark', '--shell-art', '--shell-glow'];
