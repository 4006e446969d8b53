/** The mail that no account has, by sender and by company, each with the account that it looks like. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { type Brands, brandsOf, squashed, squashedNames } from '#mail/filing/server/door.ts';
import { inboxLists } from '#mail/mailbox/server/door.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { type CompanyGroup, mailToFile, type SenderGroup, type Suggestion, tagDomain, type ToFile } from '../shared/to-file.ts';
import { domainOf, nameFromLocal } from '../shared/turns/names.ts';
import { teachDomain } from './filing.ts';
import { accountAt, filingContext, waitsToBeFiled } from './lists.ts';
import { noAccount } from './mail.ts';

type Account = { id: string; name: string };
const leastName = 4;
export const accountBrands: Service<() => Promise<Brands<Account>>> = service('accounts by their squashed name');

export function makeAccountBrands(app: App): () => Promise<Brands<Account>> {
  const version = (): string => `${app.store.tableVersion('company')} ${app.store.tableVersion('partner')}`;
  return keptBy(app, 'accounts by name', version, async () => {
    const named: [string, Account][] = [];
    await eachInSteps((await filingContext(app)).maps.byId, ([id, { name }]) => {
      for (const word of squashedNames(name)) named.push([word, { id, name }]);
    });
    return brandsOf(named, leastName);
  });
}

/** Groups the unplaced mail by the other party's address, in the order in which they come: the newest first. */
async function groupSenders(app: App, acct: string | undefined): Promise<SenderGroup[]> {
  const waits = waitsToBeFiled(app);
  const groups = new Map<string, SenderGroup>();
  await eachInSteps(await app.use(inboxLists).mails(acct), (mail: IndexedMail) => {
    const { id, addr, who, dir, subject, at } = mail;
    if (!waits(mail)) return;
    const known = groups.get(addr);
    const group: SenderGroup = known ?? { addr, name: '', ids: [], latest: { id, subject, at }, got: 0, sent: 0 };
    if (!known) groups.set(addr, group);
    group.name ||= _emailHeaderAddrs(who).find(({ email }) => email === addr)?.name ?? '';
    group.ids.push(id);
    group[dir === 'in' ? 'got' : 'sent'] += 1;
  });
  const all = [...groups.values()];
  for (const group of all) group.name ||= nameFromLocal(group.addr);
  return all;
}

/** An account whose name is the domain's own word, or nearly: `riverstone.example` looks like River Stone Group. */
function byName(domain: string, brands: Brands<Account>): Suggestion | null {
  const stem = squashed(_domainBrand(domain).dom.split('.')[0]);
  if (stem.length < leastName) return null;
  const found = [...brands.shorter(stem), ...brands.longer(stem)];
  const distance = ({ key }: { key: string }): number => Math.abs(key.length - stem.length);
  const [best] = found.toSorted((a, b) => distance(a) - distance(b));
  return best ? { ...best.value, why: `Its name matches ${domain}` } : null;
}

async function toFile(app: App, acct: string | undefined): Promise<ToFile> {
  const [senders, context, brands] = [await groupSenders(app, acct), await filingContext(app), await app.use(accountBrands)()];
  const companies = new Map<string, CompanyGroup>();
  const people: SenderGroup[] = [];
  await eachInSteps(senders, (sender) => {
    const domain = domainOf(sender.addr);
    const { dom, brand: title } = _domainBrand(domain);
    if (isFreeMail(domain) || isFreeMail(dom)) return void people.push(sender);
    const group = companies.get(dom) ?? { dom, title: title || dom, senders: [], count: 0, latest: '', sg: null };
    companies.set(dom, group);
    group.senders.push(sender);
    group.count += sender.ids.length;
    if (sender.latest.at > group.latest) group.latest = sender.latest.at;
    const id = group.sg ? '' : accountAt(context, domain);
    if (id) group.sg = { id, name: context.maps.byId.get(id)?.name || domain, why: 'Same email domain' };
  });
  await eachInSteps(companies.values(), (group) => void (group.sg ??= byName(group.dom, brands)));
  const inOrder = [...companies.values()].sort((a, b) => b.count - a.count || b.latest.localeCompare(a.latest));
  return { ok: true, companies: inOrder, people };
}

export const toFileRoutes: Answered[] = [
  answer(mailToFile, { acct: z.string().optional() }, ({ acct }, app) => toFile(app, acct)),
  answer(tagDomain, { domain: z.string(), companyId: z.string() }, async (sent, app) => {
    const domain = sent.domain.trim().toLowerCase();
    const account = accountWith(app.store, sent.companyId);
    if (!account) return noAccount();
    if (domain.indexOf('.') < 1 || isFreeMail(domain)) return refuse(400, 'Mail from this domain can’t be filed under one account.');
    return { ok: true, filed: await teachDomain(app, domain, sent.companyId, account.type === 'partner') };
  }),
];
