import { xmlText } from '#core/shared/xml-text.ts';
import { namesInLetter, withFamily } from '#book/contacts/shared/called-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { makeRoomFor } from '#mail/mailbox/shared/signature.ts';

/** What the `{{Name}}` tokens of one mail stand for. Of two names that differ only in case, the earlier is found first. */
export type MergeVars = { readonly [name: string]: string | number | boolean | null | undefined };

export interface MergeSources {
  /** The recipient, and their account. */
  contact?: object | null;
  company?: object | null;
  prevSubject?: string;
  /** HTML. */
  signature?: string;
  aiInsights?: string;
  /** From the account's page-speed audit. */
  psiVars?: MergeVars;
  /** From the data that zones took in for the account or the person. */
  componentVars?: MergeVars;
}

const bookkeeping: ReadonlySet<string> = new Set(
  'id cardId type createdAt updatedAt installId ownerInstallId instanceId primaryContactId accountTeam starred'.split(' '),
);

/** The fixed tokens, then every plain field of the company under its own key, so a field that a user adds is a token too. */
export function _buildEmailVarMap(sources: MergeSources = {}): MergeVars {
  const [contact, company] = [sources.contact ?? {}, sources.company ?? {}];
  const account = firstText(contact, 'company') || firstText(company, 'companyName', 'name');
  const site = firstText(contact, 'url') || firstText(company, 'companyUrl', 'url');
  const names = namesInLetter(contact);
  const vars = new Map<string, MergeVars[string]>(
    Object.entries({
      FirstName: names.first,
      LastName: names.last,
      Email: firstText(contact, 'email'),
      Company: account,
      CompanyName: account,
      Url: site,
      URL: site,
      Website: site,
      JobTitle: firstText(contact, 'jobTitle'),
      Industry: firstText(company, 'companyIndustry', 'industry'),
      prev_subject: sources.prevSubject ?? '',
      signature: sources.signature ?? '',
      ai_insights: sources.aiInsights ?? '',
    }),
  );
  const fields = Object.entries(company)
    .filter(([key, value]) => !bookkeeping.has(key) && !key.startsWith('_') && value !== undefined && typeof value !== 'object')
    .map(([key, value]) => [key, String(value)] as const);
  for (const [name, value] of [...fields, ...Object.entries(sources.psiVars ?? {}), ...Object.entries(sources.componentVars ?? {})])
    if (!vars.has(name)) vars.set(name, value);
  return Object.fromEntries(vars);
}

export interface MergeOptions {
  /** What the result is. When absent: HTML if the text or what is merged into it as markup holds a tag, else plain text. */
  into?: 'html' | 'text' | 'subject';
  /** The names of further values that are HTML already, as the signature is; every other is escaped in HTML. */
  markup?: readonly string[];
}
type Merge = (text: string | null | undefined, vars: MergeVars, psiTable?: string, options?: MergeOptions) => string;

/** Also as people type them, `{{First Name}}`, and as an editor keeps their blanks: none may reach a reader as it is written. */
export const tokenPattern: string = String.raw`\{\{(?:\s|&nbsp;)*([A-Za-z_]\w*(?:(?:[\s.-]|&nbsp;)+\w+)*)(?:\s|&nbsp;)*(?:\|([^{}<>]*))?\}\}`;
const tokens = new RegExp(`${tokenPattern}|INSERTTABLE`, 'g');

const inline = String.raw`</?(?:a|b|code|em|font|i|mark|s|small|span|strong|sub|sup|u|wbr)\b[^<>]*>`;
const unseen = String.raw`[\u200B\uFEFF]|&#8203;`;
const [inlineTags, unseenSigns] = [new RegExp(inline, 'gi'), new RegExp(unseen, 'g')];
const splitToken = new RegExp(
  String.raw`\{(?:${inline}|${unseen})*\{(?:${inline}|${unseen}|&nbsp;|[\w\s.|-])+\}(?:${inline}|${unseen})*\}`,
  'gi',
);

