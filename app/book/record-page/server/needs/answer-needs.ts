import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { DAY } from '#ai/agents/shared/days.ts';
import { dismissNeed, documentRead, needsOf, needsPages, type Needs } from '../../shared/needs.ts';
import { _entityNeeds, type Row } from './rows.ts';
import { scopeOf } from './scope.ts';

const SNOOZE_DAYS = 7;
/** These tell of a condition, which may still hold in a week. */
const SNOOZED: readonly string[] = ['deal', 'meeting'];
const longestKey = 240;
const mostListed = 50;

const idOf = (key: string): string => `nd-${createHash('sha256').update(key).digest('hex').slice(0, 32)}`;
const snoozeOf = (kind: string): number => (SNOOZED.includes(kind) ? SNOOZE_DAYS : 0);
const iso = (time: number): string => new Date(time).toISOString();

function withKeys({ store, now }: App, rows: readonly Row[]): Needs {
  const keyed = rows.map((row) => ({
    ...row,
    key: (row.key ?? `${row.kind}|${row.action.arg}`).slice(0, longestKey),
    snooze: snoozeOf(row.kind),
  }));
  const clearings = store.findLeanIds(
    'needs_dismiss',
    keyed.map(({ key }) => idOf(key)),
  );
  const cleared = new Set(clearings.filter(({ until }) => !until || until > iso(now())).map(({ key }) => key));
  const items = keyed.filter(({ key }) => !cleared.has(key));
  return { ok: true, items: items.slice(0, mostListed), count: items.length, ...(cleared.size > 0 && { cleared: cleared.size }) };
}

const text = z.string().optional();

export const answerNeeds: Answered[] = [
  answer(needsOf, { type: z.enum(needsPages), id: z.string() }, async ({ type, id }, app) => {
    const scope = await scopeOf(app, type, id);
    return scope ? withKeys(app, await _entityNeeds(app, scope)) : refuse(404, `no such ${type}`);
  }),

  answer(
    dismissNeed,
    { key: text, title: text, undo: z.boolean().optional() },
    async ({ key: sent = '', title = '', undo }, { store, now }) => {
      const key = sent.slice(0, longestKey);
      if (key.indexOf('|') < 1) return refuse(400, 'which row?');
      const [kind = '', at] = [key.split('|')[0], iso(now())];
      const document = kind === 'doc' ? store.get('document', key.slice('doc|'.length)) : null;
      if (undo) {
        const clearing = await store.patch('needs_dismiss', idOf(key), { until: iso(now() - 1000), undoneAt: at });
        if (clearing && document?.enrichSkipped === clearing.at) await store.patch('document', document.id, { enrichSkipped: undefined });
        return { ok: true, key, undone: true };
      }
      const until = snoozeOf(kind) ? iso(now() + SNOOZE_DAYS * DAY) : '';
      await store.put('needs_dismiss', { id: idOf(key), key, kind, title: title.slice(0, 200), at, until });
      if (document && !document.enrichedAt) await store.patch('document', document.id, { enrichSkipped: at });
      return { ok: true, key, until };
    },
  ),

  answer(documentRead, { docId: z.string() }, async ({ docId }, { store, now }) =>
    (await store.patch('document', docId, { enrichedAt: iso(now()) }))
      ? { ok: true }
      : refuse(404, 'That document is not on file any more.'),
  ),
];
