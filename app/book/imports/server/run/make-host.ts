import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { bodyUpTo, decodePage } from '#core/server/outbound/body-up-to.ts';
import { tableName } from '#core/shared/records.ts';
import { followUps, statusEffects } from '#outreach/sequences/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { Host, PageRead } from './host.ts';

const patienceMs = 12_000;
const mostBytes = 1024 * 1024;
/** The worker notes on a company when it read its website, which is no field of it. */
const companies = tableName('company');

export function makeHost({ fetch, loadConfig, store, use, now }: App): Host {
  async function readOnce(url: string): Promise<PageRead> {
    const began = performance.now();
    const took = (): number => Math.round(performance.now() - began);
    try {
      const answer = await fetch('website', url, { outside: true, signal: AbortSignal.timeout(patienceMs) });
      const body = await bodyUpTo(answer, mostBytes);
      return {
        status: answer.status,
        ms: took(),
        bytes: body.length,
        url: answer.url || url,
        html: decodePage(body, answer.headers.get('content-type') ?? ''),
      };
    } catch {
      return { status: 0, ms: took(), bytes: 0, url, html: '' };
    }
  }
  return {
    async readPage(url) {
      const { retries = 2, delay = 350 } = loadConfig();
      let page = await readOnce(url);
      // What is not there, or closed to us, stays so; a site that is down may be back in a moment.
      for (let tries = 0; tries < retries && (!page.status || page.status >= 500); tries++) {
        await sleep(delay);
        page = await readOnce(url);
      }
      return page;
    },
    async fillCompany(id, fields) {
      const company = store.get(companies, id);
      if (!company) return [];
      const missing = Object.entries(fields).filter(([field, value]) => value && !firstText(company, field));
      await store.patch(
        companies,
        id,
        { ...Object.fromEntries(missing), _siteReadAt: new Date(now()).toISOString() },
        { actor: 'system', reason: 'read from its website' },
      );
      return missing.map(([field]) => field);
    },
    async notOfWork(table) {
      const rows = await store.findLiteSoon(tableName(table), ['_pendingConfirm']);
      const ofWork = new Set((await use(wall).ofWork(table, rows)).flatMap((row) => (isUnderReview(row) ? [] : row.id)));
      return rows.flatMap(({ id }) => (ofWork.has(id) ? [] : id));
    },
    sendDue: (withTodays) => use(followUps).sendDue(withTodays),
    async settleMails(status, contactIds) {
      const { cancelled, held } = await use(statusEffects)._statusStopSideEffects(
        status,
        contactIds.map((id) => ({ id })),
      );
      return cancelled + held;
    },
  };
}
