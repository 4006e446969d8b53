import { createHash, type Hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite, Store } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { _ownMailDomains, _ownMailIdentity } from '../../shared/own-mail.ts';
import { makeCompanyMaps, type CompanyMaps } from './company-maps.ts';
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

export interface MailContexts {
  _mailCtxCached(config: Config): Promise<MailContext>;
  forget(): void;
}

/** Whose address it is: the person who has it as their first comes before one who has it as their second. */
export function contactAt(
  address: string,
  { ctByEmail, ctByAltEmail }: Pick<MailContext, 'ctByEmail' | 'ctByAltEmail'>,
): ContactEntry | undefined {
  return ctByEmail.get(address) ?? ctByAltEmail.get(address);
}

const keptForMs = 30_000;
const readFrom = ['company', 'partner', 'contact', 'email_rule'] as const;

/** What of the configuration can move a mail, as one text. */
export function filingSettings(config: Config): string {
  return JSON.stringify([_ownMailIdentity(config).emails, [..._ownMailDomains(config)], config.modeAccounts]);
}

export function makeMailContexts({ store, use, now }: Pick<App, 'store' | 'use' | 'now'>): MailContexts {
  let kept: { at: number; stamp: string; context: Promise<MailContext> } | undefined;
  use(memGuard).register('mail matcher', keptForMs, (maxAgeMs) => {
    if (kept && now() - kept.at >= maxAgeMs) kept = undefined;
  });
  return {
    async _mailCtxCached(config) {
      const stamp = [...readFrom.map((table) => store.tableVersion(table)), filingSettings(config)].join('.');
      if (!kept || kept.stamp !== stamp || now() - kept.at >= keptForMs) {
        kept = { at: now(), stamp, context: buildContext(store, config) };
        kept.context.catch(() => (kept = undefined));
      }
      const context = await kept.context;
      context.cfg = config;
      return context;
    },
    forget() {
      kept = undefined;
    },
  };
}

async function buildContext(store: Store, cfg: Config): Promise<MailContext> {
  const maps = await makeCompanyMaps(store);
  const rules = store
    .getAll('email_rule')
    .flatMap(({ domain, companyId }) => (domain && companyId ? [[domain.toLowerCase(), companyId] as const] : []));
  const ruleMap = new Map(rules);
  const ownDoms = _ownMailDomains(cfg);
  const [ctByEmail, ctByAltEmail] = await contactsByEmail(store);
  const partnerDoms = partnerDomains(await store.findLiteSoon('partner', ['url', 'companyUrl', 'website', 'domain', 'deletedAt']));
  const signature = createHash('sha1').update(JSON.stringify([[...ruleMap], filingSettings(cfg), [...maps.domainSide]]));
  await signCompanies(signature, maps);
  for (const byAddress of [ctByEmail, ctByAltEmail])
    await eachInSteps(byAddress, ([email, { id, companyId, partnerId }]) =>
      signature.update(`${email}\t${id}\t${companyId}\t${partnerId}\n`),
    );
  return { cfg, maps, ruleMap, ownDoms, ctByEmail, ctByAltEmail, partnerDoms, _rsig: signature.digest('hex') };
}

async function contactsByEmail(store: Store): Promise<[byEmail: LargeMap<ContactEntry>, byAltEmail: LargeMap<ContactEntry>]> {
  const [byEmail, byAltEmail] = [new LargeMap<ContactEntry>(), new LargeMap<ContactEntry>()];
  function keepFirst(contacts: LargeMap<ContactEntry>, address: string, contact: ContactEntry): void {
    if (address && !contacts.has(address)) contacts.set(address, contact);
  }
  await eachInSteps(await store.findLiteSoon('contact', contactFields), (contact) => {
    keepFirst(byEmail, plainAddress(contact.email), contact);
    keepFirst(byAltEmail, plainAddress(contact.altEmail), contact);
  });
  return [byEmail, byAltEmail];
}

async function signCompanies(signature: Hash, { byId, domainAll }: CompanyMaps): Promise<void> {
  await eachInSteps(byId, ([id, { name, isPartner }]) => signature.update(`${id}\t${name}\t${isPartner}\n`));
  await eachInSteps(domainAll, ([domain, ids]) => signature.update(`${domain}\t${ids.join()}\n`));
}
