import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _siteNorm, hasWords, partsOf, sameWords, wordsOf } from '../shared/address-key.ts';
import { market, type ForDays, type Home } from './door.ts';
import { knownHomes } from './matching/known-homes.ts';
import { _bpGood, searches } from './matching/searches.ts';
import { _bpCover, photosOf } from './zones/photos.ts';
import { _sdAgentCard, _sdZoneLinkFor, _zevirFnCall } from './zones/zone-records.ts';

/** What the days of showings take of the homes. */
export function makeForDays(app: App): ForDays {
  const lines = new WeakMap<Home, string>();
  /** All by which a home is asked for. */
  function lineOf(home: Home): string {
    const { address, town, listing, property } = home;
    const known = lines.get(home);
    if (known) return known;
    const said = [
      firstText(listing, 'name'),
      phrase('MLS ', firstText(listing, 'mlsNumber')),
      firstText(property ?? {}, 'zip'),
      firstText(property ?? {}, 'subdivision'),
    ];
    const whole = [address, town, ...said].join(' ');
    const line = `${_siteNorm(whole)} ${sameWords(whole)}`;
    lines.set(home, line);
    return line;
  }

  return {
    async search(text, most) {
      // Pasted, with its town, state and zip behind it.
      const { street, city } = partsOf(text);
      const words = wordsOf(`${street} ${city}`);
      const { homes } = await app.use(market)();
      const found: string[] = [];
      await eachInSteps(homes, (home) => {
        if (found.length < most && hasWords(lineOf(home), words)) found.push(home.id);
      });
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
