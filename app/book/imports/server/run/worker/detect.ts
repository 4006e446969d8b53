import type { Database } from 'better-sqlite3';
import { _clipFieldSuggestions } from '#mail/capture/shared/clip-fields.ts';
import { addressIn } from '#mail/capture/shared/street-address.ts';
import { pageText } from '#book/companies/shared/page-text.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { counted } from '#core/shared/counted.ts';
import { count, host, say } from './link.ts';
import { eachAtOnce, websites, type Website } from './websites.ts';

const mostSites = 300;
const unread = `(data ->> '$._siteReadAt' IS NULL OR data ->> '$._siteReadAt' < strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-30 days'))`;
const lacking = `(coalesce(data ->> '$.companyPhone', '') = '' OR coalesce(data ->> '$.companyAddress', '') = '')`;

/** Reads the websites of companies for the address and phone that their records lack. */
export async function detect(db: Database, atOnce: number): Promise<void> {
  const sites = websites(db, `${unread} AND ${lacking}`, mostSites);
  say(
    sites.length
      ? `Reading ${counted(sites.length, 'website')}…`
      : 'Every company has its address and phone, or its website was read this month.',
  );
  await eachAtOnce(sites, atOnce, detectOne);
}

async function detectOne({ id, name, url }: Website): Promise<void> {
  count('domains');
  const { status, html } = await host.readPage(url);
  if (status !== 200) {
    count('errors');
    return say(`${name}: ${url} ${status ? `answered ${status}` : 'did not answer'}`, 'warning');
  }
  const text = wordsOf(html);
  if (forSale.test(text)) return say(`${name}: ${url} is for sale`, 'warning');
  const facts = _clipFieldSuggestions({ text, companyFacts: addressIn(text) }, { id });
  const taken = await host.fillCompany(id, Object.fromEntries(facts.map(({ field, value }) => [field, value])));
  say(`STATUS: ${name}: ${taken.length ? taken.map(labelOf).join(', ') : 'nothing new'}`, taken.length ? 'ok' : undefined);
}

/** Of a firm that is gone, the page has the address and phone of whoever sells its domain. */
const forSale = /\bdomain\b[^.!?\n]{0,60}\b(?:for sale|zu verkaufen|à vendre)\b|\bbuy this domain\b/i;

const endOfLine = /<(?:br\b|\/(?:address|div|h\d|li|p|td|tr)\s*>)/gi;
const mark = '\ue000';
/** Many firms have all of it on one line. */
const besideAddress = /[\s,·|•–-]+(?=(?:tel|telefon|phone|fon|fax|e-?mail)\b)/gi;

/** The lines of a page at its foot, where firms write their address, and at its beginning. */
function wordsOf(html: string): string {
  const words = pageText(html.replace(endOfLine, `${mark}$&`))
    .replace(/\s*\ue000\s*/g, '\n')
    .replace(besideAddress, '\n');
  return `${words.slice(-2000)}\n${words.slice(0, 2000)}`;
}
