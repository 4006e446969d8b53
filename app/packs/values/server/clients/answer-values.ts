import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import * as routes from '../../shared/home-value.ts';
import { candidates } from './candidates.ts';
import { homeValues } from './watch.ts';

const keys = z.array(z.string());

export const answerValues: Answered[] = [
  answer(routes.homeValueClients, {}, async (_, app) => ({ ok: true, ...(await app.use(homeValues)._hvBoard()) })),
  answer(routes.refreshHomeValues, { keys: keys.nullable() }, async (sent, app) => {
    const failed = await app.use(homeValues).refresh(sent.keys);
    return { ok: true, ...(await app.use(homeValues)._hvBoard()), failed };
  }),
  answer(routes.queueHomeValues, { keys: keys.min(1, 'Tick at least one client.') }, async (sent, app) => ({
    ok: true,
    ...(await app.use(homeValues)._hvQueue(sent.keys)),
  })),
  answer(routes.setHomeValueMonthly, { key: z.string(), on: z.boolean() }, async ({ key, on }, app) => {
    const client = (await app.use(candidates)()).rows.find((one) => one.key === key);
    if (!client) return refuse(404, 'This client and home no longer belong together.');
    const { propertyId, contactId } = client;
    const isOther = app.store.get('property', propertyId)?.hvMonthlyFor !== contactId;
    if (on || !isOther) await app.store.patch('property', propertyId, { hvMonthly: on, hvMonthlyFor: contactId });
    return { ok: true };
  }),
];
