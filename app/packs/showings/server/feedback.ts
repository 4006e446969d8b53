/** What was said of homes when they were shown, for the summary of a buyer, an agent or a home. */
import type { App } from '#core/server/app.ts';
import { capital } from '#core/shared/capital.ts';
import { type AnyRecord, type Table, tableName } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { HomeFeedback } from '#day/start/shared/records.ts';
import { asksInterest } from '../shared/questions.ts';

const [showings, homes] = [tableName('showing'), tableName('on_market')];
const [mostChips, longestAnswer, longestNote] = [8, 60, 600];

interface Question {
  key?: string;
  label?: string;
  options?: { v?: string; l?: string }[];
}
interface Said extends AnyRecord {
  answers?: { [question: string]: unknown };
  questions?: (Question | null)[];
}
const questionWords: { readonly [key: string]: string } = { interestlevel: 'Interest', livehere: 'Could you live here?', price: 'Price' };

function chipsOf({ answers = {}, questions = [], ...said }: Said): HomeFeedback['chips'] {
  const chips = Object.entries(answers).flatMap(([key, answer]) => {
    const value = text(answer);
    if (key === 'thoughts' || !value || value.length >= longestAnswer) return [];
    const question = questions.find((one) => one?.key === key);
    const option = question?.options?.find(({ v }) => v === value)?.l;
    return [{ q: question?.label || questionWords[key.toLowerCase()] || capital(key), v: option || capital(value) }];
  });
  const [interest, price] = [firstText(said, 'interestLevel'), firstText(said, 'priceReaction')];
  if (!chips.length && interest) chips.push({ q: 'Interest', v: interest });
  if (price && !chips.some(({ q }) => /price/i.test(q))) chips.push({ q: 'Price', v: price });
  return chips.slice(0, mostChips);
}

/** Whose page it is tells what a line has to name: a buyer's, the homes; any other, the buyer. */
function lineOf(said: Said, own: ReadonlyMap<string, AnyRecord> | undefined, isBuyer: boolean): HomeFeedback {
  const level = firstText(said, 'interestLevel') || firstText(said.answers ?? {}, 'interestlevel', 'livehere');
  const asked = said.questions?.find((one) => one && asksInterest(one));
  const isBest = asked?.options?.[0]?.v !== undefined && asked.options[0].v === text(said.answers?.[asked.key ?? '']);
  const home = firstText(said, 'property', 'listing');
  const [, buyerId] = /^contact:(.+)$/.exec(firstText(said, 'buyerRef')) ?? [];
  const named = firstText(said, 'name');
  const listing = own?.get(firstText(said, 'listingId'));
  return {
    who: isBuyer ? home || 'A home' : firstText(said, 'buyer') || named.slice(named.lastIndexOf(' — ') + 1).replace(/^— /, '') || 'A buyer',
    home: own
      ? `${firstText(said, 'property') || firstText(listing ?? {}, 'address', 'property', 'name') || 'A home'}${listing ? '' : ' · they brought the buyer'}`
      : '',
    ...(!isBuyer && buyerId && { ref: { type: 'contact', id: buyerId } }),
    when: firstText(said, 'showingDate', 'createdAt'),
    agent: firstText(said, 'buyerAgent'),
    chips: chipsOf(said),
    note: (firstText(said.answers ?? {}, 'thoughts') || firstText(said, 'feedback')).slice(0, longestNote),
    loved: isBest || /high|love|yes/i.test(level),
  };
}

export async function homeFeedback(type: Table, { id }: AnyRecord, { store }: App): Promise<HomeFeedback[]> {
  // The agent may rate a home too, which is no feedback of a buyer; and a showing that was only booked has none yet.
  const find = async (query: object): Promise<Said[]> =>
    ((await store.find(showings, query)) as Said[]).filter(
      (said) => said['role'] !== 'agent' && (!said['noticeAt'] || said.answers || firstText(said, 'feedback', 'interestLevel')),
    );
  if (type !== 'contact') return (await find({ listingId: id })).map((said) => lineOf(said, undefined, false));
  const ref = `contact:${id}`;
  const own = new Map((await store.find(homes, { listingAgentRef: ref })).map((home) => [home.id, home as AnyRecord]));
  const [asBuyer, brought, ...onOwn] = await Promise.all([
    find({ buyerRef: ref }),
    find({ buyerAgentRef: ref }),
    ...[...own.keys()].map((listingId) => find({ listingId })),
  ]);
  if (!own.size && !brought.length) return asBuyer.map((said) => lineOf(said, undefined, true));
  const all = new Map([...onOwn.flat(), ...brought].map((said) => [said.id, said]));
  return [...all.values()].map((said) => lineOf(said, own, false));
}
