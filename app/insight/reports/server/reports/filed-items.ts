import { eachInSteps } from '#core/server/pause.ts';
import { _cAddrs } from '#mail/mailbox/shared/inbox-lists.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';

export interface Item {
  id?: string;
  companyId?: string;
  contactId?: string;
}

/** Items of one kind by the account and by the person that they are filed under. */
export interface Filed<Kind> {
  byCompany: ReadonlyMap<string, Kind[]>;
  byContact: ReadonlyMap<string, Kind[]>;
}

export async function fileItems<Kind extends Item>(items: readonly Kind[]): Promise<Filed<Kind>> {
  return {
    byCompany: await groupInSteps(items, ({ companyId }) => companyId),
    byContact: await groupInSteps(items, ({ contactId }) => contactId),
  };
}

/** Items without a key are left out. */
export async function groupInSteps<Kind>(
  items: readonly Kind[],
  keyOf: (item: Kind) => string | null | undefined,
): Promise<Map<string, Kind[]>> {
  const groups = new Map<string, Kind[]>();
  await eachInSteps(items, (item) => {
    const key = keyOf(item);
    if (!key) return;
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  });
  return groups;
}

/** The items filed under an account or one of its people, each once. */
export function _gather<Kind extends Item>(
  { byCompany, byContact }: Filed<Kind>,
  companyId: string,
  contactIds: readonly string[],
): Kind[] {
  const found = [...(byCompany.get(companyId) ?? [])];
  for (const id of contactIds) found.push(...(byContact.get(id) ?? []));
  return once(found, ({ id }) => id);
}

/** An account's mails: those filed with it, and those that went to or came from its domain. */
export function _coSends<Kind extends Item>(
  filed: Filed<Kind>,
  byDomain: ReadonlyMap<string, Kind[]>,
  company: { id: string; domain: string },
  contactIds: readonly string[],
): Kind[] {
  return once([..._gather(filed, company.id, contactIds), ...(byDomain.get(company.domain) ?? [])], ({ id }) => id);
}

/** Items without a key are all taken. */
export function once<Kind>(items: Kind[], keyOf: (item: Kind) => unknown): Kind[] {
  if (items.length < 2) return items;
  const seen = new Set<unknown>();
  return items.filter((item) => {
    const key = keyOf(item);
    if (key && seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

export interface MailItem extends Item {
  /** `inbound` for a mail that came in; mails of the sync say so in `dir`. */
  direction?: string;
  dir?: string;
  to?: string | string[];
  from?: string;
  contactEmail?: string;
  addr?: string;
  email?: string;
  /** The mailbox that it left from or came to. */
  accountEmail?: string;
}

export function isInbound({ direction, dir }: MailItem): boolean {
  return /^in(bound)?$/i.test(direction || dir || '');
}

/** The domain of who wrote the mail to the user, or was written to. */
export function _otherDomain(mail: MailItem): string {
  return _domainFromEmail((isInbound(mail) ? mail.from : mail.to) || mail.contactEmail);
}

/** Who manages an account: the one named on it, else the one whom most of its people name. */
export function _resolveNam(own: unknown, ofContacts: readonly unknown[]): string {
  const name = String(own ?? '').trim();
  if (name) return name;
  const named = Map.groupBy(ofContacts.map((nam) => String(nam ?? '').trim()).filter(Boolean), (nam) => nam);
  return [...named.values()].reduce((most, group) => (group.length > most.length ? group : most), [])[0] ?? '';
}

/** Mails by each address on the other side: one to three people is in the list of each. */
export async function groupByAddress<Kind extends MailItem>(mails: readonly Kind[]): Promise<Map<string, Kind[]>> {
  const groups = new Map<string, Kind[]>();
  await eachInSteps(mails, (mail) => {
    for (const address of otherAddresses(mail)) {
      const group = groups.get(address);
      if (group) group.push(mail);
      else groups.set(address, [mail]);
    }
  });
  return groups;
}

function otherAddresses(mail: MailItem): Set<string> {
  const { email, contactEmail, addr, from, to } = mail;
  const lines = [isInbound(mail) ? from : to, email, contactEmail, addr].flat().join(' ').toLowerCase();
  return new Set(lines.match(/[^\s<>,;"]+@[^\s<>,;"]+/g));
}

/** Mails as accounts and people are asked for theirs. */
export interface ArrangedMails {
  filed: Filed<MailItem>;
  byDomain: ReadonlyMap<string, MailItem[]>;
  byAddress: ReadonlyMap<string, MailItem[]>;
}
export async function arrangeMails(mails: readonly MailItem[]): Promise<ArrangedMails> {
  return { filed: await fileItems(mails), byDomain: await groupInSteps(mails, _otherDomain), byAddress: await groupByAddress(mails) };
}

export type Addressed = Parameters<typeof _cAddrs>[0] & { id: string };

/** The mails with some people, and with their company where it is given. Who came on file after a first exchange is stamped on none of its mails. */
export function mailsWith(
  { filed, byDomain, byAddress }: ArrangedMails,
  people: readonly Addressed[],
  company?: { id: string; domain: string },
): MailItem[] {
  const ids = people.map(({ id }) => id);
  const stamped = company ? _coSends(filed, byDomain, company, ids) : _gather(filed, '', ids);
  const addressed = people.flatMap(_cAddrs).flatMap((address) => byAddress.get(address) ?? []);
  return once([...stamped, ...addressed], ({ id }) => id);
}
