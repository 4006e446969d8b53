/** The websites from which listings are pulled. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { newId } from '#core/shared/records.ts';
import { normUrl } from '#book/documents/server/door.ts';
import type { ListingSource } from '../../shared/sites.ts';

const mostSources = 40;

export const _siteSources = ({ listingSources }: Config): readonly ListingSource[] => listingSources ?? [];
/** A typed address made whole; empty when it is no site's. */
export function _siteSourceUrl(typed: string): string {
  const url = normUrl(typed);
  return url && new URL(url).hostname.includes('.') ? url : '';
}
const sameSite = (one: string, other: string): boolean => {
  const [a, b] = [one, other].map((url) => url.replace(/\/$/, '').toLowerCase());
  return a === b;
};

/** Adds a site, or changes the one with this address; a field that is not given stays. */
export async function _siteSourceUpsert(
  app: App,
  { url: typed, agent, agentLabel, auto }: { url: string } & Partial<Pick<ListingSource, 'agent' | 'agentLabel' | 'auto'>>,
): Promise<ListingSource> {
  const url = _siteSourceUrl(typed);
  if (!url) throw new Refusal('Give the address of a site, or of the page on it that lists the listings.');
  const { listingSources = [] } = await app.saveConfig((now) => {
    const sources = _siteSources(now);
    const before = sources.find((source) => sameSite(source.url, url));
    if (!before && sources.length >= mostSources)
      throw new Refusal(`${mostSources} sites are saved already. Remove one that you no longer need, then add this one.`);
    const source: ListingSource = {
      ...(before ?? { id: newId('Src-'), url, addedAt: new Date(app.now()).toISOString(), agent: 'me' }),
      ...(agent !== undefined && { agent: agent.slice(0, 120) || 'me' }),
      ...(agentLabel !== undefined && { agentLabel: agentLabel.slice(0, 120) }),
      ...(auto !== undefined && { auto }),
    };
    return { listingSources: before ? sources.map((one) => (one === before ? source : one)) : [...sources, source] };
  });
  return listingSources.find((source) => sameSite(source.url, url))!;
}

/** Notes a run on its site; what fails is logged and fails no pull. */
export async function _siteSourceNote(app: App, url: string, patch: Partial<ListingSource>): Promise<void> {
  try {
    await app.saveConfig((now) => ({
      listingSources: _siteSources(now).map((source) => (sameSite(source.url, url) ? { ...source, ...patch } : source)),
    }));
  } catch (error) {
    app.log(`[site-pull] source not noted: ${reasonOf(error)}`);
  }
}
