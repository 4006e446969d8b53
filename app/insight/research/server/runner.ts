// Audits one address, through Google's service or with a browser on this computer. A failure is an answer, never thrown.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { App } from '#core/server/app.ts';
import { _feedUrlOk } from '#core/server/outbound/address.ts';
import { openPublicProxy } from '#core/server/outbound/public-proxy.ts';
import { chromium, findProgram } from '#core/server/platform/programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import {
  cleanSiteUrl,
  measuredIn,
  notTested,
  psiReason,
  type AuditFailed,
  type LighthouseResult,
  type SiteAudit,
  type Strategy,
} from '../shared/site-audit.ts';

export type AuditAnswer = SiteAudit | (AuditFailed & { backend?: string; detail?: string });
export interface AuditOptions {
  strategy?: Strategy;
  backend?: string;
  apiKey?: string;
}

/** An audit of a slow page takes its time. */
const patienceMs = 120_000;
const categories = ['performance', 'accessibility', 'best-practices', 'seo'];

export function normalizeLhr(lhr: LighthouseResult, url: string, strategy: Strategy, backend: string): SiteAudit {
  return { ok: true, url, strategy, backend, ranAt: new Date().toISOString(), ...measuredIn(lhr) };
}

interface PageSpeed {
  lighthouseResult?: LighthouseResult;
  error?: { message?: string; errors?: { message?: string }[] };
}

function readJson(body: string): PageSpeed | undefined {
  try {
    return Object(JSON.parse(body)) as PageSpeed;
  } catch {
    return undefined;
  }
}

export async function runAuditPsi(app: App, url: string, strategy: Strategy, apiKey: string): Promise<AuditAnswer> {
  const query = new URLSearchParams({ url, strategy, key: apiKey });
  for (const category of categories) query.append('category', category);
  const failed = (error: string, more = {}): AuditAnswer => ({ ok: false, error, url, strategy, backend: 'api', ...more });
  app.log(`[psi] request: url=${JSON.stringify(url)} strategy=${strategy} keyLen=${apiKey.length}`);
  try {
    const reply = await app.fetch('', `${address(app.loadConfig(), 'pageSpeedUrl')}/runPagespeed?${query}`, {
      signal: AbortSignal.timeout(patienceMs),
    });
    const body = await reply.text();
    const data = readJson(body);
    app.log(`[psi] response: status=${reply.status} bodyLen=${body.length}`);
    if (!reply.ok) {
      app.log(`[psi] error body (first 500 chars): ${body.slice(0, 500)}`);
      const told = data?.error?.message || data?.error?.errors?.[0]?.message || body.slice(0, 300) || reply.statusText;
      const message = told || `status ${reply.status}`;
      const error = psiReason(reply.status, data ?? { error: { message } }, url);
      return failed(error, { detail: `PSI API HTTP ${reply.status}: ${message}` });
    }
    if (data?.error) return failed(data.error.message || 'PSI API error');
    const lhr = data?.lighthouseResult;
    if (!lhr?.categories || !lhr.audits) return failed('No Lighthouse result returned');
    const trouble = notTested(lhr, url);
    return trouble ? failed(trouble) : normalizeLhr(lhr, url, strategy, 'api');
  } catch (error) {
    app.log(`[psi] fetch threw: ${reasonOf(error)}`);
    return failed(`PSI fetch failed: ${reasonOf(error)}`);
  }
}

export interface LocalJob {
  url: string;
  strategy: Strategy;
  /** The browser, and the only way out that it has. */
  program: string;
  proxy: string;
  limitMs: number;
}
const script = fileURLToPath(new URL('./local-audit-child.ts', import.meta.url));

type Said = LighthouseResult & { error?: string; runtimeError?: { message?: string } };

async function auditInChild(job: LocalJob): Promise<Said> {
  const child = fork(script, [JSON.stringify(job)], {
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
  });
  // The child ends its browser by itself; this is for one that hangs.
  const limit = setTimeout(() => child.kill('SIGTERM'), job.limitMs + 15_000);
  try {
    const said = once(child, 'message').then(([message]) => message as Said);
    const ended = once(child, 'exit').then((): Said => ({ error: 'the audit ended without an answer' }));
    return await Promise.race([said, ended]);
  } finally {
    clearTimeout(limit);
  }
}

/** With a browser that is installed here. It reaches public addresses alone, whatever a page leads to. */
export async function runAuditLocal(
  url: string,
  strategy: Strategy,
  mayReach?: (address: string) => boolean,
  limitMs: number = patienceMs,
): Promise<AuditAnswer> {
  const failed = (error: string): AuditAnswer => ({ ok: false, error, url, strategy, backend: 'local' });
  if (!_feedUrlOk(url, mayReach)) return failed('Only websites on the public internet are audited.');
  const program = findProgram(chromium);
  if (!program) return failed('No browser was found on this computer that could load the page. Install Chrome, Edge or Chromium.');
  try {
    await using proxy = await openPublicProxy(mayReach);
    const said = await auditInChild({ url, strategy, program, proxy: proxy.address, limitMs });
    const wrong = said.error || said.runtimeError?.message;
    if (wrong) return failed(`Local audit failed: ${wrong}`);
    return said.categories && said.audits ? normalizeLhr(said, url, strategy, 'local') : failed('Local Lighthouse returned no result');
  } catch (error) {
    return failed(`Local audit failed: ${reasonOf(error)}`);
  }
}

export async function runAudit(
  app: App,
  siteUrl: unknown,
  { strategy = 'mobile', backend: asked, apiKey = '' }: AuditOptions,
): Promise<AuditAnswer> {
  const backend = asked === 'auto' ? (apiKey ? 'api' : 'local') : asked || 'api';
  const cleaned = cleanSiteUrl(siteUrl);
  if (!cleaned.ok) return { ...cleaned, strategy };
  const { url } = cleaned;
  if (backend === 'local') return runAuditLocal(url, strategy);
  if (backend !== 'api') return { ok: false, error: `unknown backend: ${backend}`, url, strategy };
  if (!apiKey) return { ok: false, error: 'no PSI API key (set cfg.psiApiKey or switch backend to "local")', url, strategy };
  return runAuditPsi(app, url, strategy, apiKey);
}

/** Runs a step for each item, no more than so many at once. Results stand in the order of the items. */
export async function runAuditPool<Item, Result>(
  items: readonly Item[],
  concurrency: number,
  runOne: (item: Item, index: number) => Promise<Result>,
): Promise<(Result | { ok: false; error: string; item: Item })[]> {
  const results: (Result | { ok: false; error: string; item: Item })[] = [];
  let next = 0;
  async function work(): Promise<void> {
    while (next < items.length) {
      const at = next++;
      const item = items[at]!;
      results[at] = await runOne(item, at).catch((error: unknown) => ({ ok: false as const, error: reasonOf(error), item }));
    }
  }
  await Promise.all(Array.from({ length: Math.max(1, concurrency) }, work));
  return results;
}
