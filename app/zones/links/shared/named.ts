// A named link is a published page at /go/ and a name that the user chose.
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import { dashed } from '#zones/hub/shared/addresses.ts';

export const NAME_RE: RegExp = /^[a-z0-9](?:[a-z0-9-]{1,38}[a-z0-9])?$/;
/** The paths of the public site. */
export const RESERVED: readonly string[] = (
  'e r z go vc me page event events zone zones api www admin login register unsubscribe find you buyer seller agent room rooms ' +
  'checkin privacy terms download about pricing support cl px img'
).split(' ');
export const linkKinds = ['event', 'zone'] as const;
export type LinkKind = (typeof linkKinds)[number];

/** While a name holds, `url` is the named address and `tokenUrl` the one with the token. */
export interface LinkHolder {
  url?: string;
  tokenUrl?: string;
  linkName?: string;
}
/** A published event page. */
export interface EventRoom extends LinkHolder {
  id: string;
  token?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    eventRooms: EventRoom[];
  }
}

export function slugify(raw: string): string {
  return dashed(raw, 40);
}

export function nameOk(name: string): boolean {
  return NAME_RE.test(name) && !RESERVED.includes(name);
}

export function namedUrl(config: Config, name: string): string {
  return `${address(config, 'siteBaseUrl')}/go/${encodeURIComponent(name)}`;
}

/** Keeps a page's name over a publish, which has just put the token's address into `url`. */
export function keep<Holder extends LinkHolder>(config: Config, holder: Holder, prior?: LinkHolder | null): Holder {
  const linkName = prior?.linkName || holder.linkName;
  return linkName ? { ...holder, linkName, tokenUrl: holder.url, url: namedUrl(config, linkName) } : holder;
}

type Page = { kind: LinkKind; id: string };
/** A name that another page holds is refused with `taken`. */
export const claimName: Route<Page & { name: string }, { ok: true; name: string; url: string; tokenUrl: string }> = route(
  'POST',
  '/api/link-name',
);
export const releaseName: Route<Page, { ok: true; url: string }> = route('POST', '/api/link-name/release');
