/** A street address out of a highlighted text: a number and the name of a street are what it takes. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { endsAbroad } from '#insight/maps/shared/location.ts';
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

/** Also "12-14", and "N1234" of the rural Midwest. */
const numbered =
  /(?<![\p{L}\d$#.,-]|\b(?:rr|hc)\s)(?:(?:[NSEW]\d{1,5}){1,2}|\d{1,6}(?:-\d{1,5})?[A-Za-z]?)\s+(?=[\p{L}\d])[\p{L}\d .'’-]{2,60}/iu;
/** Mail comes there, and nobody lives there. */
const postBox = /\b(?:p\.?\s?o\.?\s?box|(?:rr|hc)\s\d+\sbox)\s+\d{1,6}\b/i;
/** "FL 34102" is Florida, and no floor. */
const unitForm = new RegExp(
  rawLines`
    (?:^|[,\s]+)(?:#\s*|(?:apt|apartment|flat|unit|suite|ste|floor|level|fl(?=\.?\s*\d{1,3}(?!\d))|room|rm)(?![a-z])\.?\s*#?\s*)
    ([\w-]{1,8})\b
  `,
  'i',
);
/** What stands between a street and its town, and is neither. */
const within = /^(?:(?:suite|ste|unit|apt|floor|room|building|bldg|tower|wing)\b\.?\s*#?\s*[\w-]{1,8}|#\s*[\w-]+)$/i;
const words = rawLines`
  street|st|avenue|ave|road|rd|drive|dr|lane|ln|boulevard|blvd|court|ct|circle|cir|way|place|pl|terrace|ter|parkway|pkwy|highway|
  hwy|square|sq|trail|trl|loop|alley|pier|plaza|row|run|pike|broadway
`;
/** "500 Central Ave St Petersburg" ends with a town. */
const saintTown =
  '(?<=\\b(?:street|st|avenue|ave|road|rd|drive|dr|lane|ln|boulevard|blvd|ct|circle|cir|way|terrace|ter|pkwy|hwy|trl) )st\\b';
/** Names of streets are often made of such words too, as in Pier Street. */
const streetWord = new RegExp(`\\b(?:${words})(?:\\s+(?!${saintTown})(?:${words}))*\\b`, 'i');

/** What belongs to the street behind its own word: "14th Street NW", "County Road 14", "Avenue of the Americas". */
const tail = new RegExp(
  rawLines`
    ^\.?(?:
      \s+(?:[NS]\.?[EW]\.?|[NSEW]\.?|\d{1,4}|(?:north|south)(?:east|west)?(?=$)|(?:east|west)(?=$))(?![\w-])|
      \s+of\s+(?:the\s+)?[\p{L}]+(?=$)
    )
  `,
  'iu',
);
/** They stand in sentences, and in no street's name. */
const ofSentence = /\s(?:on|in|at|to|from|by|is|are|minutes?|hours?|days?|miles?)\s/;

/** How addresses end in Canada, Australia and the United Kingdom. */
const regions: readonly RegExp[] = [
  new RegExp(rawLines`
    [\s,]+(?<state>AB|BC|MB|NB|NL|NS|NT|NU|ON|PE|QC|SK|YT|Alberta|British Columbia|Manitoba|Nova Scotia|Ontario|Qu[eé]bec)[\s,]+
    (?<zip>[A-Z]\d[A-Z] ?\d[A-Z]\d)$
  `),
  /[\s,]+(?<state>NSW|VIC|QLD|SA|WA|TAS|ACT|NT)[\s,]+(?<zip>\d{4})$/,
  /[\s,]+(?<state>)(?<zip>[A-Z]{1,2}\d[A-Z\d]? \d[A-Z]{2})$/,
];

/** On the continent the postcode stands before its town, and most have the house's number behind the street. */
const town = rawLines`
  (?:,[^,]{1,12})?,\s*(?:[A-Z]{1,2}-)?(?<zip>\d{4} [A-Z]{2}(?=\s)|\d{3} \d{2}|\d{4,5})\s+(?<city>\p{Lu}[\p{L} .'’-]{1,40})
  (?:\s\([A-Z]{2}\))?$
`;
const ofStreet =
  'straße strasse str\\. weg platz allee gasse ring damm ufer markt wall stieg steig hof graben chaussee kai straat gracht laan plein kade gatan vägen gade vej vejen gaten gata veien katu'
    .split(' ')
    .map((word) => `[${word[0]}${word[0]!.toUpperCase()}]${word.slice(1)}`)
    .join('|');
const onContinent: readonly RegExp[] = [
  // "Am Hafen 12", "An der Alster 3", "Unter den Linden 5".
  new RegExp(
    rawLines`
      (?<![\p{L}])(?<street>
        (?:[AI]m|Beim|Zu[mr]|(?:An|Auf|Bei|Hinter|In|Unter|Vor) de[mnr])\s\p{Lu}[\p{L}-]+(?:\s\p{Lu}[\p{L}-]+)?\s\d{1,4}\s?[a-z]?(?:\s?[-/]\s?\d{1,4})?
      )${town}
    `,
    'u',
  ),
  new RegExp(
    rawLines`
      (?<![\p{L}])(?<street>
        (?=\p{Lu})(?:(?:\p{Lu}[\p{L}.-]*|alten?|am|an|de[mnr]?|im|unter|van|zu[mr])\s){0,4}[\p{L}.-]{0,30}(?<=${ofStreet})\s*\d{1,4}
        \s?[a-z]?(?:\s?[-/]\s?\d{1,4})?
      )${town}
    `,
    'u',
  ),
  new RegExp(
    String.raw`(?<street>(?:C/\s?|(?:Calle|Avenida|Avda?\.|Plaza|Paseo|Via|Viale|Piazza|Corso|Rua)\s)\p{Lu}[\p{L} .]{1,40},?\s\d{1,4})${town}`,
    'u',
  ),
  new RegExp(
    rawLines`
      (?<street>
        \d{1,4}(?:\s(?:bis|ter))?,?\s(?:rue|avenue|av\.|boulevard|bd|place|chemin|route|quai|allée|impasse|cours)\s
        [\p{L} .'’-]{2,50}
      )${town}
    `,
    'iu',
  ),
];

const country = /,?\s+(?:united states(?: of america)?|u\.?s\.?a\.?|us)$/i;
/** In "St. Marks Place" it is a saint. */
const saint = /^st\.?\s+(?=\p{L}{3})/iu;

/** Whether a text may name a building; nothing is looked up for it. */
export function _placeLooksAddr(text: string): boolean {
  return readAddress(text) !== null;
}

const whole = ({ street, unit, city, state, zip }: Omit<StreetAddress, 'line'>): StreetAddress => {
  const parts = [[street, unit && `#${unit}`].filter(Boolean).join(' '), city, [state, zip].filter(Boolean).join(' ')];
  return { line: parts.filter(Boolean).join(', '), street, unit, city, state, zip };
};

/** What stands behind a state and its zip is no part of the address: a price, the number of a listing. */
function upToZip(text: string): string {
  const end = [...text.matchAll(/\b([A-Z]{2}),?\s+\d{5}(?:-\d{4})?(?![\d-])/g)].find(([, state]) => stateCode(state!));
  return end ? text.slice(0, end.index + end[0].length) : text;
}

/** On one line, without the floor, the country and what stands behind it all. */
const onOneLine = (text: string): string =>
  text
    .trim()
    .replace(/\s*[\n|]\s*/g, ', ')
    .replace(/(?<=[\s,])(\d{1,3})(?:st|nd|rd|th) fl(?:oor|\.)?(?=[\s,]|$)/i, 'Floor $1')
    .replace(/\s+/g, ' ')
    .replace(/\b(?:floor|level) \d{1,3},? (?=(?:suite|ste|unit|apt)\b)/i, '')
    .replace(/[\s.,;]+$/, '')
    .replace(country, '')
    .slice(0, 400);

function readOnContinent(line: string): StreetAddress | null {
  for (const form of onContinent) {
    const { street, city = '', zip = '' } = form.exec(line)?.groups ?? {};
    if (street) return { ...whole({ street, unit: '', city, state: '', zip }), line: `${street}, ${zip} ${city}` };
  }
  return null;
}

/** Where the street's own word ends in "12 Main Street Astoria"; 0 where none stands there. */
function endOfStreet(first: string): number {
  const name = first.replace(/^\S+\s+/, '');
  const before = saint.exec(name)?.[0].length ?? 0;
  const later = before ? streetWord.exec(name.slice(before)) : null;
  const word = later ?? streetWord.exec(name);
  const at = word ? word.index + (later ? before : 0) : 0;
  return word && !ofSentence.test(` ${name.slice(0, at)}`) ? first.length - name.length + at + word[0].length : 0;
}

/** The town, the state and the zip that stand behind a street. */
function placeIn(text: string, isAbroad: boolean): Pick<StreetAddress, 'city' | 'state' | 'zip'> {
  const [, before = '', last = '', zip = ''] =
    /^(.*?)[\s,]*\b([A-Za-z]\.?[A-Za-z]|[A-Z][a-z]+(?: [A-Z][a-z]+)?)?[\s.,]*(\d{5}(?:-\d{4})?)?$/.exec(text) ?? [];
  const state = isAbroad ? '' : (stateCode(last) ?? '');
  const town = state ? before : [before, last].filter(Boolean).join(' ');
  return { city: town.split(',')[0]!.trim(), state, zip };
}

/** Null where no house number stands with the name of a street. A post office box counts only for who asks where mail goes. */
export function readAddress(text: string, takesBox: boolean = false): StreetAddress | null {
  const given = onOneLine(text);
  const here = endsAbroad(given) ? given.replace(/,[^,]*$/, '') : given;
  const continental = readOnContinent(here);
  if (continental) return continental;
  const region = regions.map((form) => form.exec(here)).find(Boolean);
  const line = region ? here.slice(0, region.index) : upToZip(here);
  const building = numbered.exec(line.replace(postBox, (box) => ' '.repeat(box.length)));
  const found = building ?? (takesBox ? postBox.exec(line) : null);
  if (!found) return null;

  // "Suite 4, 12 Main Street" and "4/12 George Street" name the unit first.
  const [ahead, rest] = [line.slice(0, found.index), line.slice(found.index)];
  const unit = (unitForm.exec(rest) ?? /(?:^|[,\s])(\d{1,5})\/$/.exec(ahead) ?? unitForm.exec(ahead))?.[1] ?? '';
  const isPart = (part: string): boolean => part !== '' && !within.test(part);
  const [first = '', ...others] = rest
    .replace(unitForm, ',')
    .replace(building ? postBox : '', '')
    .split(',')
    .map((part) => part.trim())
    .filter(isPart);
  // Without a comma, what follows the street's own word is the town.
  const named = endOfStreet(first);
  const end = named ? named + (tail.exec(first.slice(named))?.[0].length ?? 0) : first.length;
  const street = first.slice(0, end).replace(/[\s.]+$/, '');
  const behind = [first.slice(end).replace(/^[\s.]+/, ''), ...others].filter(isPart);
  // "44 Elm Street is still available" names no town.
  const sentence = /\s\p{Lu}/u.test(street) ? behind.findIndex((part) => /^\p{Ll}/u.test(part)) : -1;
  const place = placeIn(behind.slice(0, sentence < 0 ? 3 : Math.min(3, sentence)).join(', '), Boolean(region));
  if (!named && !(place.city && place.state)) return null;
  return whole({ street, unit, ...place, ...region?.groups });
}

const endOfAddress = /\b(?:[A-Z]{2}|[A-Z][a-z]+),?\s+\d{5}(?:-\d{4})?(?![\d-])/;

/** The first address in a text, as signatures and the feet of pages have it: with a suite, over some lines, or between strokes. */
export function addressIn(text: string): { address?: string; city?: string; state?: string; zip?: string } {
  const lines = text.replace(/[ \t]*[|·•][ \t]*/g, ', ').split('\n');
  for (const [at, line] of lines.entries()) {
    const end = endOfAddress.exec(line);
    // Abroad the town ends the line: "12 rue de la Paix, 75002 Paris".
    const own = end ? [line.slice(0, end.index + end[0].length), line] : [line];
    const above = [at, at - 1, at - 2].filter((from) => from >= 0).map((from) => lines.slice(from, at));
    for (const written of own.flatMap((one) => above.map((before) => [...before, one].join('\n')))) {
      const { street = '', unit = '', city = '', state = '', zip = '' } = readAddress(written, true) ?? {};
      if (city && zip && (state || !end || line.indexOf(zip) < line.indexOf(city)))
        return { address: [street, unit && `#${unit}`].filter(Boolean).join(' '), city, ...(state && { state }), zip };
    }
  }
  return {};
}
