/** What is asked of a service of listings: the agent's own, and what has closed in their patch. */
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import type { ListingCard, ListingFeed } from '../shared/feeds.ts';
import { _mlsCard } from './cards.ts';
import type { FeedService } from './ask-service.ts';
import type { Provider } from './providers.ts';

const MLS_PAGE = 100;
/** From so many cards on, no further page is asked for. */
export const MLS_CAP = 2000;

/** As the web's convention for listings wants a text: in single quotes, with inner ones doubled. */
export const _mlsOdataStr = (value: string): string => `'${value.replaceAll("'", "''")}'`;

const rows = (answer: unknown, key?: string): Fields[] => {
  const found = key ? (Object(answer) as Fields)[key] : answer;
  return Array.isArray(found) ? (found as Fields[]) : [];
};

export interface Queries {
  /** The agent's listings that changed after `since`; all of them without it. */
  _mlsQueryMine(feed: ListingFeed, provider: Provider, since?: string): Promise<ListingCard[]>;
  /** What closed in these zips on or after the day of `since`, whoever sold it. */
  _mlsQuerySold(feed: ListingFeed, provider: Provider, zips: readonly string[], since: string): Promise<ListingCard[]>;
}

export function makeQueries(app: App, { _mlsGet, _mlsGetAbs }: FeedService): Queries {
  const cardsOf = (provider: Provider, records: readonly Fields[]): ListingCard[] =>
    records.map((record) => _mlsCard(provider.style, record, address(app.loadConfig(), 'repliersImagesUrl')));

  const within = ({ originatingSystem }: ListingFeed): string[] =>
    originatingSystem ? [`OriginatingSystemName eq ${_mlsOdataStr(originatingSystem)}`] : [];

  async function reso(feed: ListingFeed, provider: Provider, clauses: string[], more: object): Promise<ListingCard[]> {
    let answer = await _mlsGet(feed, provider, 'Property', {
      $filter: [...within(feed), ...clauses].join(' and '),
      $top: MLS_PAGE,
      ...more,
    });
    const cards = cardsOf(provider, rows(answer, 'value'));
    const read = new Set<string>();
    for (;;) {
      const next = text((answer as Fields)['@odata.nextLink']);
      if (!next || read.has(next) || cards.length >= MLS_CAP) return cards;
      read.add(next);
      answer = await _mlsGetAbs(feed, provider, next);
      cards.push(...cardsOf(provider, rows(answer, 'value')));
    }
  }

  return {
    async _mlsQueryMine(feed, provider, since) {
      const { agentMlsId } = feed;
      const cards: ListingCard[] = [];
      switch (provider.style) {
        case 'reso': {
          if (!agentMlsId) throw new Error('No agent MLS id on this feed, so "my listings" cannot be asked for.');
          const changed = since ? [`ModificationTimestamp gt ${since}`] : [];
          const clauses = [`ListAgentMlsId eq ${_mlsOdataStr(agentMlsId)}`, ...changed];
          return reso(feed, provider, clauses, { $orderby: 'ModificationTimestamp', $expand: 'Media' });
        }
        case 'repliers':
          for (let pageNum = 1; ; pageNum += 1) {
            const answer = await _mlsGet(feed, provider, 'listings', {
              resultsPerPage: MLS_PAGE,
              pageNum,
              status: 'A,U',
              agent: agentMlsId,
              minUpdatedOn: since?.slice(0, 10),
            });
            const page = rows(answer, 'listings');
            cards.push(...cardsOf(provider, page));
            const pages = Number((answer as Fields)['numPages']) || 1;
            if (page.length < MLS_PAGE || pageNum >= pages || cards.length >= MLS_CAP) return cards;
          }
        case 'simplyrets':
          for (let lastId = ''; ;) {
            const page = rows(
              await _mlsGet(feed, provider, 'properties', {
                limit: MLS_PAGE,
                status: 'Active,Pending,Closed',
                agent: agentMlsId,
                lastId,
              }),
            );
            cards.push(...cardsOf(provider, page));
            const last = text(page.at(-1)?.['mlsId']);
            if (page.length < MLS_PAGE || !last || last === lastId || cards.length >= MLS_CAP) return cards;
            lastId = last;
          }
        default:
          return [];
      }
    },
    async _mlsQuerySold(feed, provider, zips, since) {
      const day = since.slice(0, 10);
      if (!zips.length) return [];
      switch (provider.style) {
        case 'reso': {
          const places = zips.map((zip) => `PostalCode eq ${_mlsOdataStr(zip)}`).join(' or ');
          return reso(feed, provider, ["StandardStatus eq 'Closed'", `CloseDate ge ${day}`, `(${places})`], { $orderby: 'CloseDate desc' });
        }
        case 'repliers': {
          const asked = { status: 'U', lastStatus: 'Sld', minSoldDate: day, zip: zips.join(','), resultsPerPage: MLS_CAP };
          return cardsOf(provider, rows(await _mlsGet(feed, provider, 'listings', asked), 'listings'));
        }
        case 'simplyrets': {
          const asked = { status: 'Closed', postalCodes: zips.join(','), limit: MLS_CAP, sort: '-listdate' };
          const cards = cardsOf(provider, rows(await _mlsGet(feed, provider, 'properties', asked)));
          return cards.filter(({ closeDate }) => !closeDate || closeDate >= day);
        }
        default:
          return [];
      }
    },
  };
}
