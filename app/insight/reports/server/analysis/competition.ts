// How deals end with and without a competitor.
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { firmsIn, nameKey } from '#insight/competitors/shared/company-name.ts';
import type { PipelineAnalytics } from '../../shared/analysis.ts';
import { percent } from './figures.ts';
import { outcomeOf } from './deals.ts';

/** Whether two keys are the same name, one of them with a slip of one letter. */
export function _paNear(a: string, b: string): boolean {
  if (a === b) return true;
  if (Math.min(a.length, b.length) < 4 || Math.abs(a.length - b.length) > 1) return false;
  const [short, long] = a.length <= b.length ? [a, b] : [b, a];
  let at = 0;
  while (at < short.length && short[at] === long[at]) at += 1;
  if (short.length < long.length) return short.slice(at) === long.slice(at + 1);
  const isSwapped = short[at] === long[at + 1] && short[at + 1] === long[at];
  return short.slice(at + 1) === long.slice(at + 1) || (isSwapped && short.slice(at + 2) === long.slice(at + 2));
}

type Results = PipelineAnalytics['competition']['contested'];
type Bucket = PipelineAnalytics['competition']['byCompetitor'][number];

const noResults = (): Results => ({ deals: 0, won: 0, lost: 0, winRate: 0 });

/**
 * Where deals against a competitor are counted; a slip of the pen joins the right spelling. `known` gives the name of one on file
 * by the key of each name that it goes by.
 */
export function _paCompBucket(buckets: Map<string, Bucket>, known: ReadonlyMap<string, string>, name: string): Bucket {
  const key = nameKey(name);
  const near = (keys: Iterable<string>): string | undefined => [...keys].find((one) => _paNear(one, key));
  const spelled = known.has(key) || buckets.has(key) ? key : (near(known.keys()) ?? near(buckets.keys()) ?? key);
  const listed = known.get(spelled);
  const at = listed === undefined ? spelled : nameKey(listed);
  const bucket = buckets.get(at) ?? { ...noResults(), name: listed ?? name, wonValue: 0 };
  buckets.set(at, bucket);
  return bucket;
}

const withRate = <Row extends Results>(row: Row): Row => ({ ...row, winRate: percent(row.won, row.won + row.lost) });

export interface Competition {
  count(deal: Opportunity): void;
  result(): PipelineAnalytics['competition'];
}
/** Counts deals. Of a competitor on file, `alt` are its other names, and `dealIds` the deals that it was linked to. */
export function openCompetition(onFile: readonly { name: string; alt: readonly string[]; dealIds: readonly string[] }[]): Competition {
  const others = onFile.flatMap(({ name, alt }) => alt.map((other) => [nameKey(other), name] as const));
  const known = new Map([...others, ...onFile.map(({ name }) => [nameKey(name), name] as const)]);
  const linked = Map.groupBy(
    onFile.flatMap(({ name, dealIds }) => dealIds.map((dealId) => ({ name, dealId }))),
    ({ dealId }) => dealId,
  );
  const buckets = new Map<string, Bucket>();
  /** By the name as it was typed: most deals name the same few. */
  const bucketOf = new Map<string, Bucket>();
  const [contested, uncontested] = [noResults(), noResults()];
  return {
    count(deal) {
      const outcome = outcomeOf(deal);
      const rivals = [...firmsIn(_oppCompetitionText(deal)), ...(linked.get(deal.id) ?? []).map(({ name }) => name)];
      const met = rivals.map((name) => {
        const bucket = bucketOf.get(name) ?? _paCompBucket(buckets, known, name);
        bucketOf.set(name, bucket);
        return bucket;
      });
      for (const row of [rivals.length ? contested : uncontested, ...new Set(met)]) {
        row.deals += 1;
        if (outcome !== 'open') row[outcome] += 1;
      }
      if (outcome === 'won') for (const row of new Set(met)) row.wonValue += amountOf(deal);
    },
    result: () => ({
      contested: withRate(contested),
      uncontested: withRate(uncontested),
      byCompetitor: [...buckets.values()].map(withRate).toSorted((a, b) => b.deals - a.deals),
    }),
  };
}
