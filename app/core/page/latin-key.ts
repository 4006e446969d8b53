/** The key that was pressed, by its Latin letter also on a keyboard that writes Cyrillic, Greek or another script. */
export function latinKey({ key, code }: KeyboardEvent): string {
  return key.length === 1 && key > '\u007F' && code.startsWith('Key') ? code.slice(3).toLowerCase() : key.toLowerCase();
}
