import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { AddressState, CheckedAddress } from '../shared/website-routes.ts';
import type { Website } from '../shared/website.ts';
import { freeAddress } from './hosting/deploy.ts';

const patienceMs = 8000;

/** Whether an address serves the site as it was last published. `which` is `free`, or anything else for the site's own. */
export async function addressCheck({ fetch }: App, site: Website, which: string): Promise<CheckedAddress> {
  const { firebaseSite, lastPages } = site.publish;
  const url = which === 'free' ? firebaseSite && freeAddress(firebaseSite) : site.domain;
  const said = (state: AddressState, words: string): CheckedAddress => ({ ok: state === 'live', url: url || '', state, words });
  if (!url)
    return said(
      'none',
      which === 'free' ? 'The site has no free address yet: publish it first.' : 'The site has no address of its own yet.',
    );

  const instead = which === 'free' ? process.env['ZOVIRA_FBH_LIVE'] : undefined;
  const address = `${(instead ?? url).replace(/\/+$/, '')}/`;
  try {
    const response = await fetch('Checking that your website is live', address, {
      outside: !instead,
      headers: { 'cache-control': 'no-cache' },
      signal: AbortSignal.timeout(patienceMs),
    });
    const home = createHash('sha256')
      .update(Buffer.from(await response.arrayBuffer()))
      .digest('hex');
    return home === lastPages?.['/index.html']
      ? said('live', `${url} shows your site.`)
      : said('other', `${url} shows something else for now. A new address can take some hours until everybody is sent to your site.`);
  } catch (error) {
    return (error as Error).name === 'TimeoutError'
      ? said('slow', `${url} did not answer in time. Look again in a minute.`)
      : said('away', `${url} can’t be reached yet. Check its DNS records, and look again later.`);
  }
}
