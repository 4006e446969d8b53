import { startStandIn, type StandIn } from './stand-in.ts';

/** The Census Bureau with one ZIP code. A wrong key gets a page for people, and an unknown area an empty answer. */
export interface Census extends StandIn {
  key: string;
  zip: string;
  /** The releases that are out. */
  years: number[];
  figures: { [variable: string]: string };
}

/** Its url stands in the place of `censusUrl`. */
export async function startCensus(given: Partial<Pick<Census, 'key' | 'zip' | 'years' | 'figures'>> = {}): Promise<Census> {
  const standIn = await startStandIn([
    [
      /^GET \/\d{4}\/acs\/acs5$/,
      ({ path, query }) => {
        if (!census.years.includes(Number(path.split('/')[1])))
          return { status: 404, bytes: Buffer.from('error: unknown/unsupported geography') };
        if (query.get('key') !== census.key) return { bytes: Buffer.from('<html><body><h1>Invalid Key</h1></body></html>') };
        if (!query.get('for')?.endsWith(`:${census.zip}`)) return { status: 204 };
        const names = (query.get('get') ?? '').split(',');
        return {
          json: [
            [...names, 'zip code tabulation area'],
            [...names.map((name) => census.figures[name] ?? null), census.zip],
          ],
        };
      },
    ],
  ]);
  const census: Census = Object.assign(standIn, {
    key: 'census-key',
    zip: '10001',
    years: [2023, 2022],
    figures: { B01003_001E: '27004' },
    ...given,
  });
  return census;
}
