import { _domainBrand } from '#core/shared/domain.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { smallInPlace } from '#core/shared/searched.ts';
import { accountOfDomain, _domainFromEmail } from '../../shared/domain-from-email.ts';
import { _mailAcctSide, type Side } from '../../shared/mailbox-side.ts';
import type { MailRow } from '../../shared/message.ts';
import { _deriveOrg } from '../../shared/own-mail.ts';
import type { CompanyMaps } from './company-maps.ts';
import { contactAt, isOwnSide, type ContactEntry, type MailContext } from './context.ts';
import { _hasWholeWord, _matchEmailCompany } from './match-company.ts';

export type Direction = 'in' | 'out';
export type Filed = MailRow & { addr?: string; mailClass?: string };

function addresses(lines: (string | string[] | undefined)[]): string[] {
  return [...new Set(lines.flatMap(_emailHeaderAddrs).map(({ email }) => email))];
}

/**
 * The contact of the other side who has an address, with their bucket. Who changed jobs may keep the old address beside the new
 * one: what came from there is the former firm's, where that is on file.
 */
export function contactBucket(address: string, context: MailContext): { id: string; contact: ContactEntry } | undefined {
  const { maps, ruleMap, ctByEmail } = context;
  const contact = isOwnSide(address, context) ? undefined : contactAt(address, context);
  const former = contact && !ctByEmail.has(address) && accountOfDomain(_domainFromEmail(address), ruleMap, maps.domainMap);
  const id = String(former || contact?.companyId || contact?.partnerId || '');
  return contact && maps.byId.has(id) ? { id, contact } : undefined;
}

/** The bucket of the first person of the other side who is a contact of one. */
export function _mailContactCompany(message: Filed, direction: Direction, context: MailContext): string {
  const { contactEmail, to, from, addr } = message;
  for (const address of addresses([contactEmail, direction === 'out' ? to : from, addr])) {
    const found = contactBucket(address, context);
    if (found) return found.id;
  }
  return '';
}

/** Of two records of one brand, one for each side of the wall, the one on the mailbox's side. */
export function _twinSidePick(id: string, address: string, { domainAll, domainSide }: CompanyMaps, side: Side | ''): string {
  if (!side) return id;
  const domain = _domainFromEmail(address);
  for (const site of new Set([domain, _domainBrand(domain).dom])) {
    const twins = domainAll.get(site) ?? [];
    const own = twins.length > 1 && twins.includes(id) ? domainSide.get(site)?.[side] : undefined;
    if (own) return own;
  }
  return id;
}

/** The company or partner a mail belongs to; empty when there is none. A customer comes before a partner. */
export function _mailResolveCompany(message: Filed, direction: Direction, context: MailContext): string {
  if (message.companyId) return String(message.companyId);
  return _mailContactCompany(message, direction, context) || byParticipants(message, direction, context);
}

/** The words of a subject that may name whose a mail is. Strangers who write to a firm name that firm. */
export function subjectOf({ mailClass, subject = '' }: Filed, { cfg, maps, ownDoms }: MailContext): string {
  // A newsletter has many words in its subject, and names firms that it has nothing to do with.
  if (mailClass === 'bulk') return '';
  const own = [...ownDoms].flatMap((domain) => maps.domainAll.get(domain) ?? []).map((id) => maps.byId.get(id)?.name ?? '');
  return [_deriveOrg(cfg).orgName, ...own]
    .filter((name) => _hasWholeWord(smallInPlace(subject), name.toLowerCase()))
    .reduce((rest, name) => rest.replace(new RegExp(RegExp.escape(name), 'giu'), ' '), subject);
}

function byParticipants(message: Filed, direction: Direction, context: MailContext): string {
  const { cfg, maps, ruleMap, ownDoms } = context;
  const { contactEmail, from, to, cc } = message;
  const subject = subjectOf(message, context);
  const side = _mailAcctSide(message, direction, cfg);
  // A rule may outlive its company.
  const taught = { get: (domain: string) => [ruleMap.get(domain) ?? ''].find((id) => maps.byId.has(id)) };
  let partner = '';
  for (const address of addresses(direction === 'out' ? [contactEmail, to, cc, from] : [contactEmail, from, to, cc])) {
    // A colleague writes to a customer's private address, with a copy to the user.
    const matched =
      contactBucket(address, context)?.id || _matchEmailCompany(address, subject, taught, maps.domainMap, maps.nameList, ownDoms);
    const id = matched && _twinSidePick(matched, address, maps, side);
    if (id && !maps.byId.get(id)?.isPartner) return id;
    partner ||= id;
  }
  return partner;
}
