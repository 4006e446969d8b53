import { startStandIn, type Given, type StandIn } from './stand-in.ts';

/** A Lighthouse report with these scores, as parts of one. */
export const report = (scores: { [category: string]: number | null }, lcp = 2400): object => ({
  lighthouseResult: {
    categories: Object.fromEntries(Object.entries(scores).map(([name, score]) => [name, { score }])),
    audits: { 'largest-contentful-paint': { numericValue: lcp } },
  },
});

/** Google's PageSpeed service. It knows the sites that it was given; any other can't be loaded. Its url stands in the place of `pageSpeedUrl`. */
export async function startPageSpeed(key: string, sites: { [url: string]: Given | ((strategy: string) => Given) }): Promise<StandIn> {
  const unloaded = { status: 500, json: { error: { message: 'Lighthouse returned error: FAILED_DOCUMENT_REQUEST.' } } };
  return startStandIn(
    [
      [
        /^GET \/runPagespeed$/,
        ({ query }) => {
          const found = sites[query.get('url') ?? ''] ?? unloaded;
          return typeof found === 'function' ? found(query.get('strategy') ?? '') : found;
        },
      ],
    ],
    ({ query }) => (query.get('key') === key ? undefined : { status: 400, json: { error: { message: 'API key not valid.' } } }),
  );
}
