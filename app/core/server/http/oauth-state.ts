import { randomBytes } from 'node:crypto';
import type { App } from '../app.ts';
import { service, type Service } from '../feature.ts';
import type { Reply } from '../reply.ts';
import { plainPage } from './plain-page.ts';

const ttlMs = 10 * 60_000;
const mostLive = 50;

/**
 * Ties the return from a sign-in page to the request that this install made, so that no other page can bind it to an
 * account of its own choosing. The browser comes back without a launch key: a callback's route admits everyone, and
 * answers `REFUSED_HTML` unless `consume` accepts.
 */
export interface OauthState {
  mint(provider: string): string;
  /** True once, for a live state that was minted for this provider. */
  consume(provider: string, state: string): boolean;
  /** The address with a new state among its parameters. */
  withState(url: string, provider: string): string;
  size(): number;
}
export const oauthState: Service<OauthState> = service('sign-in states');

export const REFUSED_HTML: Reply = plainPage(
  403,
  'This sign-in did not start in zovira',
  'Open zovira and press Connect again; the link is good for ten minutes and once.',
);

export function makeOauthState(app: Pick<App, 'now'>): OauthState {
  const live = new Map<string, { provider: string; at: number }>();
  const sweep = (): void => {
    for (const [state, { at }] of live) if (app.now() - at > ttlMs) live.delete(state);
  };
  const mint = (provider: string): string => {
    sweep();
    const state = randomBytes(24).toString('base64url');
    live.set(state, { provider, at: app.now() });
    if (live.size > mostLive) live.delete(live.keys().next().value!);
    return state;
  };
  return {
    mint,
    consume(provider, state) {
      sweep();
      return live.get(state)?.provider === provider && live.delete(state);
    },
    withState: (url, provider) => `${url}${url.includes('?') ? '&' : '?'}state=${mint(provider)}`,
    size: () => live.size,
  };
}
