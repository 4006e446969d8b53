/** What a typed request asks for, by its words alone. */
import { rawLines } from '#core/shared/raw-lines.ts';
import type { ListFilter, Understood, UpdateHint } from '../../shared/ask.ts';
import type { HowTo } from '../../shared/home.ts';
import { _oppStageOf } from '#book/deals/shared/stages.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { findDay } from './dates.ts';
import { findAmounts, homeStates } from './listing-filter.ts';
import type { TypeWords } from './types.ts';

export interface Speech {
  /** `YYYY-MM-DD`. */
  today: string;
  types: readonly TypeWords[];
  /** The record types that nouns of the user's line of work name. */
  hints: { readonly [noun: string]: string };
  /** The walkthroughs that the start page offers. */
  howto: readonly Pick<HowTo, 'id' | 'title'>[];
  /** This install has homes that somebody sells. */
  listings: boolean;
  /** Names of fields that an update may change, in lower case. */
  fields: ReadonlySet<string>;
}
type Reader = (text: string, speech: Speech, typed: string) => Understood | undefined;

const plain = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[\s ]+/g, ' ')
    .replace(/^(?:(?:please|hey|hi|ok|okay|can you|could you|i want to|i'd like to|let's),? +)+/, '')
    .replace(/(?:,? *(?:please|for me))*[ ?!.]*$/, '')
    .trim();

const wordsOf = (text: string): string[] => text.split(/[ ,]+/).filter(Boolean);

// A day

const dayNouns = new Set(['day', 'calendar', 'agenda', 'schedule', 'plate', 'meetings', 'appointments']);
/** All that a request for a day is made of, beside the day itself. */
const ofDay = new Set(
  "show see open what what's whats is does do are how how's am me i have got look looking like on for the my a of busy free up coming happening going plan plans meeting calls events tasks to-dos todos to due left showings any anything there this doing morning afternoon evening".split(
    ' ',
  ),
);

const day: Reader = (text, { today }) => {
  const said = extractDate(text, new Date(`${today}T12:00`));
  // "Next week" is no day.
  const inWords = said && !/^next \w+$/.test(said.phrase) ? { day: said.date, words: said.phrase } : undefined;
  // Who asks in January what stood on December 31 means the one that has just passed.
  for (const named of [findDay(text, today, [-1, 0, 1]), inWords]) {
    // "Friday's meetings"
    const words = wordsOf(named ? text.replace(named.words, ' ').replace(" 's ", ' ') : text);
    const asks = words.every((word) => ofDay.has(word) || dayNouns.has(word)) && (named || words.some((word) => dayNouns.has(word)));
    if (asks) return { view: 'day', date: named?.day ?? today };
  }
  return undefined;
};

// Something to be done

