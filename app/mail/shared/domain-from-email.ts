/** The domain of the first address in a line of recipients; empty when there is none. */
export function _domainFromEmail(recipients: unknown): string {
  return /@([^\s@<>(),;"']+)/.exec(String(recipients ?? '').toLowerCase())?.[1]?.replace(/\.+$/, '') ?? '';
}
