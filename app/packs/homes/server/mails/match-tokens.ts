/** The homes that fit a buyer's saved searches, for the tokens of any template that is sent to them. */
import type { App } from '#core/server/app.ts';
import type { PersonTokens } from '#mail/templates/server/door.ts';
import type { Fit } from '../../shared/home-records.ts';
import { market } from '../door.ts';
import { knownHomes } from '../matching/known-homes.ts';
import { _bpGood, isSearching, searches } from '../matching/searches.ts';
import { homeBlock, zoneOf } from './homes-mail.ts';
import { _mqLead, zoneLine } from './matches-mail.ts';
import { sentHomes } from './sent-homes.ts';

/** More of them no mail program shows whole. */
const mostHomes = 20;

async function valuesFor(contactId: string, app: App): ReturnType<PersonTokens['valuesFor']> {
  const { _bnNeedsForContact, _bnMatches } = app.use(searches);
  const needs = (await _bnNeedsForContact(contactId)).filter(isSearching);
  if (!needs.length) return undefined;
  const found = (await Promise.all(needs.map((need) => _bnMatches(need)))).flatMap(({ rows }) => rows);
  // A home that two searches find counts once, by the one that it fits better.
  const best = found.toSorted((a, b) => b.score - a.score);
  const rows = best.filter(({ id }, at) => best.findIndex((row) => row.id === id) === at);
  const [had, known] = [app.use(sentHomes)._mqSentMap().get(contactId), await knownHomes(app, contactId)];
  const fresh = _bpGood(rows)
    .filter(({ id }) => !had?.has(id) && !known.has(id))
    .slice(0, mostHomes);

  const { byId } = await app.use(market)();
  const zoneUrl = zoneOf(app, contactId);
  const blocks = (of: typeof rows): string =>
    of
      .slice(0, mostHomes)
      .flatMap(({ id, why }) => {
        const home = byId.get(id);
        return home ? homeBlock(home, why, zoneUrl) : [];
      })
      .join('');
  const fitting = (band: Fit): string => blocks(rows.filter(({ fit }) => fit === band));
  return {
    html: {
      homes: blocks(fresh),
      high_fits: fitting('high'),
      mid_fits: fitting('mid'),
      low_fits: fitting('low'),
      all_fits: blocks(rows),
      count: String(fresh.length),
      homeword: fresh.length === 1 ? 'home' : 'homes',
      intro: fresh.length ? _mqLead(fresh.length) : '',
      zone: zoneLine(zoneUrl),
    },
    homes: fresh.map(({ id }) => id),
  };
}

export const matchTokens: PersonTokens = {
  names: ['homes', 'high_fits', 'mid_fits', 'low_fits', 'all_fits', 'count', 'homeword', 'intro', 'zone'],
  valuesFor,
};
