/** A field's name as people type it, made a key: `Deal Size!` is `deal_size`. One that begins with a line is the app's own. */
export function fieldKey(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/\s+/g, '_')
    .replace(/[^\p{L}\p{M}\p{N}_]/gu, '')
    .replace(/^_+/, '');
}

/** How two names of one field compare: `Last Name`, `last_name` and `lastName` are the same. */
export function plainField(field: string): string {
  return field.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]/gu, '');
}
