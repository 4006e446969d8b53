import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { domOf } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _oppStageOf } from '#book/deals/shared/stages.ts';
import { isOnePhone } from '#book/records/shared/phone-number.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { startAsk, type Understood } from '../../shared/ask.ts';
import { holdsWords, wordsIn } from '../../shared/holds-words.ts';
import { hasListings, packOf } from '../pack.ts';
import { fieldWords } from '../records/fields.ts';
import { hasWorth } from '../records/list.ts';
import { nearNames } from './fuzzy.ts';
import { understand } from './grammar.ts';
import { listOfName } from './lists.ts';
import { typeOf } from './records.ts';
import type { Speech } from './speech.ts';
import { types } from './types.ts';

/** Words that begin what is told or asked, and no name. */
const talk = new RegExp(
  rawLines`
    ^(?:
      thanks?|hello|hi|hey|yes|no|ok|okay|sure|great|help|why|how|what|when|where|who|which|can|could|should|is|are|do|does|did|
      write|tell|give|explain|summari[sz]e|draft|remind|call|send|email
    )\b
  `,
  'i',
);
const mostWords = 5;

/** "Ann Moss <ann@harlow.example>", the address of a firm's page, or a phone number that somebody has. */
async function pastedFrom(text: string, app: App): Promise<Understood | undefined> {
  const address = /^(?:mailto:)?\S+$|<\S+>$/i.test(text) && firstAddress(text.replace(/^mailto:/i, ''));
  if (address) return { view: 'search', term: address };
  if (/^(?:https?:\/\/)?[\p{L}\d-]+(?:\.[\p{L}\d-]+)+(?:[/?#]\S*)?$/iu.test(text)) {
    const site = domOf(text);
    const found = await app.api(recordSearch, { q: site, type: 'company', mode: 'work' });
    return found.ok && found.results.some(({ otherSide }) => !otherSide) ? { view: 'search', term: site, type: 'company' } : undefined;
  }
  const [called] = isOnePhone(text) ? (await app.use(nameIndex)()).withPhone(text) : [];
  const bearer = called && app.store.get(called.type, called.id);
  return bearer ? { view: 'search', term: displayName(called.type, bearer), type: called.type } : undefined;
}

/** The record that a text without any other word names, whole or in part, also with a letter or two that are wrong. */
async function bareName(text: string, app: App): Promise<Understood | undefined> {
  const pasted = await pastedFrom(text, app);
  if (pasted) return pasted;
  // A firm's "&" is typed as a word, and somebody is "Dana at Marsvik".
  const words = wordsIn(text).filter((word) => !/^(?:and|at|from)$/.test(word));
  if (!words.length || words.length > mostWords || talk.test(text)) return undefined;
  const known = await app.api(recordSearch, { q: text, mode: 'work' });
  const found = (known.ok ? known.results : []).filter(({ otherSide }) => !otherSide);
  const byName = found.filter(({ name }) => holdsWords(name, words));
  const [first, other] = byName.length > 0 ? byName : found.filter(({ name, sub }) => holdsWords(`${name} ${sub}`, words));
  // "Marsvik" is the company, and not all who work there.
  if (first) return { view: 'search', term: other || !byName.length ? text : first.name, ...(!other && { type: first.entityType }) };
  const [nearest] = await app.use(nearNames).find(text);
  // A name that has more words than were typed is no slip of the finger, and one word may begin many.
  const isWhole = nearest && Number.isInteger(nearest.score) && (nearest.score > 0 || words.length > 1);
  return isWhole ? { view: 'search', term: nearest.name, type: nearest.type } : undefined;
}

/** Whether a record has all these words in its name. */
async function isNamed(words: string, type: string, app: App): Promise<boolean> {
  const known = await app.api(recordSearch, { q: words, type, mode: 'work' });
  return known.ok && known.results.some(({ name, otherSide }) => !otherSide && holdsWords(name, wordsIn(words)));
}

/** "Marsvik deals", where a customer, a partner, a person or some of the deals are called so, and "negotiation deals". */
async function listOf(text: string, speech: Speech, app: App): Promise<Understood | undefined> {
  const { type, name, noun, state } = listOfName(text, speech) ?? {};
  if (!type || !name) return undefined;
  // "Hudson Products" is a firm.
  if (await isNamed(`${name} ${noun}`, '', app)) return undefined;
  const isPlural = noun?.endsWith('s') === true;
  const isName = await isNamed(name, `company,partner,contact${isPlural ? `,${type}` : ''}`, app);
  const isStage = type === 'opportunity' && _oppStageOf(name) !== '';
  if (!isName && !isStage) return undefined;
  // "The Marsvik account" is one.
  return type === 'company' && !isPlural
    ? { view: 'search', term: name, type }
    : { view: 'list', type, f: { q: name, ...(state && { state }) } };
}

/** "Deal cold room", "client Dana": what it is, and its name. */
async function oneOfType(text: string, speech: Speech, app: App): Promise<Understood | undefined> {
  const { term, type } = typeOf(text, speech);
  if (!type) return undefined;
  return (await isNamed(term, type, app)) ? { view: 'search', term, type } : undefined;
}

function speechOf(app: App): Speech {
  const { hints, howto } = packOf(app);
  const today = localDay(new Date(app.now()));
  return { today, types: types(app), hints, howto, listings: hasListings(app), fields: fieldWords(app) };
}

/** What the words alone ask for, where this install can answer it: nobody is "over 50k". */
function placed(q: string, speech: Speech, app: App): Understood | undefined {
  const read = understand(q, speech);
  const isPriced = read?.view === 'list' && (read.f.min ?? read.f.max) !== undefined;
  return isPriced && !hasWorth(app, read.type) ? undefined : read;
}

/** "Friday at two" answers what the assistant asked. */
const isReply = ({ view }: Understood, q: string): boolean =>
  view === 'day' && !/\b(?:show|see|open|what|how|day|calendar|agenda|meetings|tasks)\b/i.test(q);

/** What is asked for on the start page, where a name without any other word is a request, too. */
async function askedFor(q: string, app: App): Promise<Understood | undefined> {
  const speech = speechOf(app);
  const read = placed(q, speech, app);
  const mayBeList = !read || (read.view === 'search' && !read.update && !read.type);
  const understood = (mayBeList && (await listOf(q, speech, app))) || read;
  return understood ?? (await bareName(q.trim(), app)) ?? oneOfType(q.trim(), speech, app);
}

export const answerAsk: Answered = answer(
  startAsk,
  { q: z.string(), talk: z.literal('1').optional() },
  async ({ q, talk: inTalk }, app) => {
    const found = inTalk ? placed(q, speechOf(app), app) : await askedFor(q, app);
    return found && !(inTalk && isReply(found, q)) ? { ok: true, ...found } : refuse(404, 'That is a question for the assistant.');
  },
);
