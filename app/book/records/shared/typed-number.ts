const scales: readonly (readonly [word: RegExp, scale: number])[] = [
  [/^b/i, 1e9],
  [/^m/i, 1e6],
  [/^[tk]/i, 1e3],
];

/** The sum of money that a text speaks of first, as a whole number: `over $100 million a year`. A text without one comes back. */
export function _zvRevenueParse(value: unknown): number | string {
  if (value === undefined || value === null || value === '') return '';
  if (typeof value === 'number' && Number.isFinite(value)) return Math.round(value);
  const [, figure, word = ''] = /(\d+(?:\.\d+)?)\s*(billion|bn|million|mm|thousand|b|m|k)?/i.exec(String(value).replaceAll(',', '')) ?? [];
  if (!figure) return String(value);
  const scale = scales.find(([pattern]) => pattern.test(word))?.[1] ?? 1;
  return Math.round(Number(figure) * scale);
}

/** The first figure in a text; undefined without one. */
export function _toNumber(value: unknown): number | undefined {
  const [figure] = /-?\d+(\.\d+)?/.exec(String(value ?? '').replaceAll(',', '')) ?? [];
  return figure === undefined ? undefined : Number(figure);
}
