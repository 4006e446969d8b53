import { _emailHeaderAddrs, firstAddress, type HeaderAddress } from '#core/shared/header-addresses.ts';

/** The mail domains of the app's own services, which send notices about zones and events. */
export const ZV_SYSTEM_DOMAINS: readonly string[] = ['zovira.app', 'zovira.com'];
/** Where users write for help. */
export const ZV_TEAM_INBOX = 'team@zovira.com';

export function zvSystemDomain(domain: string): boolean {
  const name = domain.trim().toLowerCase();
  return ZV_SYSTEM_DOMAINS.some((own) => name === own || name.endsWith(`.${own}`));
}

/** Whether a notice of the app's own services, and no person, sent it. */
export function zvSystemAddress(text: string): boolean {
  return zvSystemDomain(firstAddress(text).replace(/^.*@/, ''));
}

/** The person whom a notice is about, from a sender's name such as "Ada Hale via zovira"; empty for any other name. */
export function zvNoticeName(displayName: string): string {
  const name = displayName
    .slice(0, 200)
    .replace(/<[^>]*>|['"]/g, '')
    .trim();
  return /^(.*\S)\s+(?:via|from)\s+zovira\b/i.exec(name)?.[1] ?? '';
}

/**
 * Whom a notice of the app's own services is about: it comes from a service's address under their name, and answers go to
 * them. Nothing for any other mail.
 */
export function noticeAbout(from: string, replyTo: string): HeaderAddress | undefined {
  const [sender] = _emailHeaderAddrs(from);
  const [person] = sender && zvSystemAddress(sender.email) ? _emailHeaderAddrs(replyTo) : [];
  return person && !zvSystemAddress(person.email) ? { email: person.email, name: zvNoticeName(from) || person.name } : undefined;
}
