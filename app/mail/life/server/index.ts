import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import * as routes from '../shared/commerce.ts';
import { setSide } from '../shared/side.ts';
import { openBills, ordersOf, readBills, readOrders, readSubscriptions } from './commerce/briefs.ts';
import { readCommerce } from './commerce/read-mail.ts';
import { commerceScan, makeCommerceScan } from './commerce/scan.ts';
import { readNotices } from './notices.ts';
import { answerPlaces } from './places.ts';
import { answerReceipts } from './receipts.ts';

const mode = { mode: z.string().optional() };

export const life: ServerFeature = {
  services: [provide(commerceScan, makeCommerceScan)],
  tables: { indexed: { mail_order: ['companyId'], mail_bill: ['status'] } },
  foldersOfFiles: ({ dataDir }) => [join(dataDir, 'receipts')].filter((folder) => existsSync(folder)),
  mail: { onInbound: (mail, app) => readCommerce(app, mail) },
  wiping: {
    along: { email: ['mail_order', 'mail_bill'] },
    after({ store }, tables) {
      if (!tables.includes('email')) return;
      // Those that the user brought or typed stay.
      store.ensureTable(tableName('mail_receipt'));
      store.rawRun(`DELETE FROM mail_receipt WHERE data ->> 'source' = 'email'`);
      store.rawRun(
        `DELETE FROM audit_log WHERE data ->> 'entityType' = 'mail_receipt' AND data ->> 'entityId' NOT IN (SELECT id FROM mail_receipt)`,
      );
    },
  },
  routes: [
    ...answerPlaces,
    ...answerReceipts,
    answer(setSide, { companyId: z.string(), space: z.enum(['work', 'life', 'both', '']) }, async ({ companyId, space }, { store }) => {
      const saved = await store.patch('company', companyId, { space });
      return saved ? { ok: true } : refuse(404, 'This company is not on file any more.');
    }),
    answer(routes.billsBrief, mode, async (sent, app) => ({ ok: true, ...(await readBills(app, sent.mode)) })),
    answer(routes.ordersBrief, mode, async (sent, app) => ({ ok: true, ...(await readOrders(app, sent.mode)) })),
    answer(routes.subscriptionsBrief, mode, async (sent, app) => {
      const subscriptions = await readSubscriptions(app, sent.mode);
      return { ok: true, subscriptions, elsewhere: !subscriptions.length && (await readSubscriptions(app)).length > 0 };
    }),
    answer(routes.placeOrders, { companyId: z.string() }, async ({ companyId }, app) => ({
      ok: true,
      orders: await ordersOf(app, companyId),
    })),
    answer(routes.placeBills, { companyId: z.string() }, async ({ companyId }, app) => ({
      ok: true,
      bills: await openBills(app, companyId),
    })),
    answer(routes.markBill, { id: z.string(), status: z.enum(routes.billStates) }, async ({ id, status }, { store }) => {
      const was = store.get('mail_bill', id)?.status;
      if (!was) return refuse(404, 'This bill is not on file any more.');
      await store.patch('mail_bill', id, { status });
      return { ok: true, was };
    }),
    answer(routes.markOrder, { id: z.string(), status: z.enum(routes.orderStates) }, async ({ id, status }, { store }) => {
      const order = store.get('mail_order', id);
      if (!order) return refuse(404, 'This order is not on file any more.');
      await store.patch('mail_order', id, status === 'dismissed' ? { hidden: true } : { status, hidden: false });
      return { ok: true, was: order.hidden ? 'dismissed' : order.status };
    }),
    answer(routes.startScan, {}, (_, { use }) => {
      use(commerceScan).start();
      return { ok: true };
    }),
    answer(routes.scanStatus, {}, (_, { use }) => ({ ok: true, ...use(commerceScan).status() })),
    answer(routes.lifeNotices, {}, async (_, app) => ({ ok: true, notices: await readNotices(app) })),
  ],
};
