import { firstAddress, inOrder } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { smallInPlace, unaccented } from '#core/shared/searched.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { isCredential } from '#book/contacts/shared/name-marks.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { _resolveEntityType } from '#book/records/shared/entity-type.ts';

/** Another wish behind a name: "Harlow and mark all as customers". */
const alsoAsks = new RegExp(
  rawLines`
    \s(?:and|then) (?:
      add|book|call|change|create|delete|draft|e-?mail|enrol+|export|invite|link|log|make|mark|move|note|put|remind|remove|
      schedule|send|set|share|tag|tell|text|update|write
    )\b
  `,
  'i',
);

/** What only the assistant can do: it changes something, reasons, counts, or goes on from what was said. */
export const _NL_AI_PATTERNS: readonly RegExp[] = [
  new RegExp(
    rawLines`
      ^(please\s+)?(
        add|create|make|new|update|change|set|delete|remove|write|draft|send|email|enrol|link|log|research|summari[sz]e|compare|
        explain|tell|give|help|pin
      )\b
    `,
    'i',
  ),
  /\b(how|why|what|when|where|which|should|could|would)\b/i,
  /\b(it|this|that|them|their|those|these|more|again|yes|no|ok|okay|thanks|thank|please|hello|hi)\b/i,
  /\b(with|without|who have|per|most|top|best|last|next|since)\b/i,
  /@\S+\s/,
  alsoAsks,
];

const verb = /^(?:find|show(?: me)?|list|open|look ?up|search(?: for)?|who is)\s+/i;
const listFilter = /^(?:all\s+|my\s+)?(contacts|people|leads|companies|accounts|deals|opportunities)\s+(in|from|at|named|called)\s+(.+)$/i;

export const _NL_LOOKUP_PATTERNS: readonly RegExp[] = [verb, listFilter];

/** Two or three, as a name has: `Jörg Müller-Lang` too. */
const fewWords = /^[\p{L}\p{M}\d_'’-]+(\s+[\p{L}\p{M}\d_'’-]+){1,2}$/u;

/** Whether the book is searched before the assistant is asked. */
export function _nlQueryLookup(text: string): boolean {
  const said = text.trim();
  if (_NL_AI_PATTERNS.some((pattern) => pattern.test(said))) return false;
  return _NL_LOOKUP_PATTERNS.some((pattern) => pattern.test(said)) || (said.length < 40 && fewWords.test(said));
}

export interface Lookup {
  words: string;
  /** Given when a whole list is asked for, narrowed by the words. */
  list?: { type: string; by: 'place' | 'employer' | 'name' };
}

export function lookupIn(text: string): Lookup {
  const words = text
    .trim()
    .replace(verb, '')
    .replace(/[?.!]+$/, '');
  const [, plural = '', how = '', value] = listFilter.exec(words) ?? [];
  if (!value) return { words };
  const by = /^(in|from)$/i.test(how) ? 'place' : how.toLowerCase() === 'at' ? 'employer' : 'name';
  return { words: value, list: { type: _resolveEntityType(plural) ?? '', by } };
}

export interface NewContact {
  first: string;
  last: string;
  email: string;
  /** The company named after "at"; may be empty. */
  atCo: string;
}

