/** A part of a line that stands only when its value is set: `phrase(' (', city, ')')`. */
export function phrase(before: string, value: unknown, after = ''): string {
  return value === undefined || value === null || value === '' || value === false ? '' : `${before}${value}${after}`;
}
