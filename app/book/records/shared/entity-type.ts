/** Whether people, mail and meetings belong to records of this type, as they do to a company. */
export const isAccount = (type: string): type is 'company' | 'partner' => type === 'company' || type === 'partner';

const WORDS: { readonly [word: string]: string } = {
  contact: 'contact',
  contacts: 'contact',
  person: 'contact',
  people: 'contact',
  company: 'company',
  companies: 'company',
  account: 'company',
  accounts: 'company',
  org: 'company',
  orgs: 'company',
  opportunity: 'opportunity',
  opportunities: 'opportunity',
  deal: 'opportunity',
  deals: 'opportunity',
  pipeline: 'opportunity',
  lead: 'lead',
  leads: 'lead',
  prospect: 'lead',
  prospects: 'lead',
  product: 'product',
  products: 'product',
  note: 'note',
  notes: 'note',
  activity: 'activity',
  activities: 'activity',
  partner: 'partner',
  partners: 'partner',
  vendor: 'vendor',
  vendors: 'vendor',
  event: 'marketing_event',
  events: 'marketing_event',
};

/**
 * The record type that a typed word names. With a list of the known types an unknown word gives null, so that a
 * person's name is searched for and not taken for a type.
 */
export function _resolveEntityType(word: string, knownTypes?: readonly string[]): string | null {
  const typed = word.toLowerCase();
  if (!typed) return null;
  if (Object.hasOwn(WORDS, typed)) return WORDS[typed] ?? null;
  const singular = singularOf(typed);
  if (!knownTypes) return singular;
  const known = new Set(knownTypes.map((type) => type.toLowerCase()));
  return [typed, singular].find((name) => known.has(name)) ?? null;
}

/** One of what a word names many of: `ships` are one `ship`, `boxes` one `box` and `leases` one `lease`. */
export function singularOf(word: string): string {
  if (/ies$/i.test(word)) return `${word.slice(0, -3)}y`;
  if (/(?:ss|x|ch|sh|[^aeou]us)es$/i.test(word)) return word.slice(0, -2);
  return word.replace(/(?<![su])s$/i, '');
}
