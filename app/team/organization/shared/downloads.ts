import type { Config } from '#core/shared/config.ts';
import { makersSite } from '#zones/mails/shared/markup.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Where the installers are downloaded; the product's site when empty. */
    downloadMac: string;
    downloadWin: string;
  }
}

export function downloads({ siteBaseUrl, downloadMac, downloadWin }: Config): { DL_MAC: string; DL_WIN: string } {
  const site = (siteBaseUrl || makersSite).replace(/\/+$/, '');
  return { DL_MAC: downloadMac || `${site}/download/mac`, DL_WIN: downloadWin || `${site}/download/windows` };
}
