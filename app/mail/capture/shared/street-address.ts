/** A street address out of a highlighted text: a number and the name of a street are what it takes. */
import { stateCode } from '#insight/maps/shared/us-states.ts';

export interface StreetAddress {
  /** All of it on one line. */
  line: string;
  street: string;
  unit: string;
  city: string;
  state: string;
  zip: string;
}

const numbered = /(?<![\d$#.,-])\d{1,6}[A-Za-z]?\s+(?=[\p{L}\d])[\p{L}\d .'’-]{2,60}/u;
/** "FL 34102" is Florida, and no floor. */
const unitForm =
  /[,\s]+(?:#\s*|(?:apt|apartment|unit|suite|ste|floor|fl(?=\.?\s*\d{1,3}(?!\d))|room|rm)(?![a-z])\.?\s*#?\s*)([\w-]{1,8})\b/i;
const words =
  'street|st|avenue|ave|road|rd|drive|dr|lane|ln|boulevard|blvd|court|ct|circle|cir|way|place|pl|terrace|ter|parkway|pkwy|highway|hwy|square|sq|trail|trl|loop|alley|pier|plaza|row|run|pike|broadway';
/** "500 Central Ave St Petersburg" ends with a town. */
const saintTown =
  '(?<=\\b(?:street|st|avenue|ave|road|rd|drive|dr|lane|ln|boulevard|blvd|ct|circle|cir|way|terrace|ter|pkwy|hwy|trl) )st\\b';
/** Names of streets are often made of such words too, as in Pier Street. */
const streetWord = new RegExp(`\\b(?:${words})(?:\\s+(?!${saintTown})(?:${words}))*\\b`, 'i');

/** What belongs to the street behind its own word: "14th Street NW", "County Road 14", "Avenue of the Americas". */
const tail =
  /^\.?(?:\s+(?:[NS]\.?[EW]\.?|[NSEW]\.?|\d{1,4}|(?:north|south)(?:east|west)?(?=$)|(?:east|west)(?=$))(?![\w-])|\s+of\s+(?:the\s+)?[\p{L}]+(?=$))/iu;
/** They stand in sentences, and in no street's name. */
const ofSentence = /\s(?:on|in|at|to|from|by|is|are|minutes?|hours?|days?|miles?)\s/;

const country = /,?\s+(?:united states(?: of america)?|u\.?s\.?a\.?|us)$/i;
/** In "St. Marks Place" it is a saint. */
const saint = /^st\.?\s+(?=\p{L}{3})/iu;

/** Whether a text may name a building; nothing is looked up for it. */
export function _placeLooksAddr(text: string): boolean {
  return readAddress(text) !== null;
}

/** Null where no house number stands before the name of a street. */
export function readAddress(text: string): StreetAddress | null {
  const line = text
    .trim()
    .replace(/\s*[\n|]\s*/g, ', ')
    .replace(/(?<=[\s,])(\d{1,3})(?:st|nd|rd|th) fl(?:oor|\.)?(?=[\s,]|$)/i, 'Floor $1')
    .replace(/\s+/g, ' ')
    .replace(/[\s.,;]+$/, '')
    .replace(country, '')
    .slice(0, 400);
  const found = numbered.exec(line);
  if (!found) return null;
  const rest = line.slice(found.index);
  const unit = unitForm.exec(rest)?.[1] ?? '';
  const [first = '', ...others] = rest
    .replace(unitForm, ',')
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);
  const name = first.replace(/^\S+\s+/, '');
  const before = saint.exec(name)?.[0].length ?? 0;
  const later = before ? streetWord.exec(name.slice(before)) : null;
  if (later) later.index += before;
  const word = later ?? streetWord.exec(name);
  const named = word && !ofSentence.test(` ${name.slice(0, word.index)}`) ? word : null;
  // Without a comma, what follows the street's own word is the town.
  const wordEnd = named ? first.length - name.length + named.index + named[0].length : first.length;
  const end = wordEnd + (tail.exec(first.slice(wordEnd))?.[0].length ?? 0);
  const street = first.slice(0, end).replace(/[\s.]+$/, '');
  const parts = [first.slice(end).replace(/^[\s.]+/, ''), ...others].filter(Boolean);
  const place = /^(.*?)[\s,]*\b([A-Za-z]\.?[A-Za-z]|[A-Z][a-z]+(?: [A-Z][a-z]+)?)?[\s.,]*(\d{5}(?:-\d{4})?)?$/.exec(
    parts.slice(0, 3).join(', '),
  );
  const state = stateCode(place?.[2] ?? '') ?? '';
  const town = (state ? place?.[1] : [place?.[1], place?.[2]].filter(Boolean).join(' ')) ?? '';
  const city = town.split(',')[0]?.trim() ?? '';
  if (!named && !(city && state)) return null;
  const zip = place?.[3] ?? '';
  const whole = [[street, unit && `#${unit}`].filter(Boolean).join(' '), city, [state, zip].filter(Boolean).join(' ')].filter(Boolean);
  return { line: whole.join(', '), street, unit, city, state, zip };
}
