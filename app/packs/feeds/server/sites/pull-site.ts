import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pageUpTo } from '#core/server/outbound/body-up-to.ts';
import { inThread } from '#core/server/thread.ts';
import type { TableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { counted } from '#core/shared/counted.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { ListingCard } from '../../shared/feeds.ts';
import type { ListingSource, SitePullStatus } from '../../shared/sites.ts';
import { openLanding, takeOffMarket } from '../land.ts';
import { _sitePullPhotos, SITE_PULL_UA } from '../photos.ts';
import { whyNot } from '../why-not.ts';
import { _siteListingLinks, indexLinks, isSentToList, type ListingLink } from './links.ts';
import { _siteUrlKey, readOnFile } from '../twins.ts';
import { _siteSourceNote, _siteSources } from './sources.ts';

const SITE_AUTO_EVERY_MS = 24 * 3_600_000;
/** A site that could not be read, as without a network, is tried again before its day is over. */
const againMs = 3_600_000;
const patienceMs = 20_000;
const mostBytes = 4 * 1024 ** 2;
/** An office's site may list the whole town. */
const mostListings = 80;
const mostLines = 400;

interface PullOptions {
  agent?: string;
  auto?: boolean;
}
export interface SitePulls {
  status(): SitePullStatus;
  /** Pulls one site and waits for its end; what fails stands in the status. */
  _sitePullRun(url: string, options?: PullOptions): Promise<void>;
  /** Pulls the daily site that has waited longest, if any is due. */
  _siteAutoSweep(): Promise<void>;
}
export const sitePulls: Service<SitePulls> = service('the pulls of listing sites');

/** The page was taken down. */
class PageGone extends Error {
  override message = 'The page is not there any more.';
}

async function pageAt(app: App, url: string): Promise<{ html: string; url: string }> {
  const answer = await app.fetch('Reading the listings on a website that you chose', url, {
    outside: true,
    headers: { 'user-agent': SITE_PULL_UA, accept: 'text/html,application/xhtml+xml' },
    signal: AbortSignal.timeout(patienceMs),
  });
  if (answer.status === 404 || answer.status === 410) throw new PageGone();
  if (!answer.ok) throw new Error(`${new URL(url).host} answered ${answer.status}.`);
  return { html: await pageUpTo(answer, mostBytes), url: answer.url || url };
}

interface Left extends ListingLink {
  type: TableName;
  id: string;
}
/** Homes on offer that came from this site and stand on its list no more: their own pages tell why. */
async function leftTheList(app: App, siteUrl: string, links: readonly ListingLink[]): Promise<Left[]> {
  const listed = new Set(links.map(({ url }) => _siteUrlKey(url)));
  const { host } = new URL(siteUrl);
  return (await readOnFile(app)).flatMap(({ type, id, live, pages }) => {
    if (!live || !pages.length || pages.some((page) => listed.has(page))) return [];
    const listing = app.store.get(type, id) as Listing | null;
    const url = text(listing?.siteUrl);
    return listing?.pulled?.site && !listing.pulled.mls && URL.parse(url)?.host === host
      ? [{ type, id, url, mlsKey: '', mls: text(listing.mlsNumber) }]
      : [];
  });
}

export function makeSitePulls(app: App): SitePulls {
  const noCounts = { listings: 0, created: 0, updated: 0, photosAdded: 0 };
  const _sitePull: Omit<SitePullStatus, 'sources'> = {
    running: false,
    url: '',
    siteUrl: '',
    pulledAt: '',
    last: null,
    log: [],
    failed: '',
  };
  const say = (line: string): void => {
    if (_sitePull.log.push(line) > mostLines) _sitePull.log.shift();
  };

  async function linksOf(siteUrl: string): Promise<ListingLink[]> {
    const front = await pageAt(app, siteUrl);
    const found = _siteListingLinks(front.html, front.url);
    for (const url of found.length ? [] : indexLinks(front.html, front.url)) {
      say(`Looking on ${url}`);
      const page = await pageAt(app, url).catch(() => undefined);
      if (page) found.push(..._siteListingLinks(page.html, page.url));
    }
    const links = [...new Map(found.map((link) => [link.url, link])).values()];
    if (!links.length) throw new Error('No listings were found there. Give the address of the page on which the site lists its homes.');
    return links.slice(0, mostListings);
  }

  async function pull(siteUrl: string, { agent: whose = 'me', auto: byItself }: PullOptions): Promise<typeof noCounts> {
    const tally = { ...noCounts };
    const links = await linksOf(siteUrl);
    say(`${counted(links.length, 'listing')} found`);
    const landing = await openLanding(app, 'site', { whose, byItself });
    const left = await leftTheList(app, siteUrl, links);
    let understood = 0;
    for (const link of [...links, ...left.slice(0, mostListings)]) {
      const { url, mls } = link;
      try {
        const { html, url: landedOn } = await pageAt(app, url);
        // The first home of a list would be taken for this one.
        if (isSentToList(url, landedOn)) throw new PageGone();
        const read: ListingCard = await inThread(
          new URL('./read-listing-thread.ts', import.meta.url),
          { html, url },
          { seconds: 20, heapMb: 512 },
        );
        const card = { ...read, mls: mls || read.mls };
        understood += Number(card.address !== '');
        const landed = await landing.land(card);
        if (!landed) {
          say(`${url}: ${card.address ? `${card.status}, and not on file` : 'no address on its page'}`);
          continue;
        }
        tally.listings += 1;
        tally.created += Number(landed.created);
        tally.updated += Number(landed.changed && !landed.created);
        say(`${card.address || card.mls}: ${landed.created ? 'new' : landed.changed ? 'updated' : 'as it was'}`);
        tally.photosAdded += await _sitePullPhotos(app, landed, card.photos, say, landed.type);
      } catch (error) {
        say(`${url}: ${whyNot(error)}`);
        if (error instanceof PageGone && 'id' in link && (await takeOffMarket(app, 'site', link as Left))) tally.updated += 1;
      }
    }
    if (!tally.listings && !understood)
      throw new Error('None of the listings there could be read. The site may draw them by script, or refuse programs.');
    return tally;
  }

  async function _sitePullRun(url: string, options: PullOptions = {}): Promise<void> {
    Object.assign(_sitePull, { running: true, url, failed: '', log: [] });
    const at = new Date(app.now()).toISOString();
    const note: Partial<ListingSource> = { lastRunAt: at, lastError: '' };
    try {
      const last = await app.use(turns)('a pull of listings', () => pull(url, options));
      Object.assign(_sitePull, { last, siteUrl: url, pulledAt: at });
      note.last = last;
      app.log(`[site-pull] ${url}: ${counted(last.listings, 'listing')}, ${last.created} new${options.auto ? ', by itself' : ''}`);
    } catch (error) {
      note.lastError = _sitePull.failed = whyNot(error);
      say(_sitePull.failed);
      app.log(`[site-pull] ${url}: ${_sitePull.failed}`);
    } finally {
      await _siteSourceNote(app, url, note);
      Object.assign(_sitePull, { running: false, url: '' });
    }
  }

  return {
    status() {
      const sources = _siteSources(app.loadConfig());
      // After a restart, the sites themselves know when they were read.
      const latest = sources.filter(({ last }) => last).toSorted((a, b) => (b.lastRunAt ?? '').localeCompare(a.lastRunAt ?? ''))[0];
      const known =
        _sitePull.siteUrl || !latest ? {} : { siteUrl: latest.url, pulledAt: latest.lastRunAt ?? '', last: latest.last ?? null };
      return { ..._sitePull, ...known, sources: [...sources] };
    },
    _sitePullRun,
    async _siteAutoSweep() {
      if (_sitePull.running) return;
      const ranAt = ({ lastRunAt = '' }: ListingSource): number => Date.parse(lastRunAt) || 0;
      const [due] = _siteSources(app.loadConfig())
        .filter((source) => source.auto && Math.abs(app.now() - ranAt(source)) >= (source.lastError ? againMs : SITE_AUTO_EVERY_MS))
        .toSorted((a, b) => ranAt(a) - ranAt(b));
      if (!due) return;
      app.log(`[site-pull] automatic pull: ${due.url}`);
      await _sitePullRun(due.url, { agent: due.agent || 'me', auto: true });
    },
  };
}
