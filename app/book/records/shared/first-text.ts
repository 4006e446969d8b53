/** A record's fields as they are stored or projected. */
export type Fields = { readonly [field: string]: unknown };

export const text: (value: unknown) => string = (value) =>
  value === null || value === undefined || typeof value === 'object' ? '' : String(value).trim();

/** Whether a field holds nothing; a list such as the tags is something, though it is no text. */
export const lacks = (record: object, field: string): boolean => !String((record as Fields)[field] ?? '').trim();

/** The first of the named fields that holds something. */
export function firstText(record: object, ...fields: string[]): string {
  for (const field of fields) {
    const found = text((record as Fields)[field]);
    if (found) return found;
  }
  return '';
}
