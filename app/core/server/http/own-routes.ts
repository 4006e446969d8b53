import { clockOffsets } from '#core/shared/clock.ts';
import { eventsRoute } from '#core/shared/events.ts';
import { lateAnswer } from '#core/shared/late.ts';
import { outboundLog } from '#core/shared/outbound.ts';
import { route, type Route } from '#core/shared/route.ts';
import { mintOpenAddress, openWindow, version, whoami } from '#core/shared/server.ts';
import { z } from 'zod';
import type { EventStream } from '../events/stream.ts';
import { answer, type Answered } from '../feature.ts';
import { Reply } from '../reply.ts';
import { ledger } from '../outbound.ts';
import { appVersion, isPackaged, noTray } from '../version.ts';
import type { BrowserDoor } from './browser.ts';
import type { LateAnswers } from './late.ts';
import { appMark } from './mark.ts';
import { plainPage } from './plain-page.ts';

const favicon: Route<object, void> = route('GET', '/favicon.ico');

/** What the server answers for itself, whatever features it has. */
export function ownRoutes(windows: EventStream, browser: BrowserDoor, late: LateAnswers): Answered[] {
  const anyone = { admits: () => true };
  return [
    answer(
      favicon,
      {},
      () => new Reply(200, { 'content-type': 'image/svg+xml', 'cache-control': 'public, max-age=86400' }, appMark),
      anyone,
    ),
    answer(version, {}, () => {
      const body = { version: appVersion, packaged: isPackaged, ...(noTray && { noTray }), clock: clockOffsets() };
      return new Reply(200, { 'content-type': 'application/json', 'cache-control': 'no-cache' }, JSON.stringify(body));
    }),
    answer(whoami, {}, (_, app) => ({
      ok: true,
      name: 'zovira',
      version: appVersion,
      pid: process.pid,
      dbPath: app.store.path,
      zoviraDataDirEnv: process.env['ZOVIRA_DATA_DIR'] ?? '',
    })),
    answer(eventsRoute, {}, (_, _app, { res }) => windows.join(res)),
    // Whoever holds the ticket asked before the app was locked.
    answer(lateAnswer, { ticket: z.string() }, ({ ticket }) => late.take(ticket), { whileLocked: true }),
    answer(outboundLog, { limit: z.coerce.number().int().positive().optional() }, async ({ limit = 500 }, app) => ({
      ok: true,
      entries: await app.use(ledger).newest(limit),
    })),
    answer(mintOpenAddress, {}, () => ({ ok: true, address: browser.mintOpenAddress() })),
    answer(
      openWindow,
      { token: z.string() },
      ({ token }) => {
        const cookie = browser.spend(token);
        if (cookie) return new Reply(303, { location: '/', 'set-cookie': cookie, 'cache-control': 'no-store' }, '');
        return plainPage(
          403,
          'This address has been used or is too old',
          'Each address opens zovira once, within ten minutes. Start zovira again for a new one.',
        );
      },
      anyone,
    ),
  ];
}
