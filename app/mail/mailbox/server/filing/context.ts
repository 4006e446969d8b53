import { hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { isTouched, keptBy, keptInStep, watchFields, type Follower } from '#core/server/perf/table-watch.ts';
import type { Lite, Store, Write } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { _domainFromEmail } from '../../shared/domain-from-email.ts';
import { isFreeMail } from '../../shared/free-mail.ts';
import { _deriveOrg, _ownMailDomains, _ownMailIdentity } from '../../shared/own-mail.ts';
import { companyMaps, type CompanyMaps } from './company-maps.ts';
import { partnerDomains } from './partner-domain.ts';
import { TextSum } from './text-sum.ts';

export const contactFields = ['email', 'altEmail', 'emailCandidates', 'companyId', 'partnerId'] as const;
export const partnerSites = ['url', 'companyUrl', 'website', 'domain', 'deletedAt'] as const;
export const ruleFields = ['domain', 'companyId'] as const;
export type ContactEntry = Lite<(typeof contactFields)[number]>;

/** What the company of a mail is told by; all readers share its maps, which follow each write. */
export interface MailContext {
  cfg: Config;
  maps: CompanyMaps;
  /** Companies that the user chose for a domain. */
  ruleMap: Map<string, string>;
  ownDoms: Set<string>;
  /** The user's own, in lower case. */
  ownAddresses: Set<string>;
  /** By address, in lower case. */
  ctByEmail: LargeMap<ContactEntry>;
  /** By any other address of theirs. */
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
  noteWrite(write: Write): void;
}

/** Whose address it is: the person who has it as their first comes before one who has it beside that. */
export function contactAt(
  address: string,
  { ctByEmail, ctByAltEmail }: Pick<MailContext, 'ctByEmail' | 'ctByAltEmail'>,
): ContactEntry | undefined {
  return ctByEmail.get(address) ?? ctByAltEmail.get(address);
}

/**
 * Whether an address is on the user's own side. Where the user's mailbox is at a free provider, customers have addresses there
 * too, so of these only the user's own are.
 */
export function isOwnSide(address: string, { ownDoms, ownAddresses }: Pick<MailContext, 'ownDoms' | 'ownAddresses'>): boolean {
  const domain = _domainFromEmail(address);
  return ownAddresses.has(address) || (ownDoms.has(domain) && !isFreeMail(domain));
}

/** Whether mail from this address is taken where strangers' is not: a contact's, and what users write to themselves. */
export function isNoStranger(address: string, context: Pick<MailContext, 'ctByEmail' | 'ctByAltEmail' | 'ownAddresses'>): boolean {
  return context.ownAddresses.has(address) || contactAt(address, context) !== undefined;
}

/** What of the configuration can move a mail, as one text. */
export function filingSettings(config: Config): string {
  return JSON.stringify([_ownMailIdentity(config).emails, [..._ownMailDomains(config)], config.modeAccounts, _deriveOrg(config).orgName]);
}

export function makeMailContexts(app: App): MailContexts {
  const { store } = app;
  const maps = keptInStep(app, 'mail matcher', ['company', 'partner'], () => companyMaps(store));
  const people = keptInStep(app, 'people of mail', ['contact'], () => peopleOfMail(store));
  const few = watchFields(store, { partner: partnerSites, email_rule: ruleFields });
  const taught = keptBy(app, 'rules of mail', few.version, async () => {
    const rules = store
      .getAll('email_rule')
      .flatMap(({ domain, companyId }) => (domain && companyId ? [[domain.toLowerCase(), companyId] as const] : []));
    const partnerDoms = partnerDomains(await store.findLiteSoon('partner', partnerSites));
    return { ruleMap: new Map(rules), partnerDoms, signature: JSON.stringify(rules) };
  });
  return {
    async accountContext(config) {
      const { ruleMap, partnerDoms } = await taught();
      return { maps: await maps.now(), ruleMap, partnerDoms, ownDoms: _ownMailDomains(config) };
    },
    async _mailCtxCached(cfg) {
      const [{ signature, ...rest }, accounts, { sum, ...addresses }] = [await taught(), await maps.now(), await people.now()];
      const _rsig = hash('sha1', [filingSettings(cfg), signature, accounts.sum, sum].join(' '));
      const ownAddresses = new Set(_ownMailIdentity(cfg).emails);
      return { ...rest, ...addresses, maps: accounts, ownDoms: _ownMailDomains(cfg), ownAddresses, cfg, _rsig };
    },
    noteWrite: (write) => [maps, people, few].forEach((part) => part.noteWrite(write)),
  };
}

/** A person's first address, or all others that they have. */
const addressesAs = {
  first: ({ email }: ContactEntry): string[] => [plainAddress(email)].filter(Boolean),
  other: (contact: ContactEntry): string[] => addressesHeld(contact).filter((address) => address !== plainAddress(contact.email)),
};

/** Who has an address, as their first or beside it: the first in the table, where several have it. */
class Holders {
  readonly first = new LargeMap<ContactEntry>();
  /** The ids of those after the first. */
  private readonly others = new Map<string, string[]>();
  private readonly as: keyof typeof addressesAs;
  private readonly sum: TextSum;
  constructor(as: keyof typeof addressesAs, sum: TextSum) {
    [this.as, this.sum] = [as, sum];
  }

  add(contact: ContactEntry): void {
    for (const address of addressesAs[this.as](contact)) {
      const others = this.others.get(address);
      if (!this.first.has(address)) this.place(address, contact);
      else if (others) others.push(contact.id);
      else this.others.set(address, [contact.id]);
    }
  }
  /** Takes in what became of a contact. `read` gives some of them as they stand, in the order of their table. */
  follow({ action, record, previous }: Write, now: ContactEntry | undefined, read: (ids: string[]) => ContactEntry[]): void {
    const addressesOf = addressesAs[this.as];
    for (const address of new Set([previous ?? record, record].flatMap(addressesOf))) {
      const before = this.first.get(address);
      const held = before ? [before.id, ...(this.others.get(address) ?? [])] : [];
      let ids = held.filter((id) => id !== record.id);
      if (now && addressesOf(now).includes(address)) {
        if (held.includes(now.id)) ids = held;
        else ids.push(now.id);
        // A new contact is the last of its table.
        if (ids.length > held.length && held.length && action === 'update') ids = read(ids).map(({ id }) => id);
      }
      const [first, ...others] = ids;
      this.place(address, first === record.id ? now : first === before?.id ? before : read(first ? [first] : [])[0]);
      if (others.length) this.others.set(address, others);
      else this.others.delete(address);
    }
  }
  private place(address: string, contact: ContactEntry | undefined): void {
    const before = this.first.get(address);
    if (before) this.sum.add(this.lineOf(address, before), -1);
    if (contact) this.sum.add(this.lineOf(address, contact));
    // The list of addresses, most of them guesses, has done its work.
    if (contact) this.first.set(address, contact.emailCandidates ? { ...contact, emailCandidates: null } : contact);
    else this.first.delete(address);
  }
  private lineOf(address: string, { id, companyId, partnerId }: ContactEntry): string {
    return `${this.as}\t${address}\t${id}\t${companyId}\t${partnerId}`;
  }
}

function peopleOfMail(store: Store): Follower<Pick<MailContext, 'ctByEmail' | 'ctByAltEmail'> & { sum: TextSum }> {
  const sum = new TextSum();
  const [byEmail, byAltEmail] = [new Holders('first', sum), new Holders('other', sum)];
  const read = (ids: string[]): ContactEntry[] => store.findLiteIds('contact', contactFields, ids);
  return {
    async read() {
      await store.eachLite('contact', contactFields, (contact) => {
        byEmail.add(contact);
        byAltEmail.add(contact);
      });
      return { ctByEmail: byEmail.first, ctByAltEmail: byAltEmail.first, sum };
    },
    follow(write) {
      if (!isTouched(write, contactFields)) return;
      const [now] = read([write.record.id]);
      for (const holders of [byEmail, byAltEmail]) holders.follow(write, now, read);
    },
  };
}
