/** A label as two of them are compared: without the marks before its first letter or digit, in lower case. */
export function _navNormLabel(text: unknown): string {
  return String(text ?? '')
    .replace(/^[^\p{L}\p{N}]+/u, '')
    .trim()
    .toLowerCase();
}

export function capitalised(text: string): string {
  return text.slice(0, 1).toUpperCase() + text.slice(1);
}

/** A page's name made from its id alone: `custom:showing_day` is "Showing day". */
export function labelFromId(id: string): string {
  return capitalised(id.replace(/^custom:/, '').replace(/[-_]+/g, ' '));
}