/** A phone number or a role behind a company's name. */
const besidesName = /\+\d|\d{3}[\s).-]*\d{3}|\(|,(?!\s*(?:inc|llc|llp|lp|ltd|limited|corp|co|gmbh|ag|plc|sa|pc)\b)/i;

const lastFirst = /^(?:\p{Ll}+\s+){0,3}[^\s,]+,\s*\p{Lu}[^,]*$/u;

/** Reads "add contact Dana Lee dana@harlow.example at Harlow". A request that says more than that is the assistant's. */
export function newContactIn(text: string): NewContact | undefined {
  const [, rest] = /^(?:please\s+)?add\s+(?:a\s+)?(?:new\s+)?contact\b:?\s+(.+)$/i.exec(text.trim()) ?? [];
  if (!rest) return undefined;
  const email = firstAddress(rest);
  const at = email ? smallInPlace(rest).indexOf(email.toLowerCase()) : 0;
  const words = `${rest.slice(0, at)} ${rest.slice(at + email.length)}`
    .replace(/<\s*>|\(\s*\)|mailto:|["“”]/g, ' ')
    .replace(/^\s*(?:called|named)\s/i, ' ')
    .replace(/[\s,]+(?:please|thanks|thank you)[\s.!]*$/i, '');
  const [written = '', ...company] = ` ${words} `.split(/\s(?:at\s|@)/i);
  // Mail programs write "Lee, Dana" beside her address.
  const who = email && lastFirst.test(written.trim()) ? inOrder(written.trim()) : written;
  const name = who.replace(/^[\s,]+|[\s,]+$/g, '').replace(/\s+/g, ' ');
  const [called = '', ...behind] = name.split(',');
  const parts = called.split(' ');
  // A number, or a role after a comma, is no part of a name.
  const isName =
    behind.every((part) => isCredential(part.trim())) &&
    parts.length < 5 &&
    !/[\d(]/.test(called) &&
    !parts.some((word) => /^(for|from|of|to|with|and|who|s?he|they|works|info|details)$/i.test(word));
  const atCo = company.join(' at ').replace(/^[\s@]+|[\s,.!]+$/g, '');
  const saysMore =
    /\s(as|with|who|whose|phone|title|email)\s|,\s+(an?|the|his|her|their|s?he|they|and)\s/.test(atCo) ||
    besidesName.test(atCo) ||
    alsoAsks.test(atCo);
  return isName && !saysMore && (name || email) ? { ...splitName(name), email, atCo } : undefined;
}

/** Words that many names of companies begin with: none names one company by itself. */
export const _DASH_GENERIC_W: ReadonlySet<string> = new Set(
  `advanced allied american associates atlantic best blue business capital central city coastal company consulting digital east eastern
  first general global great green group health industries international metro modern national north northern pacific partners premier
  prime quality royal services smart solutions south southern standard summit systems tech technologies total united universal west
  western world`.split(/\s+/),
);

export function _dashWordIn(needle: string, hay: string): boolean {
  const escaped = RegExp.escape(unaccented(needle.trim()));
  return escaped !== '' && new RegExp(`(?<![\\p{L}\\p{N}])${escaped}(?![\\p{L}\\p{N}])`, 'u').test(unaccented(hay));
}

const ofGroup = / (?:group|holdings)$/;

/** The words alone: "Orrin & Vale" is "Orrin and Vale". */
const plain = (text: string): string =>
  unaccented(text)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .replace(/ and(?= )/g, '')
    .trim();

/** Whether a text names this account beyond doubt. */
export function _dashNameInText(name: string, text: string): boolean {
  const written = name.replace(/\(.*?\)/g, '');
  const [whole, short] = [plain(written), plain(_coNameCanon(written))];
  const candidates = [whole, short, short.replace(ofGroup, ''), whole.split(' ').slice(0, 2).join(' ')];
  const counts = (words: string): boolean => words.includes(' ') || (words.length >= 4 && !_DASH_GENERIC_W.has(words));
  return candidates.some((words) => counts(words) && _dashWordIn(words, plain(text)));
}

const sentenceStart = new RegExp(
  rawLines`
    ^(?:
      (?:
        what|who|when|where|why|how|which|is|are|was|do|does|did|can|could|should|would|will|tell|show|give|find|write|draft|add|
        make|please|summari[sz]e|research|the|this|that|they|their|there|here|it|i|we|you|and|but|yes|no|pdf|ask|book|call|email|
        invite|log|mail|meet|move|remind|schedule|send|text|thank|update
      )(?:['’]\w+)?(?:\s+|$)
    )+
  `,
  'i',
);

/** The runs of capitalised words in a text, which may be names. */
export function phrasesIn(text: string): string[] {
  const runs = text.match(/\p{Lu}[\p{L}\p{N}&'’-]*(?: (?:& )?\p{Lu}[\p{L}\p{N}&'’-]*){0,3}/gu) ?? [];
  return runs.map((run) => run.replace(sentenceStart, '').replace(/['’]s$/, '')).filter(({ length }) => length >= 3);
}

/** What is written after at signs, those of addresses left out. */
export function tagsIn(text: string): string[] {
  return [...text.matchAll(/(?<!\S)@([\p{L}\p{N}&'’-]{2,}(?: \p{Lu}[\p{L}\p{N}&'’-]*){0,2})/gu)].map(([, name = '']) => name);
}

/** What the chat box searches for: the text after the last at sign, while it can still be a name. */
export function mentionQuery(text: string): string {
  const after = text.slice(text.lastIndexOf('@') + 1);
  return text.includes('@') && after.length <= 40 && after.trimEnd().split(' ').length <= 3 ? after.trim() : '';
}
