/** What the loaders do with every answer, and how a row writes a time and names a firm. */
import { _domainBrand } from '#core/shared/domain.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import type { Identities } from '../../shared/routes.ts';
import { inbox } from '../state.ts';

/** A domain may have lost its account since it was last told of. */
function takeAccounts(held: Record<string, string>, told: Record<string, string>): void {
  Object.assign(held, told);
  for (const [domain, account] of Object.entries(told)) if (!account) delete held[domain];
}

/** An answer names the domains of its own mail alone, so what earlier ones told of others stays. */
export function takeIdentities({ meEmails, meDomains, domainCompany, domainCompanyId, companyParents, lastSent }: Identities): void {
  inbox._inboxMeEmails = meEmails;
  inbox._inboxMeDomains = meDomains;
  takeAccounts(inbox._inboxDomainCompany, domainCompany);
  takeAccounts(inbox._inboxDomainCompanyId, domainCompanyId);
  Object.assign(inbox._inboxCompanyParents, companyParents);
  Object.assign(inbox._inboxLastSent, lastSent);
}

/** The rows of a new load. One that was held before stays the same object, with the whole text that the reader gave it. */
export function refreshed(rows: readonly InboxMessage[], before: readonly InboxMessage[]): InboxMessage[] {
  const held = new Map(before.map((message) => [message.id, message]));
  return rows.map((row) => {
    const known = held.get(row.id);
    return known ? Object.assign(known, row, known.segments && { body: known.body }) : row;
  });
}

/** What the inbox calls the firm behind a domain; nothing for a provider where anybody has an address. */
export function labelOf(domain: string): string {
  const own = (map: Record<string, string> = {}): string => (Object.hasOwn(map, domain) && map[domain]) || '';
  return own(inbox._zvCfgCache?.domainLabels) || own(inbox._inboxDomainCompany) || (isFreeMail(domain) ? '' : _domainBrand(domain).brand);
}

const day = 86_400_000;
const forms = {
  weekday: localFormat('en', { weekday: 'short' }),
  date: localFormat('en', { month: 'short', day: 'numeric' }),
  year: localFormat('en', { month: 'short', day: 'numeric', year: 'numeric' }),
};

/** A time as short as tells it: the clock today, the weekday within a week, then the date. */
export function _inboxFmtDT(at: string | undefined): string {
  const time = new Date(at ?? '');
  if (Number.isNaN(time.getTime())) return '';
  const now = new Date();
  const daysAgo = Math.round((new Date(now).setHours(0, 0, 0, 0) - new Date(time).setHours(0, 0, 0, 0)) / day);
  if (daysAgo === 0) return _clock(time);
  if (daysAgo > 0 && daysAgo < 7) return forms.weekday.format(time);
  return (time.getFullYear() === now.getFullYear() ? forms.date : forms.year).format(time);
}
