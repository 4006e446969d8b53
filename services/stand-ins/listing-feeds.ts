import { startStandIn, type Given, type Received, type StandIn } from './stand-in.ts';

/** A home as every service of listings knows it. */
export interface FeedHome {
  mls: string;
  street: string;
  city: string;
  zip: string;
  price: number;
  status: 'Active' | 'Pending' | 'Closed' | 'Withdrawn';
  agent: string;
  /** Ida Berg, unless it says otherwise. */
  agentName?: string;
  /** ISO time of the latest change. */
  changed: string;
  beds?: number;
  baths?: number;
  sqft?: number | string;
  remarks?: string;
  listed?: string;
  closed?: string;
  soldFor?: number;
  /** It is to let, and not for sale. */
  lease?: boolean;
  /** Names of pictures under `/photos/`. */
  photos?: string[];
}

/**
 * Three services in one: Repliers at `/repliers`, SimplyRETS at `/simplyrets`, and the RESO way at every other path that ends
 * in `Property`, with its tokens beside it and the photos.
 */
export interface ListingFeeds extends StandIn {
  homes: FeedHome[];
  /** The credential that each of them takes. */
  secret: string;
  /** Access tokens that were given out. */
  tokens: string[];
  /** How many homes a page of the RESO service holds. */
  page: number;
}

const half = (count = 0): number => Math.round((count % 1) * 2);

const asReso = (home: FeedHome, url: string): object => ({
  ListingKey: `key-${home.mls}`,
  ListingId: home.mls,
  UnparsedAddress: home.street,
  City: home.city,
  StateOrProvince: 'OR',
  PostalCode: `${home.zip}-0001`,
  ListPrice: home.price,
  PropertyType: home.lease ? 'Residential Lease' : 'Residential',
  StandardStatus: home.status,
  BedroomsTotal: home.beds,
  BathroomsTotalDecimal: home.baths,
  LivingArea: home.sqft,
  PublicRemarks: home.remarks,
  ListingContractDate: home.listed,
  CloseDate: home.closed,
  ClosePrice: home.soldFor,
  ListAgentMlsId: home.agent,
  ModificationTimestamp: home.changed,
  Media: home.photos
    ?.map((name, at) => ({ MediaURL: `${url}/photos/${home.mls}/${name}?key=${home.changed.length}`, Order: at }))
    .toReversed(),
});

const asRepliers = (home: FeedHome): object => {
  const [streetNumber, ...streetName] = home.street.split(' ');
  return {
    mlsNumber: home.mls,
    status: home.status === 'Closed' ? 'U' : 'A',
    lastStatus: home.status === 'Closed' ? 'Sld' : 'New',
    listPrice: home.price,
    soldPrice: home.soldFor,
    soldDate: home.closed && `${home.closed}T00:00:00.000Z`,
    updatedOn: home.changed,
    address: { streetNumber, streetName: streetName.join(' '), city: home.city, state: 'OR', zip: home.zip },
    details: { numBedrooms: home.beds, numBathrooms: home.baths, sqft: home.sqft, description: home.remarks },
    agents: [{ agentId: home.agent, name: home.agentName ?? 'Ida Berg' }],
    images: home.photos,
  };
};

const asSimplyRets = (home: FeedHome, id: number): object => ({
  mlsId: id,
  listingId: home.mls,
  listPrice: home.price,
  remarks: home.remarks,
  mls: { status: home.status },
  modified: home.changed,
  address: { full: home.street, city: home.city, state: 'OR', postalCode: home.zip },
  property: {
    type: home.lease ? 'RNT' : 'RES',
    bedrooms: home.beds,
    bathsFull: Math.floor(home.baths ?? 0),
    bathsHalf: half(home.baths),
    area: home.sqft,
  },
  sales: { closeDate: home.closed, closePrice: home.soldFor },
  agent: { id: home.agent },
});

/** The few comparisons that the app makes, joined by `and`; a bracket holds alternatives. */
function fits(home: object, filter: string): boolean {
  return filter.split(' and ').every((clause) => {
    if (clause.startsWith('('))
      return clause
        .slice(1, -1)
        .split(' or ')
        .some((one) => fits(home, one));
    const [, field = '', comparison, wanted = ''] = /^(\w+) (eq|gt|ge) (.+)$/.exec(clause) ?? [];
    const value = String((home as Record<string, unknown>)[field] ?? '').replace(/-0001$/, '');
    const against = wanted.replace(/^'|'$/g, '').replaceAll("''", "'");
    return comparison === 'eq' ? value === against : comparison === 'gt' ? value > against : value >= against;
  });
}

