/** The address of a zone as a page may list it, or nothing: only those of the service that this app publishes to. */
export function okUrl(given: unknown, base: string): string {
  const text = String(given ?? '')
    .trim()
    .slice(0, 400);
  const [address, own] = [URL.parse(text), URL.parse(base)];
  const hostOf = ({ host }: URL): string => host.replace(/^www\./, '');
  const isOwn = address && own && address.protocol === own.protocol && hostOf(address) === hostOf(own);
  return isOwn && /^https?:\/\/[^/]+\/[\w/.?=&%-]{4,300}$/.test(text) ? text : '';
}
