/** Requests for a list of records: "open deals over 50k". */
import { rawLines } from '#core/shared/raw-lines.ts';
import type { ListFilter } from '../../shared/ask.ts';
import { findAmounts } from './listing-filter.ts';
import { asTyped, plain, type Reader, type Speech } from './speech.ts';

export const states: readonly string[] = [
  'open',
  'won',
  'lost',
  'closed',
  'active',
  'inactive',
  'pending',
  'hot',
  'paid',
  'unpaid',
  'draft',
];
const lead = /^(?:(?:bring up|pull up|show|list|see|find|give|get|all|me|my|our|the|of|every|which|what|are) +)*/;
/** "Deals won", "deals that are open" */
const stateAfter = /^(?:(?:(?:that|which) )?(?:are|were|is) )?(\w+)$/;
export const clause: RegExp =
  /^(?:(?:in|at|near|from|with|named|called|about|for|by|matching|like) +)(?:(?:the|an?) +)?(.+?)(?: +(?:stage|industry))?$/;
/** What speaks of a time, of what is missing or of the user stands in no record as it was typed. */
const noWords = new RegExp(rawLines`
  ^(?:early |mid |late )?(?:january|february|march|april|may|june|july|august|september|october|november|december|q[1-4])
  (?: +\d+)?$|
  ^\d{4}$|\b(?:no|any|me|us|this|last|next|past|today|tomorrow|yesterday|days?|weeks?|months?|quarters?|years?|risk)\b
`);

interface Noun {
  type: string;
  buyers?: true;
  sellers?: true;
}
/** The longest noun with which a text begins. */
export function nounOf(text: string, { types, hints, listings }: Speech): [noun: Noun, words: string] | undefined {
  const nouns: [string, Noun][] = [
    ...(listings ? ['buyers', 'buyer'].map((word): [string, Noun] => [word, { type: 'contact', buyers: true }]) : []),
    ...(listings ? ['sellers', 'seller'].map((word): [string, Noun] => [word, { type: 'contact', sellers: true }]) : []),
    ...types.flatMap(({ type, words }) => words.map((word): [string, Noun] => [word, { type }])),
    ...Object.entries(hints).map(([word, type]): [string, Noun] => [word, { type }]),
  ];
  const found = nouns.filter(([word]) => `${text} `.startsWith(`${word} `)).toSorted((a, b) => b[0].length - a[0].length)[0];
  return found && [found[1], found[0]];
}

export const list: Reader = (text, speech, typed) => {
  const { amounts, rest } = findAmounts(text);
  let words = rest.replace(/ +/g, ' ').trim().replace(lead, '');
  // "Open houses" are of a type, and in no state.
  const whole = nounOf(words, speech);
  let state = whole ? undefined : states.find((one) => words.startsWith(`${one} `));
  if (state) words = words.slice(state.length + 1);
  const [noun, name] = whole ?? nounOf(words, speech) ?? [];
  if (!noun || !name) return undefined;
  // One of them by its name is no list of them.
  let left = words.slice(name.length).trim();
  const after = states.find((one) => one === stateAfter.exec(left)?.[1]);
  if (after && !state) [state, left] = [after, ''];
  const q = clause.exec(left)?.[1];
  const isNamed = /^(?:named|called) /.test(left);
  // "With email", "by stage"
  const isField = /^(?:with|by) /.test(left) && speech.fields.has(q ?? '');
  // Only people run hot.
  if (state === 'hot' && noun.type === 'opportunity') return undefined;
  if (left && (!q || isField || (!isNamed && noWords.test(q)))) return undefined;
  const f: ListFilter = {
    ...amounts,
    ...(q && { q: asTyped(typed, q) }),
    ...(state && { state }),
    ...(noun.buyers && { buyers: true }),
    ...(noun.sellers && { sellers: true }),
  };
  return { view: 'list', type: noun.type, f };
};

/** Words that tell some of the records from others and are nobody's name. */
export const someOfThem: RegExp =
  /^(?:new|old|latest|recent|next|last|top|best|big|bigger|biggest|large|largest|small|smallest|stalled|quiet|late|good|bad|cold|warm)\b/;

/** "Open Marsvik deals": the type, the state, and the name that only the book can tell from other words. */
export function listOfName(typed: string, speech: Speech): { type: string; name: string; noun: string; state?: string } | undefined {
  const words = plain(typed).replace(lead, '');
  const state = states.find((one) => words.startsWith(`${one} `));
  const rest = state ? words.slice(state.length + 1).replace(lead, '') : words;
  const parts = rest.split(' ');
  for (const at of [1, 2, 3].filter((one) => one < parts.length)) {
    const noun = parts.slice(at).join(' ');
    const [found, said] = nounOf(noun, speech) ?? [];
    if (!found || said !== noun) continue;
    const before = parts.slice(0, at);
    // "Marsvik's open deals"
    const own = state ?? (at > 1 ? states.find((one) => one === before.at(-1)) : undefined);
    const name = before
      .slice(0, own && !state ? -1 : undefined)
      .join(' ')
      .replace(/'s?$/, '');
    return someOfThem.test(name) ? undefined : { type: found.type, name: asTyped(typed, name), noun, ...(own && { state: own }) };
  }
  return undefined;
}