const make = '(?:create|make|add|start|set up|setup|plan|build|run|host|hold|schedule|publish|new) +';
const article = '(?:(?:a|an|the|my|our|new|another) +)*';
const forWhom = '(?:(?: +(?:for|with|at|of|named|called)|:) +(.+))?';
/** Each names an action or a walkthrough; the name that follows is whom or what it is for. */
const things: readonly (readonly [act: string, noun: string])[] = [
  ['home_zone', 'rudi zadu'],
  ['prospect_zone', '(?:prospect|customer|deal|client) (?:zone|page)'],
  ['seller_page', "seller(?:'s)? (?:page|zone)"],
  ['open_house', 'open house'],
  ['showing_day', 'showing(?:s| day| tour)'],
  ['add_buyer', 'buyer:?'],
  ['add_seller', 'seller:?'],
  ['sequence', '(?:follow-up |email |mail )?sequence'],
  ['target_list', 'target list|prospect list'],
  ['make_list', 'list'],
  ['automations', 'automations?'],
  ['rules', 'engagement rules?'],
  ['targets', '(?:sales )?targets?|quota'],
  ['backup', 'backups?'],
  ['event', 'event|webinar|workshop'],
];
/** Pages that are somebody's: to name whom such a page is for is to ask for it. */
const ownPages = new Set(['home_zone', 'seller_page']);
const orders = things.map(([name, noun]) => {
  const verb = ownPages.has(name) ? `(?:${make}|(?=.* for ))` : make;
  // A person is named right away: "add buyer Dana Castell".
  const whom = name.startsWith('add_') ? '(?:(?: +(?:named|called))? +(.+))?' : forWhom;
  return [name, new RegExp(`^${verb}${article}(?:${noun})${whom}$`)] as const;
});
/** The same by their own names, and in other words. */
const sayings: readonly (readonly [act: string, words: RegExp])[] = [
  [
    'tasks_due',
    new RegExp(rawLines`
      ^(?:(?:show|see|open|what are) )?(?:me )?(?:my |the )?(?:open |overdue |due )?(?:tasks?|to[- ]?dos?)(?: list)?
      (?: (?:that are )?due)?(?: today)?$|
      ^what(?:'s| is) (?:due|overdue)(?: today)?$
    `),
  ],
  ['seller_pages', /^(?:(?:show|see|open) )?(?:me )?(?:my |the |all )*seller pages$/],
  ['backup', /^back ?up(?: (?:my|the) (?:data|book|records))?(?: now)?$/],
  ['connect_mail', /^connect (?:my |a )?(?:e-?mail|mail|mailbox|inbox|gmail|outlook)$/],
  ['find_execs', /^find (?:me )?(?:new |more )?(?:executives|execs|decision makers)$/],
  ['target_list', /^find (?:me )?new (?:companies|accounts|prospects)$/],
  ['competitors', /^(?:set up|build|research) (?:my |our )?(?:competitors?|competitive info)$/],
  ['meeting_prep', /^(?:meeting prep|prep(?:are)?(?: me)?(?: for)? (?:my |the |a )?(?:next )?meetings?)$/],
  ['targets', /^set (?:my |our |the |a )?(?:sales )?(?:targets?|quota)$/],
  ['after_meeting', /^(?:after|follow up(?: on| after)?) (?:my |the )?(?:last )?meeting$/],
  ['after_event', /^(?:after|follow up(?: on| after)?) (?:my |the )?(?:last )?event$/],
  ['close_week', /^(?:close|wrap up|finish) (?:my |the )?week$/],
  ['rules', /^engagement rules$/],
];