const refused: Given = { status: 401, json: { error: { message: 'Invalid credentials' } } };

export async function startListingFeeds(homes: FeedHome[] = []): Promise<ListingFeeds> {
  const mayRead = ({ path, query, headers, token }: Received): boolean => {
    if (path.startsWith('/repliers')) return headers['repliers-api-key'] === feeds.secret;
    if (path.startsWith('/simplyrets')) return headers.authorization === `Basic ${Buffer.from(`ida:${feeds.secret}`).toString('base64')}`;
    return (
      !path.endsWith('/Property') ||
      [token, query.get('access_token')].some((key) => key === feeds.secret || feeds.tokens.includes(key ?? ''))
    );
  };
  const standIn = await startStandIn(
    [
      [
        /^POST .*\/token$/,
        ({ body }) => {
          if (new URLSearchParams(body).get('client_secret') !== feeds.secret) return refused;
          feeds.tokens.push(`token-${feeds.tokens.length + 1}`);
          return { json: { access_token: feeds.tokens.at(-1), expires_in: 3600 } };
        },
      ],
      [
        /^GET (.*)\/Property$/,
        ({ query }, folder) => {
          const order = query.get('$orderby') === 'ModificationTimestamp' ? 'changed' : 'mls';
          const found = feeds.homes
            .toSorted((a, b) => a[order].localeCompare(b[order]))
            .map((home) => asReso(home, feeds.url))
            .filter((home) => fits(home, query.get('$filter') ?? ''));
          const from = Number(query.get('$skip') ?? 0);
          const next = new URL(`${feeds.url}${folder}/Property`);
          for (const [key, value] of query) next.searchParams.set(key, value);
          next.searchParams.set('$skip', String(from + feeds.page));
          const more = from + feeds.page < found.length ? { '@odata.nextLink': next.href } : {};
          return { json: { value: found.slice(from, from + feeds.page), ...more } };
        },
      ],
      [
        /^GET \/repliers\/listings$/,
        ({ query }) => {
          const size = Number(query.get('resultsPerPage'));
          const from = (Number(query.get('pageNum') ?? 1) - 1) * size;
          const zips = query.get('zip')?.split(',');
          const found = feeds.homes.filter(
            (home) =>
              (!query.get('agent') || home.agent === query.get('agent')) &&
              (!zips || zips.includes(home.zip)) &&
              (query.get('lastStatus') !== 'Sld' || home.status === 'Closed') &&
              home.changed.slice(0, 10) >= (query.get('minUpdatedOn') ?? ''),
          );
          return { json: { numPages: Math.ceil(found.length / size), listings: found.slice(from, from + size).map(asRepliers) } };
        },
      ],
      [
        /^GET \/simplyrets\/properties$/,
        ({ query }) => {
          const after = Number(query.get('lastId') ?? 0);
          const statuses = query.get('status')?.split(',') ?? [];
          const found = feeds.homes.flatMap((home, at) => {
            const isAsked = statuses.includes(home.status) && (!query.get('agent') || home.agent === query.get('agent'));
            return isAsked && at + 1 > after ? [asSimplyRets(home, at + 1)] : [];
          });
          return { json: found.slice(0, Number(query.get('limit'))) };
        },
      ],
      [/^GET \/photos\/(.+)$/, () => ({ bytes: photo, headers: { 'content-type': 'image/jpeg' } })],
    ],
    (asked) => (mayRead(asked) ? undefined : refused),
  );
  const feeds: ListingFeeds = Object.assign(standIn, { homes, secret: 'feed-secret', tokens: [], page: 2 });
  return feeds;
}

/** The smallest picture that a browser shows, one pixel of grey. */
export const photo: Buffer = Buffer.from(
  '/9j/4AAQSkZJRgABAQEASABIAAD/2wBDAP//////////////////////////////////////////////////////////////////////////////////////wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAAA//EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AR//Z',
  'base64',
);
