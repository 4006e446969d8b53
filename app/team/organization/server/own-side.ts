// Tells the user's own people from everyone else: why somebody who is named with an account is no customer.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { domainName } from '#core/shared/domain.ts';
import { ownName } from '#core/shared/self.ts';
import { nameKey } from '#book/contacts/shared/name-key.ts';
import { wholeNameKey } from '#book/contacts/shared/same-person.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { teamOf } from '../shared/account-team.ts';
import type { OwnRoster, OwnSide } from './door.ts';
import { rosterOf } from './people.ts';

const keptMs = 300_000;
const shortestWord = 3;
const wordsOf = (key: string): string[] => key.split(' ').filter(Boolean);
/** "Dr. Eva König", "König, Eva" and "Eva König, MBA" are one person. */
const keyOf = (name: string): string => nameKey(wholeNameKey(name) || name);

/** Where anybody can have an address, a shared domain makes nobody a colleague. */
function domainsOf(addresses: readonly unknown[]): string[] {
  return addresses.map((address) => _domainFromEmail(String(address ?? ''))).filter((domain) => domain && !isFreeMail(domain));
}

async function gather(app: App, config: Config, roster: OwnRoster): Promise<void> {
  const add = (name: string): void => {
    const words = wordsOf(keyOf(name));
    const [first = '', last = ''] = [words[0], words.at(-1)];
    if (words.length < 2) return;
    roster.names.add(words.join(' '));
    roster.byFirst.set(first, [...new Set([...(roster.byFirst.get(first) ?? []), last])]);
  };
  const { fromEmail, userEmail, callerEmail, gmailEmail, companyName = '', orgName = '' } = config as Config & Record<string, string>;
  const own = [..._ownMailDomains(config)].filter((domain) => !isFreeMail(domain));
  for (const domain of [...domainsOf([fromEmail, userEmail, callerEmail, gmailEmail]), ...own]) roster.doms.add(domain.toLowerCase());
  const words = [companyName, orgName, ...[...roster.doms].map(domainName)].map(nameKey);
  for (const word of words) if (word.length >= shortestWord) roster.orgWords.add(word);
  add(ownName(config) || firstText(config, 'fromName'));
  for (const { name } of (await rosterOf(app)).people) add(name);
  for (const table of ['contact', 'lead'] as const) {
    await eachInSteps(await app.store.findLiteSoon(table, ['email', 'name', 'firstName', 'lastName']), (person) => {
      if (roster.doms.has(_domainFromEmail(String(person.email ?? '')))) add(personName(person) || String(person.name ?? ''));
    });
  }
}

export function makeOwnSide(app: App): OwnSide {
  let kept: { at: number; roster: Promise<OwnRoster> } | undefined;

  async function build(config: Config): Promise<OwnRoster> {
    const roster: OwnRoster = { names: new Set(), byFirst: new Map(), orgWords: new Set(), doms: new Set() };
    await gather(app, config, roster).catch((error) => app.log(`[organization] the own people are known in part: ${error}`));
    return roster;
  }
  return {
    _zvOwnRoster(config) {
      if (!kept || app.now() - kept.at >= keptMs) kept = { at: app.now(), roster: build(config) };
      return kept.roster;
    },
    _zvInternalMatcher,
  };
}

export const _zvInternalMatcher: OwnSide['_zvInternalMatcher'] = (company, config, roster) => {
  const team = teamOf(company.accountTeam);
  const addresses = new Set(team.map(({ email = '' }) => email.trim().toLowerCase()).filter(Boolean));
  const named = team.filter(({ name }) => nameKey(name ?? ''));
  const keys = new Set(named.map(({ name }) => keyOf(name ?? '')));
  const { fromEmail, userEmail, callerEmail } = config as Config & Record<string, string>;
  const own = new Set(domainsOf([fromEmail, userEmail, callerEmail]));
  return {
    names: named.map(({ name, email }) => name || email || ''),
    reason(first, last, address) {
      const [email, whole, lastKey] = [address.trim().toLowerCase(), keyOf(`${first} ${last}`), nameKey(last)];
      const domain = _domainFromEmail(email);
      if (email && addresses.has(email)) return 'on your account team';
      if (domain && own.has(domain)) return 'at your own organization';
      if (whole.includes(' ') && keys.has(whole)) return 'on your account team';
      if (!roster) return '';
      if (domain && roster.doms.has(domain)) return 'at your own organization';
      if (roster.names.has(whole)) return 'on your own team';
      // A surname alone is a guess, and whoever has an address at another company works there.
      if (domain && !isFreeMail(domain)) return '';
      if (lastKey && roster.orgWords.has(lastKey)) return `from your own organization (named as "${first} ${last}")`;
      const known = roster.byFirst.get(wordsOf(whole)[0] ?? '') ?? [];
      const isCut = lastKey.length >= 2 && known.some((one) => one !== lastKey && one.startsWith(lastKey));
      return isCut ? 'a colleague, by a surname cut short' : '';
    },
  };
};
