/** Requests for one record, to see it or to change it: "Marsvik roof stage won". */
import type { UpdateHint } from '../../shared/ask.ts';
import { _oppStageOf } from '#book/deals/shared/stages.ts';
import { homeStates } from './listing-filter.ts';
import { clause, nounOf, someOfThem, states } from './lists.ts';
import { asTyped, type Reader, type Speech, wordsOf } from './speech.ts';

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

export const search: Reader = (text, speech, typed) => {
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
