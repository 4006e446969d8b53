const firstOfList = /^(?:"[^"]*"|[^",])*/;

/** The domain of the first address in a header line; empty when there is none. A display name never supplies it. */
export function _domainFromEmail(line: unknown): string {
  const first = firstOfList.exec(String(line ?? ''))?.[0] ?? '';
  const address = (/<([^<>]*)>/.exec(first)?.[1] ?? first).replaceAll('"', '');
  const at = address.indexOf('@');
  return at < 0
    ? ''
    : address
        .slice(at + 1)
        .trim()
        .toLowerCase()
        .replace(/(?<![>),.;])[>),.;]+$/, '');
}
