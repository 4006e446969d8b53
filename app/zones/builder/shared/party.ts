import { route, type Route } from '#core/shared/route.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import type { ZoneKey } from './routes.ts';

/** Whose card an about block is: the seller's own company, the record's account, or a partner by its id. */
export const [mine, theirs] = ['mine', 'theirs'];

/** What the records tell of one party; a text is empty where they don't. */
export interface Party {
  name: string;
  tagline: string;
  blurb: string;
  site: string;
  location: string;
  logo: string;
  examples: BlockRow[];
}
export const readParty: Route<Pick<ZoneKey, 'entityType' | 'entityId'> & { party?: string }, { ok: true } & Party> = route(
  'GET',
  '/api/room/party',
);
