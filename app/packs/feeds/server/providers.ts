import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { FeedProvider } from '../shared/feeds.ts';

/** A service of listings, with what its credential needs. */
export interface Provider extends FeedProvider {
  /** For client credentials. */
  tokenUrl?: string;
  scope?: string;
  /** Which header carries the key. */
  header?: string;
  /** Which query parameter carries the token. */
  tokenParam?: string;
}

export function providersOf(config: Config): Provider[] {
  const trestle = address(config, 'trestleUrl');
  return [
    { id: 'reso', label: 'RESO Web API', style: 'reso', auth: 'bearer', base: '' },
    {
      id: 'bridge',
      label: 'Bridge',
      style: 'reso',
      auth: 'query',
      base: `${address(config, 'bridgeUrl')}/OData/{dataset}`,
      tokenParam: 'access_token',
    },
    { id: 'spark', label: 'Spark', style: 'reso', auth: 'bearer', base: `${address(config, 'sparkUrl')}/OData` },
    {
      id: 'trestle',
      label: 'Trestle',
      style: 'reso',
      auth: 'oauth2cc',
      base: `${trestle}/odata`,
      tokenUrl: `${trestle}/oidc/connect/token`,
      scope: 'api',
    },
    {
      id: 'repliers',
      label: 'Repliers',
      style: 'repliers',
      auth: 'apikey',
      base: address(config, 'repliersUrl'),
      header: 'REPLIERS-API-KEY',
    },
    { id: 'simplyrets', label: 'SimplyRETS', style: 'simplyrets', auth: 'basic', base: address(config, 'simplyRetsUrl') },
  ];
}
