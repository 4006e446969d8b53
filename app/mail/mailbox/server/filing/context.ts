import { createHash, hash, type Hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy, watchFields } from '#core/server/perf/table-watch.ts';
import type { Lite, Store, Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { _ownMailDomains, _ownMailIdentity } from '../../shared/own-mail.ts';
import { companyFields, makeCompanyMaps, type CompanyMaps } from './company-maps.ts';
import { partnerDomains } from './partner-domain.ts';

export const contactFields = ['email', 'altEmail', 'companyId', 'partnerId'] as const;
export type ContactEntry = Lite<(typeof contactFields)[number]>;

/** What the company of a mail is told by; shared by all readers until it is built anew. */
export interface MailContext {
  cfg: Config;
  maps: CompanyMaps;
  /** Companies that the user chose for a domain. */
  ruleMap: Map<string, string>;
  ownDoms: Set<string>;
  /** By address, in lower case. */
  ctByEmail: LargeMap<ContactEntry>;
  ctByAltEmail: LargeMap<ContactEntry>;
  /** The ids of partners by their domain. */
  partnerDoms: Map<string, string>;
  /** The same for two contexts that file every mail alike. */
  _rsig: string;
}

/** What tells the account of a domain. */
export type AccountContext = Pick<MailContext, 'maps' | 'ruleMap' | 'ownDoms' | 'partnerDoms'>;

export interface MailContexts {
  _mailCtxCached(config: Config): Promise<MailContext>;
  /** The same without the people, of whom a large book has many to read. */
  accountContext(config: Config): Promise<AccountContext>;
  forget(): void;
  noteWrite(write: Write): void;
}

/** Whose address it is: the person who has it as their first comes before one who has it as their second. */
export function contactAt(
  address: string,
  { ctByEmail, ctByAltEmail }: Pick<MailContext, 'ctByEmail' | 'ctByAltEmail'>,
): ContactEntry | undefined {
  return ctByEmail.get(address) ?? ctByAltEmail.get(address);
}

/** What of the configuration can move a mail, as one text. */
export function filingSettings(config: Config): string {
  return JSON.stringify([_ownMailIdentity(config).emails, [..._ownMailDomains(config)], config.modeAccounts]);
}

/** Each part is read again only after a write that could move a mail. */
export function makeMailContexts(app: App): MailContexts {
  const { store } = app;
  const watches = {
    accounts: watchFields(store, {
      company: companyFields,
      partner: [...companyFields, 'domain', 'deletedAt'],
      email_rule: ['domain', 'companyId'],
    }),
    people: watchFields(store, { contact: contactFields }),
  };
  let forgotten = 0;
  const versionOf = (part: keyof typeof watches): string => `${watches[part].version()}.${forgotten}`;
  const accounts = keptBy(
    app,
    'mail matcher',
    () => versionOf('accounts'),
    () => readAccounts(store),
  );
  const people = keptBy(
    app,
    'people of mail',
    () => versionOf('people'),
    () => readPeople(store),
  );
  let config: Config = {};
  const whole = keptBy(
    app,
    'mail context',
    () => [versionOf('accounts'), versionOf('people'), filingSettings(config)].join(' '),
    async (): Promise<MailContext> => {
      const [cfg, ofAccounts, ofPeople] = [config, await accounts(), await people()];
      const _rsig = hash('sha1', [filingSettings(cfg), ofAccounts.signature, ofPeople.signature].join(' '));
      return { ...ofAccounts, ...ofPeople, cfg, ownDoms: _ownMailDomains(cfg), _rsig };
    },
  );
  return {
    async _mailCtxCached(given) {
      config = given;
      const context = await whole();
      context.cfg = given;
      return context;
    },
    accountContext: async (given) => ({ ...(await accounts()), ownDoms: _ownMailDomains(given) }),
    forget: () => void (forgotten += 1),
    noteWrite: (write) => Object.values(watches).forEach((watch) => watch.noteWrite(write)),
  };
}

type Signed<Part> = Part & { signature: string };

async function readAccounts(store: Store): Promise<Signed<Omit<AccountContext, 'ownDoms'>>> {
  const maps = await makeCompanyMaps(store);
  const rules = store
    .getAll('email_rule')
    .flatMap(({ domain, companyId }) => (domain && companyId ? [[domain.toLowerCase(), companyId] as const] : []));
  const ruleMap = new Map(rules);
  const partnerDoms = partnerDomains(await store.findLiteSoon('partner', ['url', 'companyUrl', 'website', 'domain', 'deletedAt']));
  const signature = createHash('sha1').update(JSON.stringify([[...ruleMap], [...maps.domainSide]]));
  await signCompanies(signature, maps);
  return { maps, ruleMap, partnerDoms, signature: signature.digest('hex') };
}

async function readPeople(store: Store): Promise<Signed<Pick<MailContext, 'ctByEmail' | 'ctByAltEmail'>>> {
  const [ctByEmail, ctByAltEmail] = await contactsByEmail(store);
  const signature = createHash('sha1');
  for (const byAddress of [ctByEmail, ctByAltEmail])
    await eachInSteps(byAddress, ([email, { id, companyId, partnerId }]) =>
      signature.update(`${email}\t${id}\t${companyId}\t${partnerId}\n`),
    );
  return { ctByEmail, ctByAltEmail, signature: signature.digest('hex') };
}

async function contactsByEmail(store: Store): Promise<[byEmail: LargeMap<ContactEntry>, byAltEmail: LargeMap<ContactEntry>]> {
  const [byEmail, byAltEmail] = [new LargeMap<ContactEntry>(), new LargeMap<ContactEntry>()];
  function keepFirst(contacts: LargeMap<ContactEntry>, address: string, contact: ContactEntry): void {
    if (address && !contacts.has(address)) contacts.set(address, contact);
  }
  await store.eachLite('contact', contactFields, (contact) => {
    keepFirst(byEmail, plainAddress(contact.email), contact);
    keepFirst(byAltEmail, plainAddress(contact.altEmail), contact);
  });
  return [byEmail, byAltEmail];
}

async function signCompanies(signature: Hash, { byId, domainAll }: CompanyMaps): Promise<void> {
  await eachInSteps(byId, ([id, { name, isPartner }]) => signature.update(`${id}\t${name}\t${isPartner}\n`));
  await eachInSteps(domainAll, ([domain, ids]) => signature.update(`${domain}\t${ids.join()}\n`));
}