/** What today holds of one kind. */
const ofToday: readonly (readonly [kind: string, words: RegExp])[] = [
  ['meetings', /^(?:(?:show|see|open) )?(?:me )?(?:my |today's )?(?:meetings|calls)(?: today)?$/],
  ['events', /^(?:(?:show|see|open) )?(?:me )?(?:my events today|events today|today's events)$/],
  ['emails', /^(?:(?:show|see|open) )?(?:me )?(?:my |the )?(?:sent (?:e-?mails?|mail)|(?:e-?mails?|mail) (?:i )?sent)(?: today)?$/],
];

/** The words at the end of what was typed, with the capitals they had. */
const asTyped = (typed: string, words: string): string => {
  const at = typed.toLowerCase().replaceAll('’', "'").lastIndexOf(words);
  return at < 0 ? words : typed.slice(at, at + words.length);
};

const act: Reader = (text, { howto }, typed) => {
  // As its title says it, or as the user says it of themselves: "Set your targets", "set my targets".
  const mine = (words: string): string => words.replace(/\byour\b/g, 'my');
  const said = howto.find(({ title }) => mine(plain(title)) === mine(text))?.id ?? sayings.find(([, words]) => words.test(text))?.[0];
  if (said) return { view: 'act', act: said, who: '' };
  const kind = ofToday.find(([, words]) => words.test(text))?.[0];
  if (kind) return { view: 'act', act: 'day_items', who: kind };
  for (const [name, words] of orders) {
    const found = words.exec(text);
    if (found) return { view: 'act', act: name, who: found[1] ? asTyped(typed, found[1].trim()) : '' };
  }
  return undefined;
};

// A list of records

const states = ['open', 'won', 'lost', 'closed', 'active', 'inactive', 'pending', 'hot', 'paid', 'unpaid', 'draft'];
const lead = /^(?:(?:bring up|pull up|show|list|see|find|give|get|all|me|my|our|the|of|every|which|what|are) +)*/;
/** "Deals won", "deals that are open" */
const stateAfter = /^(?:(?:(?:that|which) )?(?:are|were|is) )?(\w+)$/;
const clause = /^(?:(?:in|at|near|from|with|named|called|about|for|by|matching|like) +)(?:(?:the|an?) +)?(.+?)(?: +(?:stage|industry))?$/;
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
function nounOf(text: string, { types, hints, listings }: Speech): [noun: Noun, words: string] | undefined {
  const nouns: [string, Noun][] = [
    ...(listings ? ['buyers', 'buyer'].map((word): [string, Noun] => [word, { type: 'contact', buyers: true }]) : []),
    ...(listings ? ['sellers', 'seller'].map((word): [string, Noun] => [word, { type: 'contact', sellers: true }]) : []),
    ...types.flatMap(({ type, words }) => words.map((word): [string, Noun] => [word, { type }])),
    ...Object.entries(hints).map(([word, type]): [string, Noun] => [word, { type }]),
  ];
  const found = nouns.filter(([word]) => `${text} `.startsWith(`${word} `)).toSorted((a, b) => b[0].length - a[0].length)[0];
  return found && [found[1], found[0]];
}

const list: Reader = (text, speech, typed) => {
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
const someOfThem =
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

// Homes on the market

const homes = /\b(?:listings?|homes?|houses?|townhouses?|townhomes?|condos?|apartments?)\b|\d ?\+? ?(?:br|bd|bdrm|beds?|bedrooms?)\b/;
/** All that a search for homes is made of: a text with other words asks for something else. */
const ofHomes = new RegExp(rawLines`
  ^(?:
    [\d$.,+–-]+(?:k|m|mil|br|bd)?|beds?|br|bd|bdrm|bedrooms?|k|m|mil|million|listings?|homes?|houses?|townhouses?|townhomes?|
    condos?|apartments?|properties|sold|pending|active|expired|withdrawn|coming|soon|escrow|my|mine|all|the|show|me|see|find|
    any|on|market|that|are|is|with|and|or|a|for|sale|under|below|over|above|less|more|than|no|max|min|up|to|at|least|starting|
    between
  )$
`);

const listings: Reader = (text, speech) => {
  if (/^(?:(?:show|see|open) )?(?:me )?(?:my |the |all )*listings?$/.test(text)) return { view: 'listings' };
  // Alone they are records; with a price they are for sale.
  const isPriced = /\bproperties\b/.test(text) && Object.keys(findAmounts(text).amounts).length > 0;
  if (!speech.listings || !(homes.test(text) || isPriced)) return undefined;
  const without = text.replace(/\b(?:in|near|around) +.*$/, '');
  return wordsOf(without).every((word) => ofHomes.test(word)) ? { view: 'listings' } : undefined;
};

// One record

const bring = /^(?:(bring up|pull up|look up)|find|open|show me|show|go to|search for|search|who is) +(.+)$/;
const change = /^(?:(update)|change|edit|set|move|mark) +(?!me\b)(.+)$/;
/** Fields by which a deal is meant, whoever it is named after. */
const ofDeals = /^(?:deal )?(?:stage|amount|close date|closing|next step)$/i;
const mostWords = 6;

const whose = (words: readonly string[]): string => words.join(' ').replace(/(?:['’]s|(?<=s)['’])$/, '');

/** What can only be a value: a figure, a phone number, an address, also of a website, a state or a stage. */
const isValue = (text: string): boolean =>
  states.includes(text.toLowerCase()) ||
  homeStates.exec(text.toLowerCase())?.[0].length === text.length ||
  /^[$€£+(]? ?\d|@|^https?:|^[^\s.]+(?:\.[^\s.]+)*\.\p{L}{2,}(?:\/\S*)?$/u.test(text) ||
  (text.length > 2 && _oppStageOf(text) !== '');

/** Fields whose words stand in no name, so that whatever follows them is a value: "close date friday". */
const inNoName = /\w (?:date|title|number|step|name)$/i;

/** "Dana Castell mobile +43 664 123", "Marsvik roof stage won": the value stands right after its field. */
function valueAfter(
  words: readonly string[],
  isField: (some: readonly string[]) => boolean,
): { term: string; update: UpdateHint } | undefined {
  for (let at = 1; at < words.length - 1; at += 1)
    for (const length of [3, 2, 1]) {
      const [field, value] = [words.slice(at, at + length), words.slice(at + length).join(' ')];
      const said = field.join(' ');
      if (value && isField(field) && (inNoName.test(said) || isValue(value)))
        return { term: whose(words.slice(0, at)), update: { field: said, value } };
    }
  return undefined;
}

/** "marsvik roof price to 1.04M": the name, the field before "to", and the value after it. "Docks 4 to 9" is a name. */
function splitUpdate(text: string, { fields }: Speech): { term: string; update: UpdateHint } {
  const [, before = text, value] = /^(.+?)(?: +(?:(?<! \d{1,3} +)to|to(?! +\d{1,3}(?: |$))|=|as)|:) +(.+)$/.exec(text) ?? [];
  // "Amount from 48k to 52k"
  const words = before
    .replace(/^the +/, '')
    .replace(value ? / +from +\S+$/i : /$^/, '')
    .split(' ');
  const isField = (some: readonly string[]): boolean => fields.has(some.join(' ').toLowerCase());
  const hint = (field: readonly string[]): UpdateHint => ({ ...(field.length && { field: field.join(' ') }), ...(value && { value }) });
  // "the price of Marsvik roof"
  const of = words.findIndex((word) => /^(?:of|for|on)$/i.test(word));
  if (of > 0 && isField(words.slice(0, of))) return { term: words.slice(of + 1).join(' '), update: hint(words.slice(0, of)) };
  for (let length = Math.min(3, words.length - 1); length > 0; length -= 1) {
    const field = words.slice(-length);
    if (!isField(field)) continue;
    return { term: whose(words.slice(0, -length)), update: hint(field) };
  }
  return valueAfter(words, isField) ?? { term: words.join(' '), update: hint([]) };
}

/** "Deal Marsvik", "the Marsvik deal" and "the Marsvik account" say of what type it is. */
export function typeOf(term: string, speech: Speech): { term: string; type?: string } {
  const [noun, words = ''] = nounOf(term.toLowerCase(), speech) ?? [];
  const rest = term.slice(words.length).trim();
  if (noun && rest) return { term: rest, type: noun.type };
  const [, name, last = ''] = /^(?:the +)?(.+?)(?:['’]s)? +(deal|opportunity|account)$/i.exec(term) ?? [];
  // A "new deal" is none of that name.
  const isNamed = name && !(someOfThem.test(name.toLowerCase()) && !name.includes(' '));
  return isNamed ? { term: name, type: /account/i.test(last) ? 'company' : 'opportunity' } : { term };
}

const search: Reader = (text, speech, typed) => {
  const [, isUpdate, changed] = change.exec(text) ?? [];
  if (changed) {
    const { term, update } = splitUpdate(asTyped(typed, changed).replace(/ +(?:to|=)$/, ''), speech);
    const named = typeOf(term, speech);
    // "Move Harlow to Proposal" speaks of a deal there.
    const isStage = !isUpdate && !update.field && (update.value ?? '').length > 2 && _oppStageOf(update.value) !== '';
    const type = named.type ?? (isStage || ofDeals.test(update.field ?? '') ? 'opportunity' : undefined);
    if (type === 'opportunity' && !update.field && _oppStageOf(update.value)) update.field = 'stage';
    // "Change my password" is about no record.
    return isUpdate || update.field ? { view: 'search', term: named.term, ...(type && { type }), update } : undefined;
  }
  const [, isName, said] = bring.exec(text) ?? [];
  const wanted = said?.replace(/^the +/, '');
  if (!wanted || wordsOf(wanted).length > mostWords) return undefined;
  const { term, type } = typeOf(asTyped(typed, wanted), speech);
  if (type && clause.test(term.toLowerCase())) return undefined;
  return { view: 'search', term, ...(type && { type }), ...(!isName && { isGuess: true }) };
};

const home: Reader = (text) => (/^(?:go )?(?:home|start|dashboard)$/.test(text) ? { view: 'home' } : undefined);
const board: Reader = (text) =>
  /^(?:(?:show|see) )?(?:me )?(?:my |the |all )*(?:buyer )?matches$/.test(text) ? { view: 'mboard' } : undefined;

/** Long texts are told, not asked. */
const longest = 160;

/** The view that answers a text; nothing for one that only the assistant may understand. */
export function understand(typed: string, speech: Speech): Understood | undefined {
  const text = plain(typed);
  if (!text || text.length > longest) return undefined;
  for (const read of [home, board, act, day, listings, list, search]) {
    const found = read(text, speech, typed.trim());
    if (found) return found;
  }
  return undefined;
}
