import { startStandIn, type StandIn } from './stand-in.ts';

/** The Census Bureau with one ZIP code. A wrong key leads to a page for people, and an unknown area to an empty answer. */
export interface Census extends StandIn {
  key: string;
  zip: string;
  /** The releases that are out. */
  years: number[];
  figures: { [variable: string]: string };
}

/** A town of some 27,000 people. */
const usualFigures: Census['figures'] = Object.fromEntries(
  `B01003_001E 27004, B01002_001E 38.4, B25035_001E 1978, B19013_001E 92500, B19013_001M 6200, B25077_001E 486000, B25077_001M 21000,
  B25064_001E 1710, B25064_001M 540, B25003_001E 11000, B25003_002E 6600, B25002_001E 12000, B25002_003E 1000, B15003_001E 20000,
  B15003_022E 5000, B15003_023E 2400, B15003_024E 400, B15003_025E 200, B08013_001E 312000, B08303_001E 13000`
    .split(',')
    .map((figure) => figure.trim().split(' ') as [string, string]),
);

/** Its url stands in the place of `censusUrl`. */
export async function startCensus(given: Partial<Pick<Census, 'key' | 'zip' | 'years' | 'figures'>> = {}): Promise<Census> {
  const standIn = await startStandIn([
    [
      /^GET \/\d{4}\/acs\/acs5$/,
      ({ path, query }) => {
        if (!census.years.includes(Number(path.split('/')[1])))
          return { status: 404, bytes: Buffer.from('error: unknown/unsupported geography') };
        const key = query.get('key');
        if (key !== census.key) return { status: 302, headers: { location: key ? '/invalid_key.html' : '/missing_key.html' } };
        if (!query.get('for')?.endsWith(`:${census.zip}`)) return { status: 204 };
        const names = (query.get('get') ?? '').split(',').toReversed();
        return {
          json: [
            [...names, 'zip code tabulation area'],
            [...names.map((name) => census.figures[name] ?? null), census.zip],
          ],
        };
      },
    ],
    [/^GET \/(invalid|missing)_key\.html$/, (_, which) => ({ bytes: Buffer.from(`<html><body><h1>${which} key</h1></body></html>`) })],
  ]);
  const census: Census = Object.assign(standIn, {
    key: 'census-key',
    zip: '10001',
    years: [2023, 2022],
    figures: usualFigures,
    ...given,
  });
  return census;
}
