export const text = (value: unknown): string => String(value ?? '').trim();
export const time = (value: unknown): number => Date.parse(text(value));
export const percent = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 1000) / 10 : 0);
export const mean = (list: readonly number[]): number | null =>
  list.length ? list.reduce((sum, one) => sum + one, 0) / list.length : null;
export function median(list: readonly number[]): number | null {
  const sorted = Float64Array.from(list).sort();
  const middle = sorted.length >> 1;
  return sorted.length ? (sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2) : null;
}
