import type { Database } from 'better-sqlite3';
import { _clipFieldSuggestions } from '#mail/capture/shared/clip-fields.ts';
import { pageText } from '#book/companies/shared/page-text.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { count, host, say } from './link.ts';
import { eachAtOnce, websites, type Website } from './websites.ts';

const mostSites = 300;
const unread = `(data ->> '$._siteReadAt' IS NULL OR data ->> '$._siteReadAt' < strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-30 days'))`;
const lacking = `(coalesce(data ->> '$.companyPhone', '') = '' OR coalesce(data ->> '$.companyAddress', '') = '')`;

/** Reads the websites of companies for the address and phone that their records lack. */
export async function detect(db: Database, atOnce: number): Promise<void> {
  const sites = websites(db, `${unread} AND ${lacking}`, mostSites);
  say(sites.length ? `Reading ${sites.length} websites…` : 'Every company has its address and phone, or its website was read this month.');
  await eachAtOnce(sites, atOnce, detectOne);
}

async function detectOne({ id, name, url }: Website): Promise<void> {
  count('domains');
  const { status, html } = await host.readPage(url);
  if (status !== 200) {
    count('errors');
    return say(`${name}: ${url} ${status ? `answered ${status}` : 'did not answer'}`, 'warning');
  }
  const facts = _clipFieldSuggestions({ text: wordsOf(html) }, { id });
  const taken = await host.fillCompany(id, Object.fromEntries(facts.map(({ field, value }) => [field, value])));
  say(`STATUS: ${name}: ${taken.length ? taken.map(labelOf).join(', ') : 'nothing new'}`, taken.length ? 'ok' : undefined);
}

/** What a page says at its beginning and at its foot, where firms write their address. */
function wordsOf(html: string): string {
  const words = pageText(html);
  return `${words.slice(-2000)}\n${words.slice(0, 2000)}`;
}
