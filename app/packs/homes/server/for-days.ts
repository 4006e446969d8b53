import type { App } from '#core/server/app.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { market, type ForDays } from './door.ts';
import { knownHomes } from './matching/known-homes.ts';
import { _bpGood, searches } from './matching/searches.ts';
import { _bpCover, photosOf } from './zones/photos.ts';
import { _sdAgentCard, _sdZoneLinkFor, _zevirFnCall } from './zones/zone-records.ts';

/** What the days of showings take of the homes. */
export function makeForDays(app: App): ForDays {
  return {
    async search(text, most) {
      const words = text.toLowerCase().split(/\s+/).filter(Boolean);
      const { homes } = await app.use(market)();
      const found: string[] = [];
      for (const { id, address, town, listing, property } of homes) {
        if (found.length >= most) break;
        const line = [address, town, firstText(listing, 'name', 'mlsNumber'), firstText(property ?? {}, 'zip', 'subdivision')]
          .join(' ')
          .toLowerCase();
        if (words.every((word) => line.includes(word))) found.push(id);
      }
      return found;
    },
    async fits(need, contactIds) {
      const { rows } = await app.use(searches)._bnMatches(need);
      const known = await Promise.all(contactIds.map((id) => knownHomes(app, id)));
      return _bpGood(rows).flatMap(({ id }) => (known.some((of) => of.has(id)) ? [] : id));
    },
    cover: (type, id) => _bpCover(app, type, id),
    photos: (type, id) => photosOf(app, type, id),
    zoneLink: (contactId) => _sdZoneLinkFor(app, contactId),
    agentCard: () => _sdAgentCard(app),
    askService: (path, body) => _zevirFnCall(app, app.loadConfig(), path, body),
  };
}
