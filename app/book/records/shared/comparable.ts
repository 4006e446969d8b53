/** A text as it is compared with another: in lower case, its words one blank apart. */
export function comparable(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim();
}