/** A name that was made bold between its braces, or that Word marked as misspelled, is a token all the same. */
function wholeTokens(text: string): string {
  return text.replace(splitToken, (written) => {
    const tags = written.match(inlineTags) ?? [];
    const token = written.replace(inlineTags, '').replace(unseenSigns, '');
    return [...tags.filter((tag) => tag[1] !== '/'), token, ...tags.filter((tag) => tag[1] === '/')].join('');
  });
}

/** What a name is but for how its words are parted. */
const unparted = (name: string): string => name.replace(/&nbsp;|[\s._-]/g, '').toLowerCase();
/** Templates of other CRMs say whom a token is about: `{{contact.firstname}}`, `{{company.name}}`. */
const about = /^(?:(?:contact|lead|recipient)\.(?=first|last|email|job|company)|(?:company|account)\.)/i;
/** Some also say what stands for a value that is not on file: `{{FirstName|there}}`, `{{firstname | default: "there"}}`. */
const insteadIn = (words = ''): string =>
  words.replaceAll('&nbsp;', ' ').replace(/^\s*(?:default\s*:\s*)?(?:["']|&quot;)?|(?:["']|&quot;)?\s*$/gi, '');
const aTag = /<[a-z][^>]*>/i;

const withoutTags = (html: string): string => html.replace(/<[^>]*>/g, ' ');
const escaped = (text: string): string => xmlText(text).replaceAll("'", '&#39;');

/** A website is often on file as people say it; a link to it needs the whole address. */
const isBareSite = /^[\w-]+(?:\.[\w-]+)+(?:[:/?#]\S*)?$/;
const opensLink = /href=["']$/i;
/** What a link hands on, such as a name to a booking page: "Harlow & Co." would end at its "&". */
const inQueryOfLink = /href=(["'])(?:(?!\1)[^<>])*\?(?:(?!\1)[^<>])*$/i;
const longestLink = 2000;

const lastNameNext = /^(?:\s|&nbsp;|<[^<>]*>)*\{\{[^{}]*last/i;
/** "Hi M.," greets nobody: an initial takes the last name along, which many templates have next anyway. */
function asAddressed(value: string, name: string, behind: string, { LastName }: MergeVars): string {
  const isFirst = unparted(name.replace(about, '')) === 'firstname';
  return isFirst && !lastNameNext.test(behind) ? withFamily(value, String(LastName ?? '')) : value;
}

/** The name among `keys` that a token means: as it is written, in another case, with its words parted otherwise, or without whom it is about. */
function keyOf(name: string, keys: readonly string[]): string | undefined {
  return (
    keys.find((one) => one === name) ??
    keys.find((one) => one.toLowerCase() === name.toLowerCase()) ??
    keys.find((one) => unparted(one) === unparted(name)) ??
    keys.find((one) => about.test(name) && unparted(one) === unparted(name.replace(about, '')))
  );
}

interface Place {
  before: string;
  behind: string;
}

/** A value without what stands around its token already. */
function fitted(value: string, { before, behind }: Place): string {
  // Who writes "https://{{Website}}" gets no second "https://" from a site that is on file with its own.
  const found = /https?:\/\/$/i.test(before.slice(-8)) ? value.replace(/^https?:\/\//i, '') : value;
  // "Harlow Ltd." at the end of a sentence brings its full stop along.
  return /[^.]\.$/.test(found) && /^\.(?!\.)/.test(behind) ? found.slice(0, -1) : found;
}

/** A value as it has to be written at its place. */
function spelled(value: string, isMarkup: boolean, form: MergeOptions['into'], { before }: Place): string {
  if (isBareSite.test(value) && opensLink.test(before.slice(-6))) return `https://${escaped(value)}`;
  if (form === 'html' && inQueryOfLink.test(before)) return escaped(encodeURIComponent(value.toWellFormed()));
  if (form === 'subject') return (isMarkup ? withoutTags(value) : value).replace(/\s+/g, ' ').trim();
  return form === 'html' && !isMarkup ? escaped(value).replace(/\r?\n/g, '<br>') : value;
}

/** One pass over the text, so that a value which itself looks like a token is never replaced in its turn. */
function merging(counts: (value: MergeVars[string]) => boolean, unknown: (written: string, name: string) => string, empty = ''): Merge {
  return (given, vars, psiTable = '', { into, markup = [] } = {}) => {
    const text = makeRoomFor(String(vars['signature'] ?? ''), wholeTokens(given ?? ''));
    const keys = Object.keys(vars).filter((one) => counts(vars[one]));
    const valueOf = (written: string, name: string | undefined): { value: string; isMarkup: boolean } => {
      if (!name) return { value: psiTable, isMarkup: true };
      const key = keyOf(name, keys);
      if (key === undefined) return { value: unknown(written, name), isMarkup: false };
      return { value: String(vars[key]), isMarkup: key === 'signature' || markup.includes(key) };
    };
    const bringsTags = (): boolean =>
      [...text.matchAll(tokens)]
        .map(([written, name]) => valueOf(written, name))
        .some(({ value, isMarkup }) => isMarkup && aTag.test(value));
    const form = into ?? (aTag.test(text) || bringsTags() ? 'html' : 'text');
    return text.replace(tokens, (written: string, name: string | undefined, instead: string | undefined, at: number) => {
      const place = { before: text.slice(Math.max(0, at - longestLink), at), behind: text.slice(at + written.length) };
      const { value: stored, isMarkup } = valueOf(written, name);
      const value = fitted(asAddressed(stored, name ?? '', place.behind, vars), place);
      return value ? spelled(value, isMarkup, form, place) : insteadIn(instead) || empty;
    });
  };
}

const isPresent = (value: MergeVars[string]): boolean => value !== undefined && value !== null;

/** Holds the place of what a person lacks, until the words around it have closed up. */
const nothing = '\uE000';
const blanks = '(?:[ \\t\u00a0]|&nbsp;)*';
const emptied = new RegExp(`<(a|b|em|font|i|span|strong|u)\\b[^<>]*>(${blanks}${nothing}${blanks})</\\1>`, 'gi');
const emptyBrackets = new RegExp(`\\((?:${blanks}${nothing})+${blanks}\\)`, 'g');
const gaps = `(?:${blanks}${nothing})+${blanks}`;
const gapAtStart = new RegExp(`(^|\\n|<(?:p|div|td|li|br)\\b[^>]*>)${gaps}(?:,|[-–—:](?=\\s|&nbsp;))${blanks}`, 'gi');
const gapBeforeMark = new RegExp(`${gaps}(?=[,;:])|,?${gaps}(?=[.!?]|$)`, 'g');
const gapBetweenWords = new RegExp(`(^|\\n|[ \\t])(?:${nothing}+[ \\t])+`, 'g');

const leaving = merging(isPresent, () => '', nothing);
/** For a mail that leaves: a token that stands for nothing goes, with the blank before it. Who has no name is greeted "Hi,", also where it is in bold. */
export const _applyEmailVarMap: Merge = (...given) =>
  leaving(...given)
    .replace(emptied, '$2')
    .replace(emptied, '$2')
    .replace(emptyBrackets, nothing)
    .replace(gapAtStart, '$1')
    .replace(gapBeforeMark, '')
    .replace(gapBetweenWords, '$1')
    .replaceAll(nothing, '');
/** For a preview: a token without a value, or with an empty one, stays as it was written. */
export const _sub: Merge = merging(
  (value) => isPresent(value) && value !== '',
  (written) => written,
);
/** For a draft: an empty value counts, and an unknown token stays in sight. */
export const sub: Merge = merging(isPresent, (_, name) => `{{${name}}}`);
