const flags = ['unsubscribed', 'optOut', 'optedOut', 'doNotContact', 'dnc'] as const;
/** What `_doNotContact` needs of a person. */
export const mailRuleFields: readonly ['status', ...typeof flags] = ['status', ...flags];
const status = /opt(?:ed)?.?out|unsub|undeliver|bounced|do.?not.?contact|remove|blocked|suppress|inactive/;

/** Whether a person must never be mailed. */
export function _doNotContact(person: object | null | undefined): boolean {
  if (!person) return false;
  const record = person as { readonly [field: string]: unknown };
  return flags.some((flag) => record[flag]) || status.test(String(record['status'] ?? '').toLowerCase());
}
