import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { route, type Route } from '#core/shared/route.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { greetedAs } from './called-name.ts';

/** What a template may name of a record. */
export type Values = { readonly [token: string]: string | undefined };

const span = /\[([^[\]]*)\]/g;
const token = /\{(\w+)(?:\|([^}]*))?\}/g;

/**
 * Fills `{first}` and its like; `{first|there}` has a fallback. What stands in brackets goes when a value that it needs
 * is missing, with the blank that it begins with.
 */
export function _zvLiFill(template: string, values: Values): string {
  const valueOf = (key: string): string => (Object.hasOwn(values, key) ? (values[key] ?? '').trim() : '');
  const kept = template.replace(span, (_, text: string) =>
    [...text.matchAll(token)].some(([, key = '', fallback]) => fallback === undefined && !valueOf(key)) ? '' : text,
  );
  const filled = kept.replace(token, (whole, key: string, fallback = '', at: number) => {
    const value = valueOf(key) || fallback;
    // "Marsvik Inc." brings the full stop of its sentence along.
    return /^\.(?!\.)/.test(kept.slice(at + whole.length)) ? value.replace(/\.$/, '') : value;
  });
  return filled
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/\s+([.,!?])/g, '$1')
    .trim();
}

export function _zvLiVals(record: Fields): Required<{ [Key in 'first' | 'last' | 'name' | 'company' | 'title']: string }> {
  const name = firstText(record, 'name');
  return {
    first: greetedAs(record),
    last: firstText(record, 'lastName'),
    name: personName(record) || name,
    company: firstText(record, 'company', 'companyName'),
    title: firstText(record, 'jobTitle', 'title'),
  };
}

/** The kinds of message, each with a template of its own. */
export const _ZV_LI_BRANCH_LBL: { readonly [branch: string]: string } = {
  new: 'Connection request',
  met: 'After a meeting',
  quiet: 'Picking up again',
};
export const builtInTemplates: { readonly [branch: string]: string } = {
  new: 'Hi {first|there}, I work with people in your field[ and have followed what {company} does]. I would be glad to connect.',
  met: 'Hi {first|there}, it was good to talk[ about {company}]. Let’s stay in touch here.',
  quiet: 'Hi {first|there}, it has been a while. How are things[ at {company}]?',
};
export const tones = ['Warmer', 'Shorter', 'More direct'] as const;

export interface Draft {
  entityType: string;
  entityId: string;
  tone: string;
  /** The draft as it stands on screen, with all that the user changed. */
  current: string;
  branch: string;
}
/** Has an AI rewrite a message. */
export const linkedInDraft: Route<Draft, { ok: true; text: string }> = route('POST', '/api/linkedin-draft');

/** Where LinkedIn keeps the page of a company, a school or a person. */
const page = /linkedin\.com\/(?:company|school|showcase|in)\/[^/?#]/;
const listing = /linkedin\.com\/(?:(?:search|feed|jobs)\b|pub\/dir\b)|[?&]keywords=/;

/** Whether an address is a real page of LinkedIn, and not a search for one. */
export function _zvLiKnown(url: unknown): boolean {
  const address = String(url ?? '')
    .replace(/\s+/g, '')
    .toLowerCase();
  return page.test(address) && !listing.test(address);
}
