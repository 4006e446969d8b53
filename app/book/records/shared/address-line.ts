import { stateCode } from '#insight/maps/shared/us-states.ts';

/** The words of a text with a blank around each, so that one text can be looked for in another word by word. */
function inWords(text: string): string {
  return ` ${text
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .join(' ')} `;
}

/** `12 Washington Street` and `4 Rue de Lyon` name a street, and no town. */
const streetAfter =
  /^(?:street|st|avenue|ave|road|rd|boulevard|blvd|drive|dr|lane|ln|way|place|pl|square|sq|court|highway|hwy|parkway|pkwy|pike)\b/;
const streetBefore = /\b(?:rue|via|calle|rua)(?: d\p{L}*)? $/u;

/** Whether an address names a town, a state or a zip already. */
function names(address: string, part: string): boolean {
  const [text, wanted] = [inWords(address), inWords(part)];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1))
    if (!streetAfter.test(text.slice(at + wanted.length)) && !streetBefore.test(text.slice(0, at + 1))) return true;
  return false;
}

/** "Portland, OR 97201" says Oregon; the "Ct" of a street is no Connecticut. */
function hasCode(address: string, state: string): boolean {
  const code = stateCode(state);
  return code !== undefined && new RegExp(`,\\s*${code}\\b|\\b${code}\\s+\\d{5}`).test(address);
}

/** A street with the parts that it doesn't say already, in one line. */
export function joinAddress(street: string, ...parts: string[]): string {
  return parts
    .map((part) => part.trim())
    .reduce(
      (address, part) => (!part || names(address, part) || hasCode(address, part) ? address : `${address}${address && ', '}${part}`),
      street.trim().replace(/,?\s*\n\s*/g, ', '),
    );
}
