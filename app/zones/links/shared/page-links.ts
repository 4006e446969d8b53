// Link previews are made without running a page's script, so a link goes to the route that names its page, once that is live.
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { isGone, type Organization } from '#team/organization/shared/organization.ts';

export const ZONE_STATIC = '/buyer.html';
export const ZONE_NAMED = '/z';
export const ZEVIR_STATIC = '/zevir.html';
export const ZEVIR_NAMED = '/vc';

export const linkedPages = {
  zone: { plain: ZONE_STATIC as string, named: ZONE_NAMED as string, own: 'buyerPageUrl' },
  zevir: { plain: ZEVIR_STATIC as string, named: ZEVIR_NAMED as string, own: 'zevirPageUrl' },
} as const;
export type LinkedPage = keyof typeof linkedPages;

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The user's own addresses of the two pages, which win over the site's. */
    buyerPageUrl: string;
    zevirPageUrl: string;
    /** The named routes that were found live, each by its address. */
    livePageRoutes: string[];
  }
}

/** Where a Rudi Zadu's or a Vozi Zevir's link leads, before its parameters. */
export function pageAddress(config: Config, page: LinkedPage): string {
  const { plain, named, own } = linkedPages[page];
  const site = address(config, 'siteBaseUrl');
  return config[own]?.trim() || site + (config.livePageRoutes?.includes(site + named) ? named : plain);
}

interface Published {
  pageInstallId?: string;
  syncedFromInstall?: string;
}
/**
 * Whether another install published a record's page: its key stays there, whoever the record belongs to. Of the `members`, one
 * who has left keeps nobody from a page of their own.
 */
export function isKeyElsewhere(record: object, { installId }: Config, members: Organization['members'] = {}): boolean {
  const { pageInstallId, syncedFromInstall = '' } = record as Published;
  // Older pages don't say by whom they were published.
  const keeper = pageInstallId || syncedFromInstall;
  return Boolean(keeper) && keeper !== installId && !isGone(members, keeper);
}

/** Tells where a page is changed that was published elsewhere; `own` are the installs of the user. */
export function keptElsewhere(record: object, page: string, own: ReadonlySet<string>): string {
  const { pageInstallId, syncedFromInstall = '' } = record as Published;
  return own.has(pageInstallId || syncedFromInstall)
    ? `You published ${page} at another computer of yours. It is changed there.`
    : `A colleague published ${page}. It is changed on their computer.`;
}
