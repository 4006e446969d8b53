/** One signed-in request to a service of listings. */
import type { App } from '#core/server/app.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { ListingFeed } from '../shared/feeds.ts';
import type { Provider } from './providers.ts';

/** A token is not used in its last minute. */
const spareMs = 60_000;

export interface FeedService {
  _mlsToken(feed: ListingFeed, provider: Provider): Promise<string>;
  _mlsGet(feed: ListingFeed, provider: Provider, path: string, params: { readonly [key: string]: unknown }): Promise<unknown>;
  /** Reads a next-page link. One that leads to another host gets no credential. */
  _mlsGetAbs(feed: ListingFeed, provider: Provider, link: string): Promise<unknown>;
}

/** The service takes the feed's credential no more: the user has to enter a new one. */
export class CredentialRefused extends Error {}

function refusalBy(name: string, status: number, said: string): Error {
  return new (status === 401 || status === 403 ? CredentialRefused : Error)(`${name} said ${status}: ${said}`);
}

export function _mlsUrl({ baseUrl, dataset = '' }: ListingFeed, provider: Pick<Provider, 'base'>, path: string): string {
  const base = (baseUrl?.trim() || provider.base).trim();
  if (!base) throw new Error('This feed has no endpoint.');
  return `${base.replace('{dataset}', () => encodeURIComponent(dataset)).replace(/\/?$/, '/')}${path.replace(/^\//, '')}`;
}

const queryOf = (params: readonly (readonly [string, unknown])[]): string =>
  params.flatMap(([key, value]) => (value ? `${encodeURIComponent(key)}=${encodeURIComponent(String(value))}` : [])).join('&');
const withQuery = (url: string, query: string): string => (query ? `${url}${url.includes('?') ? '&' : '?'}${query}` : url);

export function makeFeedService(app: App): FeedService {
  const _mlsTokens = new Map<string, { token: string; until: number }>();

  async function _mlsToken({ id, clientId = '', secret = '' }: ListingFeed, { tokenUrl = '', scope = '' }: Provider): Promise<string> {
    // Another credential is asked for its own.
    const whose = [id, clientId, secret].join('\n');
    const kept = _mlsTokens.get(whose);
    if (kept && kept.until - app.now() > spareMs) return kept.token;
    const body = new URLSearchParams({ grant_type: 'client_credentials', client_id: clientId, client_secret: secret, scope });
    const answer = await app.fetch('Signing in to your listing service', tokenUrl, { method: 'POST', body });
    const said = await answer.text();
    if (!answer.ok) throw refusalBy('The token server', answer.status, said.slice(0, 200));
    const { access_token, expires_in = 3600 } = read(said, 'The token server did not answer in JSON.');
    if (!access_token) throw new Error('No access_token in the token answer.');
    const token = String(access_token);
    _mlsTokens.set(whose, { token, until: app.now() + Number(expires_in) * 1000 });
    return token;
  }

  async function credential(feed: ListingFeed, provider: Provider): Promise<{ [header: string]: string }> {
    const { clientId = '', secret = '' } = feed;
    switch (provider.auth) {
      case 'bearer':
        return { authorization: `Bearer ${secret}` };
      case 'oauth2cc':
        return { authorization: `Bearer ${await _mlsToken(feed, provider)}` };
      case 'apikey':
        return { [provider.header ?? '']: secret };
      case 'basic':
        return { authorization: `Basic ${Buffer.from(`${clientId}:${secret}`).toString('base64')}` };
      case 'query':
        return {};
    }
  }

  async function ask(provider: Provider, url: string, headers: { [header: string]: string }, outside = false): Promise<unknown> {
    const answer = await app.fetch('Reading your listings from their service', url, {
      outside,
      headers: { accept: 'application/json', ...headers },
      // Only the usual header is dropped on the way to another host.
      redirect: provider.auth === 'apikey' ? 'manual' : 'follow',
    });
    const said = await answer.text();
    if (!answer.ok) throw refusalBy(provider.label, answer.status, said.replace(/\s+/g, ' ').slice(0, 240));
    return read(said, `${provider.label} did not answer in JSON.`);
  }

  return {
    _mlsToken,
    async _mlsGet(feed, provider, path, params) {
      const url = _mlsUrl(feed, provider, path);
      const token = provider.auth === 'query' ? [[provider.tokenParam ?? '', feed.secret] as const] : [];
      return ask(provider, withQuery(url, queryOf([...Object.entries(params), ...token])), await credential(feed, provider));
    },
    async _mlsGetAbs(feed, provider, link) {
      const own = new URL(_mlsUrl(feed, provider, ''));
      const next = new URL(link, own);
      // Services behind a proxy name themselves without encryption.
      const isOwn = next.hostname === own.hostname && (next.protocol === own.protocol || own.protocol === 'https:');
      if (!isOwn) return ask(provider, next.href, {}, true);
      if (next.protocol !== own.protocol) next.protocol = own.protocol;
      const { auth, tokenParam = '' } = provider;
      const lacksToken = auth === 'query' && !next.search.includes(`${tokenParam}=`);
      return ask(provider, withQuery(next.href, lacksToken ? queryOf([[tokenParam, feed.secret]]) : ''), await credential(feed, provider));
    },
  };
}

function read(said: string, otherwise: string): Fields {
  try {
    return Object(JSON.parse(said)) as Fields;
  } catch {
    throw new Error(otherwise);
  }
}
