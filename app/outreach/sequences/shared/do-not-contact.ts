const flags = ['unsubscribed', 'optOut', 'optedOut', 'doNotContact', 'dnc'];
const status = /opt.?out|unsub|undeliver|bounced|do.?not.?contact|remove|blocked|suppress|inactive/;

/** Whether a person must never be mailed. */
export function _doNotContact(record: { readonly [field: string]: unknown } | null | undefined): boolean {
  if (!record) return false;
  return flags.some((flag) => record[flag]) || status.test(String(record['status'] ?? '').toLowerCase());
}
