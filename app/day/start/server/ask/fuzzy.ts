/** "Did you mean": people and companies whose names are a letter or two away from what was typed. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type Answered, type Provided, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy, type TableWatch, watchFields } from '#core/server/perf/table-watch.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { osa } from '#book/records/shared/similarity.ts';
import { wall } from '#mail/filing/server/door.ts';
import { showsIn } from '#mail/filing/shared/sides.ts';
import { zvSystemAddress } from '#mail/mailbox/shared/system-mail.ts';
import { type FuzzyRow, startFuzzy } from '../../shared/ask.ts';

const mostRows = 8;
const fields = {
  contact: ['firstName', 'lastName', 'email', 'company', 'companyId', 'jobTitle'],
  company: ['name', 'companyName', 'companyUrl'],
} as const;

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}\p{M}]+/gu) ?? [];
const mayDiffer = ({ length }: string): number => (length < 4 ? 0 : length < 6 ? 1 : 2);

/** By how much a word of the query misses a word of a name; a beginning misses by nothing. Infinite when it is another word. */
function distance(typed: string, word: string): number {
  if (typed.length > 2 && word.startsWith(typed)) return 0;
  const most = mayDiffer(typed);
  if (Math.abs(typed.length - word.length) > most) return Infinity;
  const edits = typed === word ? 0 : osa(typed, word);
  return edits > most ? Infinity : edits;
}

/** How far a name is from the query, and −1 when it is another name. */
export function nameFit(query: string, name: string): number {
  const [typed, left] = [wordsOf(query), wordsOf(name)];
  if (!typed.length || !left.length) return -1;
  let total = 0;
  for (const one of typed) {
    const distances = left.map((word) => distance(one, word));
    const least = Math.min(...distances);
    if (least === Infinity) return -1;
    left.splice(distances.indexOf(least), 1);
    total += least;
  }
  return total + left.length * 0.1;
}

type Named = Omit<FuzzyRow, 'score'> & { account: string };
/** The names by the words in them: a query is compared with each word once, however many bear it. */
type Names = LargeMap<Named[]>;

async function readNames({ store }: App): Promise<Names> {
  const names: Names = new LargeMap();
  const add = (one: Named): void => {
    for (const word of new Set(wordsOf(one.name))) {
      const bearers = names.get(word);
      if (bearers) bearers.push(one);
      else names.set(word, [one]);
    }
  };
  await eachInSteps(await store.findLiteSoon('contact', fields.contact), (row) => {
    const [name, email] = [personName(row), firstText(row, 'email')];
    const sub = [firstText(row, 'jobTitle'), firstText(row, 'company')].filter(Boolean).join(' · ');
    if (name && !zvSystemAddress(email))
      add({ type: 'contact', id: row.id, name, sub: sub || email, account: firstText(row, 'companyId') });
  });
  await eachInSteps(await store.findLiteSoon('company', fields.company), (row) => {
    const name = firstText(row, 'companyName', 'name');
    if (name) add({ type: 'company', id: row.id, name, sub: firstText(row, 'companyUrl') || 'Company', account: row.id });
  });
  return names;
}

interface NearNames {
  watch: TableWatch;
  /** Of one side, which is work unless another is named. */
  find(query: string, type?: string, mode?: string): Promise<FuzzyRow[]>;
}
export const nearNames: Service<NearNames> = service('names that are nearly right');

function makeNearNames(app: App): NearNames {
  const watch = watchFields(app.store, fields);
  const names = keptBy(app, 'names by their words', watch.version, () => readNames(app));
  return {
    watch,
    async find(query, type, mode = 'work') {
      if ((query.match(/[a-z]/gi) ?? []).length < 3) return [];
      const typed = wordsOf(query);
      // Every word must be there, so whoever bears the rarest is looked at.
      const near = typed.map(() => ({ count: 0, lists: [] as Named[][] }));
      await eachInSteps(await names(), ([word, bearers]) => {
        for (const [at, one] of typed.entries()) {
          if (distance(one, word) === Infinity) continue;
          near[at]!.lists.push(bearers);
          near[at]!.count += bearers.length;
        }
      });
      const fewest = near.toSorted((a, b) => a.count - b.count)[0]?.lists ?? [];
      const sideOf = await app.use(wall)._wallSideMap();
      const scores = new Map<Named, number>();
      for (const bearers of fewest)
        await eachInSteps(bearers, (one) => {
          if (!scores.has(one) && (!type || one.type === type) && showsIn(sideOf(one.account), mode))
            scores.set(one, nameFit(query, one.name));
        });
      const rows = [...scores].flatMap(([{ account: _account, ...one }, score]) => (score < 0 ? [] : { ...one, score }));
      return rows.toSorted((a, b) => a.score - b.score || a.name.localeCompare(b.name)).slice(0, mostRows);
    },
  };
}

export const nearNamesService: Provided = provide(nearNames, makeNearNames);
const asked = { q: z.string(), type: z.string().optional(), mode: z.string().optional() };
export const answerFuzzy: Answered = answer(startFuzzy, asked, async ({ q, type, mode }, app) => ({
  ok: true,
  rows: await app.use(nearNames).find(q.trim(), type, mode),
}));
