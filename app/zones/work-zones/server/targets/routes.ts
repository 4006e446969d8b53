import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { csvMarks } from '#book/records/shared/sheet-files.ts';
import { lists } from '#book/lists/server/door.ts';
import * as routes from '../../shared/targets/routes.ts';
import { csv } from '../../shared/targets/targets.ts';
import { workZones } from '../door.ts';
import { companiesOfList, matchNames } from './match-names.ts';
import { accountsOnFile, makeBulk } from './targets.ts';

const id = z.string();
const cid = z.string();
const cids = z.array(z.string());
const state = z.string();

export const answerTargets: Answered[] = [
  answer(routes.setTarget, { id, cid, state }, async (sent, app) => {
    await makeBulk(app).setStates(sent.id, [sent.cid], sent.state);
    return { ok: true };
  }),
  answer(routes.removeTarget, { id, cid }, async (sent, app) => {
    await makeBulk(app).removeMany(sent.id, [sent.cid]);
    return { ok: true };
  }),
  answer(routes.setTargets, { id, cids, state }, async (sent, app) => ({
    ok: true,
    changed: await makeBulk(app).setStates(sent.id, sent.cids, sent.state),
  })),
  answer(routes.removeTargets, { id, cids }, async (sent, app) => ({
    ok: true,
    removed: await makeBulk(app).removeMany(sent.id, sent.cids),
  })),
  answer(routes.addTargets, { id, cids }, async (sent, app) => ({ ok: true, ...(await makeBulk(app).add(sent.id, sent.cids)) })),
  answer(
    routes.createTargets,
    { id, items: z.array(z.object({ name: z.string(), website: z.string().optional() })) },
    async (sent, app) => ({ ok: true, ...(await makeBulk(app).create(sent.id, sent.items)) }),
  ),
  answer(routes.resolveTargets, { names: z.string().optional(), listId: z.string().optional() }, async ({ names = '', listId }, app) => {
    const accounts = await accountsOnFile(app);
    if (!listId) return { ok: true, ...matchNames(names, accounts) };
    const ids = await app.use(lists).memberIds(listId);
    const people = app.store.findLiteIds('contact', ['companyId', 'company'], ids);
    return { ok: true, ...companiesOfList(ids, people, accounts) };
  }),
  answer(routes.finishAsk, { id, askId: z.string() }, async (sent, app) => ({
    ok: true,
    changed: await makeBulk(app).askDone(sent.id, sent.askId),
  })),
  answer(routes.listTargets, { id }, async (sent, app) => {
    const bulk = makeBulk(app);
    return { ok: true, rows: await bulk.rows(sent.id), asks: bulk.asks(sent.id) };
  }),
  answer(routes.exportTargets, { id, mark: z.enum(csvMarks).optional() }, async (sent, app) => {
    const zone = app.use(workZones).get(sent.id);
    if (!zone) return refuse(404, 'that zone is not here');
    return { ok: true, name: `Targets of ${zone.name || zone.email}.csv`, csv: csv(await makeBulk(app).rows(sent.id), sent.mark) };
  }),
];
