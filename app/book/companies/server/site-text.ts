import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { address } from '#core/shared/addresses.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { siteText, type SiteText } from '../shared/site-text.ts';
import { companyPages } from './door.ts';

const longest = 12_000;
/** Where companies usually say whom they look for. */
const careers = ['/careers', '/jobs', '/company/careers', '/about/careers'];

/** Mail services by what their servers are called. */
const services: readonly (readonly [host: RegExp, name: string])[] = [
  [/google|gmail/, 'Google Workspace'],
  [/outlook|microsoft/, 'Microsoft 365'],
  [/pphosted|proofpoint/, 'Proofpoint'],
  [/mimecast/, 'Mimecast'],
  [/barracuda/, 'Barracuda'],
  [/zoho/, 'Zoho Mail'],
  [/proton/, 'Proton Mail'],
  [/messagingengine/, 'Fastmail'],
  [/secureserver/, 'GoDaddy'],
];

async function mailServers(app: App, domain: string): Promise<string[]> {
  try {
    const query = new URLSearchParams({ name: domain, type: 'MX' });
    const reply = await app.fetch('Finding out who handles a company’s mail', `${address(app.loadConfig(), 'dnsUrl')}?${query}`, {
      signal: AbortSignal.timeout(8000),
    });
    const { Answer = [] } = (await reply.json()) as { Answer?: { data?: string }[] };
    const records = Answer.map(({ data = '' }) => data.trim().split(/\s+/)).filter(([, host]) => host && host !== '.');
    return records.toSorted(([a], [b]) => Number(a) - Number(b)).map(([, host = '']) => host.replace(/\.$/, '').toLowerCase());
  } catch {
    return [];
  }
}

const careersPages = (app: App, origin: string): Promise<string[]> =>
  Promise.all(careers.map((path) => app.use(companyPages).grab(origin + path, longest)));

function mailOf(hosts: string[]): Pick<SiteText, 'mxProvider' | 'mxHosts'> {
  const [first] = hosts;
  if (!first) return {};
  return { mxProvider: services.find(([host]) => host.test(first))?.[1] ?? _domainBrand(first).brand, mxHosts: hosts };
}

export const answerSiteText: Answered = answer(siteText, { companyId: z.string() }, async ({ companyId }, app) => {
  const company = app.store.get('company', companyId);
  if (!company) return refuse(404, 'This company is not on file any more.');
  const site = ownDomain(firstText(company, 'companyUrl', 'url', 'website'));
  if (!site) return { ok: false, error: 'This company has no website of its own on file.' };
  const url = `https://${site}`;
  const [home, pages, hosts] = await Promise.all([
    app.use(companyPages).grab(url, longest),
    careersPages(app, url),
    mailServers(app, site),
  ]);
  // Many sites answer with their homepage where they have no such page.
  const jobs = pages.find((page) => page && page !== home);
  if (!home && !jobs && !hosts.length) return { ok: false, error: 'site unreachable' };
  return { ok: true, url, ...(home && { siteText: home }), ...(jobs && { careersText: jobs }), ...mailOf(hosts) };
});
