import { hasOptedOut, optOutFlags } from '#book/contacts/shared/contact-status.ts';

/** What `_doNotContact` needs of a person. */
export const mailRuleFields: readonly ['status', ...typeof optOutFlags] = ['status', ...optOutFlags];
const status = /opt(?:ed)?.?out|unsub|undeliver|bounced|do.?not.?contact|remove|blocked|suppress|inactive/;

/** Whether a person must never be mailed. */
export function _doNotContact(person: object | null | undefined): boolean {
  if (!person) return false;
  return hasOptedOut(person) || status.test(String((person as { status?: unknown }).status ?? '').toLowerCase());
}
