import type { Database } from 'better-sqlite3';
import { count, host, say } from './link.ts';
import { writeReport } from './report.ts';
import { eachAtOnce, websites, type Website } from './websites.ts';

const mostSites = 200;
const slowMs = 3000;

interface Audited extends Website {
  answer: string;
  ms: number;
  kilobytes: number;
  faults: string[];
}

/** Visits the websites of the newest companies and reports how each answers. */
export async function audit(db: Database, reportsFolder: string, atOnce: number): Promise<void> {
  const others = new Set(await host.notOfWork('company'));
  const sites = websites(db, '1', mostSites + others.size)
    .filter(({ id }) => !others.has(id))
    .slice(0, mostSites);
  if (!sites.length) return say('No company has a website yet.');
  const found: Audited[] = [];
  await eachAtOnce(sites, atOnce, async (site) => void found.push(await auditOne(site)));
  found.sort((a, b) => b.faults.length - a.faults.length || a.name.localeCompare(b.name));
  const rows = found.map(({ name, url, answer, ms, kilobytes, faults }) => [
    name,
    url,
    answer,
    `${ms} ms`,
    `${kilobytes} KB`,
    faults.join('; '),
  ]);
  const report = writeReport(reportsFolder, 'Website audit', [
    { title: `${found.length} websites`, headings: ['Company', 'Website', 'Answer', 'Time', 'Size', 'What is wrong'], rows },
  ]);
  say(`Report written: ${report}`, 'ok');
}

async function auditOne(site: Website): Promise<Audited> {
  count('domains');
  const { status, ms, bytes, url, html } = await host.readPage(site.url);
  const faults = status === 200 ? faultsOf(html, url, ms) : [status ? `answers ${status}` : 'does not answer'];
  if (status !== 200) count('errors');
  say(`Auditing ${site.url}: ${faults.join('; ') || 'fine'}`, status === 200 ? undefined : 'warning');
  return { ...site, answer: status ? String(status) : 'none', ms, kilobytes: Math.round(bytes / 1024), faults };
}

export function faultsOf(html: string, url: string, ms: number): string[] {
  const checks: [isFine: boolean, fault: string][] = [
    [url.startsWith('https:'), 'not secure'],
    [/<title\b[^>]*>\s*[^<\s]/i.test(html), 'no title'],
    [/<meta\b[^>]*name=["']?description/i.test(html), 'no description'],
    [/<meta\b[^>]*name=["']?viewport/i.test(html), 'not made for phones'],
    [/<h1\b/i.test(html), 'no heading'],
    [ms < slowMs, 'slow'],
  ];
  return checks.filter(([isFine]) => !isFine).map(([, fault]) => fault);
}
