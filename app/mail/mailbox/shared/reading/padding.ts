const entities = /&(?:amp;)?(?:#(?:847|820[345]|65279|x0?34f|x200[bcd]|xfeff)|zwnj|zwj|shy)\s*;/gi;
/** Apple's programs put the last one where a picture stood. */
const characters = /[\u200b-\u200d\u2060\ufeff\u00ad\ufffc]|\u034f/g;

/** Without the invisible characters by which marketing mail steers what a list shows of it. */
export function withoutPadding(text: string): string {
  return text.replace(entities, '').replace(characters, '');
}
