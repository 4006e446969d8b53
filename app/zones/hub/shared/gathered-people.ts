import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';

export interface GatheredPeople {
  /** In lower case; the domains without those of free mail. */
  emails: Set<string>;
  domains: Set<string>;
  /** By address; the later name counts. */
  names: Map<string, string>;
  /** Adds a contact or a reader, unless they have no address. */
  _take(person: object): void;
}

export function gatherPeople(): GatheredPeople {
  const [emails, domains, names] = [new Set<string>(), new Set<string>(), new Map<string, string>()];
  function _take(person: object): void {
    const email = firstText(person, 'email').toLowerCase();
    if (email.indexOf('@') < 1) return;
    const domain = email.slice(email.lastIndexOf('@') + 1);
    const name = firstText(person, 'name') || personName(person);
    emails.add(email);
    if (!isFreeMail(domain)) domains.add(domain);
    if (name) names.set(email, name);
  }
  return { emails, domains, names, _take };
}
