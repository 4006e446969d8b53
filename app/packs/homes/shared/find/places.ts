/** The places that a buyer names. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { features, FILL, kinds as homeKinds, LANDMARKS, motivations, NEG, NOTPL } from './words.ts';
import { addArea, areaNames, type BuyerProfile, type Options } from './buyer-profile.ts';
import { clauseRanges, titleCase, type Work } from './plain-text.ts';

const escaped = (text: string): string => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&');
const placeEnd = new Set(
  'near by with close in on for to that which where or so if because since from at off of before after until when while'.split(' '),
);
const placeSuffix = new Set('neighborhood neighbourhood area township twp county subdivision'.split(' '));
const placed = new RegExp(
  rawLines`
    (?<![\w\-])(?:
      in|near|around|by|(?:mov(?:e|ing)|relocat(?:e|ing))\s+to|live in|living in|close to|out by|over by|
      (?:min(?:ute)?s?|mi(?:les?)?|hours?|drive|distance)\s(?:from|of|to)
    )\s(?:the\s)?
    (\p{Ll}[\p{Ll}.'\-]+(?:\s\p{Ll}[\p{Ll}.'\-]+){0,2})
  `,
  'gu',
);

/** The words of a phrase that name the place, or nothing. */
function placeIn(captured: string): string {
  let words = captured.split(/\s/);
  const end = words.findIndex((word, at) => at > 0 && placeEnd.has(word));
  if (end > 0) words = words.slice(0, end);
  while (words.length && (FILL.has(words.at(-1)!) || (words.length > 1 && NOTPL.has(words.at(-1)!) && !placeSuffix.has(words.at(-1)!))))
    words.pop();
  const suffix = words.length > 1 && placeSuffix.has(words.at(-1)!) ? ` ${words.pop()}` : '';
  if (!words.length || words.some((word) => NOTPL.has(word)) || FILL.has(words[0]!)) return '';
  if (words.length === 1 && !suffix && LANDMARKS.has(words[0]!)) return '';
  const name = words.join(' ') + suffix;
  return /^(?:city|town) (?:cent(?:er|re)|limits|hall)$|\s(?:shops|restaurants|cafes|trails)$/.test(name) ? '' : name;
}

/** "St. Helens" ends no sentence. */
export const undotted = (text: string): string => text.replace(/\b(st|ft|mt|pt)\.(?= ?\p{L})/giu, '$1');

export function readKnownAreas(work: Work, profile: BuyerProfile, options: Options): void {
  const names = areaNames(options).toSorted((a, b) => b.length - a.length);
  const patterns = names.map((name) => `\\b${escaped(undotted(name).toLowerCase())}\\b`);
  const others = new RegExp(`(?:${patterns.join('|')})(?:, (?:or |nor )?| or | nor | and )`, 'g');
  for (const [at, name] of names.entries())
    work.each(new RegExp(patterns[at]!, 'g'), (_, from) => {
      // "No stairs, in Harlow" is no word against Harlow; "not in Harlow, Cedar Bend or Mill Lake" is one against all three.
      const clause = work.whole
        .slice(0, from)
        .replace(others, '')
        .split(/[,.;!?\n]|(?<!\b(?:anywhere|anything)) but /)
        .at(-1)!;
      return !NEG.test(clause.slice(-30)) && addArea(profile.areas, name, true);
    });
}

const things = [...homeKinds, ...features, ...motivations].map(([, pattern]) => pattern.source).join('|');
const saysThing = new RegExp(things);
/** "Interested in condos" names no place, and "in Farm Valley" does. */
const isThing = new RegExp(`^(?:${things})$`);

export function readOtherAreas(work: Work, profile: BuyerProfile, typed: string): void {
  const lower = typed.toLowerCase();
  for (const [start, end] of clauseRanges(work.s)) {
    let from = start;
    for (;;) {
      placed.lastIndex = 0;
      const found = placed.exec(work.s.slice(from, end));
      if (!found) break;
      const [whole, captured = ''] = found;
      const at = from + found.index;
      const wordsAt = at + whole.length - captured.length;
      from = wordsAt;
      if (NEG.test(work.s.slice(Math.max(start, at - 30), at + 4))) continue;
      const phrase = placeIn(captured);
      if (!phrase || isThing.test(phrase)) continue;
      const asTyped = lower.indexOf(phrase);
      const written = asTyped < 0 ? '' : typed.slice(asTyped, asTyped + phrase.length);
      addArea(profile.areas, /\p{Lu}/u.test(written) ? written : titleCase(phrase), false);
      work.mask(wordsAt, wordsAt + phrase.length);
    }
  }
}

/** The next name in "Astoria, Seaside or Gearhart"; a capital tells it from whatever else follows. */
const nextPlace = new RegExp(
  rawLines`
    ^(?:\s*[,/&]\s*(?:(?:or|and)\s+)?|\s+(?:or|and)\s+)(\p{Lu}\p{Ll}[\p{L}'-]*(?:\s\p{Lu}\p{Ll}[\p{L}'-]*){0,2})
    
    (?=\s*(?:$|[,.;!?\n/&])|\s+(?:or|and|but|with|for|under|around|near|between|up|areas?|in|by|this|next|within|before|on|if|so)\b)
  `,
  'u',
);

export function readListedAreas(profile: BuyerProfile, typed: string): void {
  // Those that are found join the list, and are followed too.
  for (const { name } of profile.areas) {
    const at = typed.toLowerCase().indexOf(name.toLowerCase());
    const [, next] = (at >= 0 && nextPlace.exec(typed.slice(at + name.length))) || [];
    if (next && !stateName(next) && placeIn(next.toLowerCase()) === next.toLowerCase() && !saysThing.test(next.toLowerCase()))
      addArea(profile.areas, next, false);
  }
}
