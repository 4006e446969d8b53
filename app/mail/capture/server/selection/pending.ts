import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { readBody } from '#core/server/http/body.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import {
  captureSelection,
  pendingCaptures,
  resolveCapture,
  serviceCapture,
  type PendingCapture,
  withoutEnds,
} from '../../shared/selection.ts';

const mostText = 1_000_000;
const mostWaiting = 50;

/** They outlive a restart: whoever highlighted a text counts on its being kept. */
const table = 'CREATE TABLE IF NOT EXISTS _pending_capture (id TEXT PRIMARY KEY, at INTEGER, app TEXT, text TEXT)';

function waiting({ store }: App): PendingCapture[] {
  store.sideExec(table);
  return store.sidePrepare<Required<PendingCapture>>('SELECT id, text, app FROM _pending_capture ORDER BY at, rowid').all();
}
const tell = (app: App): void => app.broadcast({ type: 'capture_pending', count: waiting(app).length });

/** Keeps a text until a window files it. The same text twice in a row is one capture. */
function keep(app: App, given: string, from: string): { ok: true; id: string } | Reply {
  const text = withoutEnds(given).slice(0, mostText);
  if (!text) return refuse(400, 'There is no text to file.');
  const all = waiting(app);
  const same = all.find((capture) => capture.text === text);
  if (!same && all.length >= mostWaiting) return refuse(409, 'Many texts wait to be filed already. File or dismiss some of them first.');
  const id = same?.id ?? newId('capture-');
  if (!same) app.store.sidePrepare('INSERT INTO _pending_capture VALUES (?, ?, ?, ?)').run(id, app.now(), from, text);
  tell(app);
  return { ok: true, id };
}

export const answerPending: Answered[] = [
  answer(captureSelection, { text: z.string(), app: z.string().max(200) }, (sent, app) => keep(app, sent.text, sent.app)),
  answer(pendingCaptures, {}, (_, app) => {
    const captures = waiting(app);
    return { ok: true, captures, count: captures.length };
  }),
  answer(resolveCapture, { id: z.string(), outcome: z.enum(['done', 'dismissed']) }, ({ id }, app) => {
    waiting(app);
    // Another window may have filed it meanwhile.
    if (app.store.sidePrepare('DELETE FROM _pending_capture WHERE id = ?').run(id)) tell(app);
    return { ok: true };
  }),
  answer(
    serviceCapture,
    {},
    async (_, app, { req }) => {
      const body = await readBody(req);
      if (body instanceof Reply) return body;
      const kept = keep(app, body.toString('utf8'), 'Services menu');
      return kept instanceof Reply ? kept : { ok: true };
    },
    {
      rawBody: true,
      // The item in the Services menu has a key for this route alone.
      admits: ({ req }, app) => sameSecret(String(req.headers['x-zv-capture'] ?? ''), app.loadConfig().captureToken ?? ''),
    },
  ),
];
