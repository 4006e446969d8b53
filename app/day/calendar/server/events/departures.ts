/** On which clock a journey begins: tickets give the time of the place that it leaves from, and name no zone. */

import { rawLines } from '#core/shared/raw-lines.ts';

/** Where business travellers leave from, by name and by the codes of airports. Names that several towns share are left out. */
const places: { readonly [zone: string]: string } = {
  'America/New_York': rawLines`
    New York|JFK|LGA|Newark|EWR|Boston|BOS|Washington|IAD|DCA|Baltimore|BWI|Philadelphia|PHL|Atlanta|ATL|Charlotte|CLT|Miami|MIA|
    Orlando|MCO|Tampa|TPA|Pittsburgh|PIT|RDU|Detroit|DTW
  `,
  'America/Chicago': rawLines`
    Chicago|ORD|MDW|Dallas|DFW|Houston|IAH|Austin|San Antonio|Minneapolis|MSP|St. Louis|St Louis|STL|Kansas City|MCI|Nashville|
    BNA|New Orleans|MSY
  `,
  'America/Denver': 'Denver|Salt Lake City|SLC',
  'America/Phoenix': 'Phoenix|PHX',
  'America/Los_Angeles': 'Los Angeles|LAX|San Francisco|SFO|SJC|Oakland|OAK|Sacramento|SMF|San Diego|Seattle|SEA|PDX|Las Vegas',
  'Pacific/Honolulu': 'Honolulu|HNL',
  'America/Toronto': 'Toronto|YYZ|Ottawa|YOW|Montreal|Montréal|YUL',
  'America/Edmonton': 'Calgary|YYC|Edmonton|YEG',
  'America/Vancouver': 'YVR',
  'America/Mexico_City': 'Mexico City|MEX',
  'America/Sao_Paulo': 'Sao Paulo|São Paulo|GRU',
  'Europe/London': 'London|LHR|LGW|STN|LTN|LCY|Edinburgh|EDI|Glasgow|GLA',
  'Europe/Dublin': 'DUB',
  'Europe/Lisbon': 'Lisbon|Lisboa|LIS',
  'Europe/Paris': 'Paris|CDG|ORY|Lyon|LYS|Marseille|MRS|NCE|Toulouse|TLS',
  'Europe/Madrid': 'Madrid|MAD|Barcelona|BCN',
  'Europe/Berlin': 'Berlin|BER|Frankfurt|FRA|Munich|München|MUC|Hamburg|HAM|Düsseldorf|DUS|Stuttgart|STR|Köln|Cologne|CGN|Hannover|Leipzig',
  'Europe/Zurich': 'Zurich|Zürich|ZRH|Geneva|Genève|Genf|GVA|Basel',
  'Europe/Vienna': 'Vienna|Wien|VIE',
  'Europe/Amsterdam': 'Amsterdam|AMS|Rotterdam',
  'Europe/Brussels': 'Brussels|Bruxelles|Brussel|BRU',
  'Europe/Rome': 'Milan|Milano|MXP|LIN|Rome|Roma|FCO',
  'Europe/Copenhagen': 'Copenhagen|København|CPH',
  'Europe/Oslo': 'Oslo|OSL|Bergen|BGO',
  'Europe/Stockholm': 'Stockholm|ARN|Göteborg|Gothenburg|GOT',
  'Europe/Helsinki': 'Helsinki|HEL',
  'Europe/Warsaw': 'Warsaw|Warszawa|WAW',
  'Europe/Prague': 'Prague|Praha|PRG',
  'Europe/Athens': 'Athens|ATH',
  'Europe/Istanbul': 'Istanbul|IST',
  'Asia/Dubai': 'Dubai|DXB|Abu Dhabi|AUH',
  'Asia/Kolkata': 'New Delhi|Delhi|DEL|Mumbai|BOM|Bangalore|Bengaluru|BLR',
  'Asia/Singapore': 'Singapore|SIN',
  'Asia/Hong_Kong': 'Hong Kong|HKG',
  'Asia/Shanghai': 'Shanghai|PVG|Beijing|PEK|PKX',
  'Asia/Seoul': 'Seoul|ICN',
  'Asia/Tokyo': 'Tokyo|HND|NRT|Osaka|KIX',
  'Australia/Sydney': 'SYD',
  'Australia/Melbourne': 'MEL',
};
const zones = new Map(
  Object.entries(places).flatMap(([zone, names]) =>
    names.split('|').flatMap((name) => [name, name.toUpperCase()].map((one) => [one, zone])),
  ),
);
const place = new RegExp(
  String.raw`(?<![\p{L}\d])(?:${[...zones.keys()].map((name) => name.replace('.', '\\.')).join('|')})(?![\p{L}\d])`,
  'gu',
);

/** Streets by a station, codes of access and the shuttle to a party make no journey of a meeting. */
const journey = new RegExp(
  [
    rawLines`
      \b(?:
        flights?|train (?:tickets?|journey|to|\d+)|boarding|itinerary|e-?tickets?|départ|(?:votre|numéro de) vol|
        vol (?:aller|retour|pour|[a-z]{2} ?\d)
      )\b
    `,
    String.raw`(?<!\b(?:shuttle|bus|coach|van)(?:e?s)? )\bdepart(?:s|ure|ing)?\b`,
    String.raw`(?<!\p{L})(?:(?:hin|rück|ab)?flug(?!hafen|platz)|abfahrt|(?:zug|bahn)(?:ticket|fahrt|karte|nummer|reise|verbindung)?(?!\p{L}))`,
  ].join('|'),
  'iu',
);
const arrives = /^\W*(?:arriv|ankunft|llegada|arrivo|to\b|nach\b|à\b)/i;
const leadsTo = /(?:\b(?:to|for|nach|vers|naar)|à|→|->|–|-)\s*$/iu;

function placesIn(line: string): string[] {
  // What a journey leads to, its line names behind a word or an arrow.
  return [...line.matchAll(place)].filter(({ index }) => !leadsTo.test(line.slice(0, index))).map(([name]) => zones.get(name) ?? '');
}

/** The zone of the place that stands at the time of departure: in its line, below it, or first in the line of the route above. */
export function zoneOfDeparture(lines: readonly string[], at: number): string {
  if (!journey.test(lines.join('\n'))) return '';
  const [own = '', below = ''] = lines.slice(at, at + 2);
  const beside = arrives.test(own) ? [] : placesIn(own);
  const under = arrives.test(below) || /\d:\d\d/.test(below) ? [] : placesIn(below);
  const isRoute = (line: string): boolean => [...line.matchAll(place)].length > 1;
  const above = lines.slice(Math.max(0, at - 3), at).findLast(isRoute) ?? '';
  return beside[0] ?? under[0] ?? placesIn(above)[0] ?? '';
}
