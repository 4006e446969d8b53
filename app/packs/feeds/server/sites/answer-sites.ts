import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { listings } from '#packs/homes/server/door.ts';
import * as routes from '../../shared/sites.ts';
import type { ListingSource } from '../../shared/sites.ts';
import { _siteDupeScan, mergeDoubled } from './doubles.ts';
import { sitePulls } from './pull-site.ts';
import { _siteSources, _siteSourceUpsert } from './sources.ts';

function startPull(app: App, { url, agent }: ListingSource): { ok: true } {
  // It counts as running before this is answered.
  const pull = app.use(sitePulls)._sitePullRun(url, { agent });
  app.after('the pull of a listing site', 0, () => pull);
  return { ok: true };
}
function whyBusy(app: App): Reply | undefined {
  const { running, url } = app.use(sitePulls).status();
  return running ? refuse(409, `${URL.parse(url)?.host ?? 'A site'} is being read. Wait for its end, then try again.`) : undefined;
}
const offeredType = (app: App) => app.use(listings).onOffer()[0]?.type;

const choices = { agent: z.string().trim().optional(), agentLabel: z.string().trim().optional(), auto: z.boolean().optional() };
const id = z.string();

export const answerSites: Answered[] = [
  answer(routes.sitePullStatus, {}, (_, app) => ({ ok: true, ...app.use(sitePulls).status() })),
  answer(
    routes.pullSite,
    { url: z.string(), ...choices },
    async (sent, app) => whyBusy(app) ?? startPull(app, await _siteSourceUpsert(app, sent)),
  ),
  answer(routes.updateSource, { id, ...choices, remove: z.boolean().optional() }, async ({ id: key, remove, ...fields }, app) => {
    const source = _siteSources(app.loadConfig()).find((one) => one.id === key);
    if (!source) return refuse(404, 'This site is not on the list any more.');
    if (remove) await app.saveConfig((now) => ({ listingSources: _siteSources(now).filter((one) => one.id !== key) }));
    else await _siteSourceUpsert(app, { url: source.url, ...fields });
    return { ok: true };
  }),
  answer(routes.runSource, { id }, (sent, app) => {
    const source = _siteSources(app.loadConfig()).find((one) => one.id === sent.id);
    return source ? (whyBusy(app) ?? startPull(app, source)) : refuse(404, 'This site is not on the list any more.');
  }),
  answer(routes.findDoubles, {}, async (_, app) => {
    const found = await _siteDupeScan(app, offeredType(app));
    return { ok: true, count: found.listings.length + found.properties.length, ...found };
  }),
  answer(routes.mergeDoubles, { apply: z.literal(true) }, async (_, app) => {
    const done = await mergeDoubled(app, offeredType(app));
    return { ok: true, count: done.listings + done.properties, ...done };
  }),
];
