/** Contacts without an account are matched to one by the company they name and by their work address. Nothing is guessed: exactly one must fit. */
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import { counted } from '#core/shared/counted.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { Book, Match, OrphanRun } from './door.ts';

type Row = Book['contacts'][number];
interface Lookups {
  byName: LargeMap<Row[]>;
  bySite: LargeMap<Row[]>;
}

const accountName = (account: object): string => firstText(account, 'name', 'companyName');
const companyText = (contact: Row): string => firstText(contact, 'company', 'companyName');
const isLinked = (contact: object): boolean => firstText(contact, 'companyId', 'partnerId') !== '';

export function siteDomain(record: object): string {
  return ownDomain(firstText(record, 'companyUrl', 'url', 'website', 'domain'));
}

function workDomain(contact: Row): string {
  const domain = _domainFromEmail(firstText(contact, 'email'));
  return isFreeMail(domain) ? '' : domain;
}

/** To put every name of a large book in its compared form takes a second, so the last accounts keep theirs. */
const indexed = new WeakMap<readonly Row[], Promise<Lookups>>();
export function index(accounts: readonly Row[]): Promise<Lookups> {
  const known = indexed.get(accounts) ?? makeIndex(accounts);
  indexed.set(accounts, known);
  return known;
}

async function makeIndex(accounts: readonly Row[]): Promise<Lookups> {
  const lookups: Lookups = { byName: new LargeMap(), bySite: new LargeMap() };
  const file = (under: LargeMap<Row[]>, key: string, account: Row): void => {
    if (key && !under.get(key)?.push(account)) under.set(key, [account]);
  };
  await eachInSteps(accounts, (account) => {
    file(lookups.byName, _coNameCanon(accountName(account)), account);
    file(lookups.bySite, siteDomain(account), account);
  });
  return lookups;
}

function candidates(contact: Row, { byName, bySite }: Lookups): { named: Row[]; atSite: Row[] } {
  return { named: byName.get(_coNameCanon(companyText(contact))) ?? [], atSite: bySite.get(workDomain(contact)) ?? [] };
}
const only = (accounts: readonly Row[]): Row | undefined => (accounts.length === 1 ? accounts[0] : undefined);

/** The one account that fits, or why there is none. */
function accountFor(contact: Row, lookups: Lookups): { account: Row; how: Match['how'] } | string {
  const { named, atSite } = candidates(contact, lookups);
  const [name, domain] = [companyText(contact), workDomain(contact)];
  const how = named.length > 1 ? 'name+domain' : named.length ? 'name' : 'domain';
  const account = only({ name: named, domain: atSite, 'name+domain': named.filter((one) => atSite.includes(one)) }[how]);
  if (account) return { account, how };
  if (named[0]) return `${named.length} accounts are called "${accountName(named[0])}"`;
  if (atSite.length) return `${atSite.length} accounts share the site ${domain}`;
  if (name) return `no account on file named "${name}"`;
  return domain ? `no account on file with the site ${domain}` : 'no company and no work email on the contact';
}

export async function matchOrphans({ contacts, companies }: Book): Promise<OrphanRun> {
  const lookups = await index(companies);
  const run: OrphanRun = { orphans: 0, matches: [], unmatched: [], byCompany: new Map() };
  await eachInSteps(contacts, (contact) => {
    if (isLinked(contact)) return;
    run.orphans += 1;
    const person = { contactId: contact.id, name: displayName('contact', contact), email: firstText(contact, 'email') };
    const found = accountFor(contact, lookups);
    if (typeof found === 'string') return void run.unmatched.push({ ...person, company: companyText(contact), why: found });
    const companyName = accountName(found.account);
    run.matches.push({ ...person, companyId: found.account.id, companyName, how: found.how });
    run.byCompany.set(companyName, (run.byCompany.get(companyName) ?? 0) + 1);
  });
  return run;
}

export async function contactCounts({ contacts, companies }: Book): Promise<LargeMap<number>> {
  const lookups = await index(companies);
  const counts = new LargeMap<number>();
  await eachInSteps(contacts, (contact) => {
    const { named = [], atSite = [] } = isLinked(contact) ? {} : candidates(contact, lookups);
    const id = firstText(contact, 'companyId') || (only(named) ?? only(atSite))?.id;
    if (id) counts.set(id, (counts.get(id) ?? 0) + 1);
  });
  return counts;
}

/** Somebody who was spoken for since the preview is left alone. */
export async function applyMatches(store: Store, matches: readonly Match[], { by = 'orphans' }: { by?: string } = {}): Promise<number> {
  let linked = 0;
  for (const { contactId, companyId } of matches) {
    await pause();
    const [contact, account] = [store.get('contact', contactId), store.get('company', companyId)];
    if (!contact || !account || isLinked(contact)) continue;
    const fields = { companyId, company: contact.company || accountName(account), companyLinkedBy: by };
    if (!(await store.patch('contact', contactId, fields).catch(() => null))) continue;
    linked += 1;
    await store.link(companyId, contactId).catch(() => {});
  }
  return linked;
}

const mostNamed = 8;
const mostFirst = (counts: Iterable<readonly [string, number]>): (readonly [string, number])[] =>
  [...counts].toSorted(([, a], [, b]) => b - a);

export function describe({ orphans, matches, unmatched, byCompany }: OrphanRun, limit = 15): string {
  const accounts = mostFirst(byCompany).map(([name, count]) => `${name} (${count})`);
  const grouped = Map.groupBy(unmatched, ({ why }) => why.replace(/".*"/, '…').replace(/the site .*/, 'the site …'));
  const reasons = mostFirst([...grouped].map(([why, people]) => [why, people.length] as const)).map(([why, count]) => `${count} × ${why}`);
  const naming = unmatched.filter(({ company }) => company);
  const lines = [
    `${counted(orphans, 'contact')} with no account link: ${matches.length} can be linked by name or mail domain, ${unmatched.length} cannot.`,
    matches.length > 0 && `Would link to: ${accounts.slice(0, mostNamed).join(', ')}${accounts.length > mostNamed ? ', …' : ''}.`,
    ...matches.slice(0, limit).map(({ name, companyName, how }) => `  ${name} → ${companyName} (${how})`),
    matches.length > limit && `  … and ${matches.length - limit} more`,
    unmatched.length > 0 && `Cannot be linked: ${reasons.join('; ')}.`,
    ...naming.slice(0, limit).map(({ name, company }) => `  ${name} says "${company}"`),
    naming.length > limit && '  …',
  ];
  return lines.filter(Boolean).join('\n');
}

export async function readBook(store: Store): Promise<Book> {
  return {
    contacts: await store.findLiteSoon('contact', ['name', 'email', 'company', 'companyId', 'partnerId']),
    companies: await store.findLiteSoon('company', ['companyName', 'name', 'companyUrl', 'url']),
  };
}
