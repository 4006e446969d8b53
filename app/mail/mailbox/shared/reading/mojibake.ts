/** UTF-8 that was once read as Windows-1252, in the order of repair: a longer reading stands before what it begins with. */
const misread: readonly (readonly [string, string])[] = [
  ['\u00e2\u20ac\u2122', "'"],
  ['\u00e2\u20ac\u02dc', "'"],
  ['\u00e2\u20ac\u0153', '"'],
  ['\u00e2\u20ac\u009d', '"'],
  ['\u00e2\u20ac\ufffd', '"'],
  ['\u00e2\u20ac\u201d', '\u2014'],
  ['\u00e2\u20ac\u201c', '\u2013'],
  ['\u00e2\u20ac\u0094', '\u2014'],
  ['\u00e2\u20ac\u0093', '\u2013'],
  ['\u00e2\u20ac\u00a6', '\u2026'],
  ['\u00e2\u20ac\u00a2', '\u2022'],
  ['\u00c2\u00a0', ' '],
  ['\u00c3\u00a9', '\u00e9'],
  ['\u00c3\u00a8', '\u00e8'],
  ['\u00c3\u00a0', '\u00e0'],
];

/** Characters of Windows-1252 that a Latin-1 reading left as controls. */
const controls: { readonly [control: string]: string } = {
  '\u0082': ',',
  '\u0084': '"',
  '\u0085': '\u2026',
  '\u008b': '\u2039',
  '\u0091': "'",
  '\u0092': "'",
  '\u0093': '"',
  '\u0094': '"',
  '\u0095': '\u2022',
  '\u0096': '\u2013',
  '\u0097': '\u2014',
  '\u0099': '\u2122',
  '\u009b': '\u203a',
};

/** Repairs a stored body that was once decoded in the wrong charset. */
export function _fixMojibake(body: string): string {
  let text = body;
  for (const [wrong, right] of misread) text = text.replaceAll(wrong, right);
  text = text.replace(/[\u0080-\u009f]/g, (control) => controls[control] ?? '');
  // A lost separator between the parts of a quoted message's head, such as "· Paul".
  return text.replaceAll('\ufffdP ', '\u00b7 ').replaceAll('\ufffd', '');
}
