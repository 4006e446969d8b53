/** The states of the USA and the District of Columbia, by postal abbreviation. */
export const US_STATES: Readonly<Record<string, string>> = {
  AL: 'Alabama',
  AK: 'Alaska',
  AZ: 'Arizona',
  AR: 'Arkansas',
  CA: 'California',
  CO: 'Colorado',
  CT: 'Connecticut',
  DE: 'Delaware',
  DC: 'District of Columbia',
  FL: 'Florida',
  GA: 'Georgia',
  HI: 'Hawaii',
  ID: 'Idaho',
  IL: 'Illinois',
  IN: 'Indiana',
  IA: 'Iowa',
  KS: 'Kansas',
  KY: 'Kentucky',
  LA: 'Louisiana',
  ME: 'Maine',
  MD: 'Maryland',
  MA: 'Massachusetts',
  MI: 'Michigan',
  MN: 'Minnesota',
  MS: 'Mississippi',
  MO: 'Missouri',
  MT: 'Montana',
  NE: 'Nebraska',
  NV: 'Nevada',
  NH: 'New Hampshire',
  NJ: 'New Jersey',
  NM: 'New Mexico',
  NY: 'New York',
  NC: 'North Carolina',
  ND: 'North Dakota',
  OH: 'Ohio',
  OK: 'Oklahoma',
  OR: 'Oregon',
  PA: 'Pennsylvania',
  RI: 'Rhode Island',
  SC: 'South Carolina',
  SD: 'South Dakota',
  TN: 'Tennessee',
  TX: 'Texas',
  UT: 'Utah',
  VT: 'Vermont',
  VA: 'Virginia',
  WA: 'Washington',
  WV: 'West Virginia',
  WI: 'Wisconsin',
  WY: 'Wyoming',
};

const byLowerName = new Map(Object.values(US_STATES).map((name) => [name.toLowerCase(), name]));

/** The full name for an abbreviation, with or without dots, or a name in any case; undefined for what is no state. */
export function stateName(text: string): string | undefined {
  const trimmed = text.trim();
  const abbreviation = trimmed.replaceAll('.', '').toUpperCase();
  return (Object.hasOwn(US_STATES, abbreviation) ? US_STATES[abbreviation] : undefined) ?? byLowerName.get(trimmed.toLowerCase());
}

const codeOf = new Map(Object.entries(US_STATES).map(([code, name]) => [name, code]));

/** The postal abbreviation of a state that is named in either way. */
export function stateCode(text: string): string | undefined {
  return codeOf.get(stateName(text) ?? '');
}
