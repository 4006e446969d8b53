/**
 * The key that was pressed, by its Latin letter also on a keyboard that writes Cyrillic, Greek or another script. What AltGr or
 * Option writes is no letter: a German keyboard has its € on the E.
 */
export function latinKey(press: KeyboardEvent): string {
  const { key, code, altKey } = press;
  const isOther = key.length === 1 && key > '\u007F' && !altKey && !press.getModifierState('AltGraph');
  return isOther && code.startsWith('Key') ? code.slice(3).toLowerCase() : key.toLowerCase();
}
