import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { isLive, zonesLike, type Zone } from '#zones/hub/shared/zone.ts';
import { shownLines } from '../shared/highlights.ts';
import { launchExtras, launchStart, ticked, zoneStatus, type Extras, type ExtrasDone, type LaunchStart } from '../shared/launch.ts';
import { docsFor, set, setDocs, status } from './ask/ask.ts';
import { bannerOf, keepHighlights, proposeHighlights } from './highlights.ts';
import { personOf } from './prefill.ts';

/** An account's customer zone, also one that is down: the one that the builder opens. */
async function zoneOf({ store }: App, companyId: string): Promise<Zone | undefined> {
  return zonesLike(await store.find('prospect_room', { entityId: companyId }), { entityType: 'company' })[0];
}

async function start(app: App, companyId: string): Promise<LaunchStart> {
  const account = app.store.get('company', companyId);
  if (!account) throw new Refusal('That account is not on file any more.');
  const zone = await zoneOf(app, companyId);
  const [contacts, shelf, templates] = await Promise.all([
    app.store.find('contact', { companyId }),
    docsFor(app, zone?.id),
    app.store.find('zone_template', {}),
  ]);
  return {
    ok: true,
    company: { id: companyId, name: displayName('company', account) },
    zone: zone ? { id: zone.id, url: zone.url ?? '', askOn: zone.askOn === true, highlightsOn: zone.highlights?.on === true } : null,
    people: ticked(contacts.filter((one) => !isUnderReview(one)).map(personOf), zone?.content),
    resources: shelf.docs.map((row) => ({ ...row, on: row.on || shelf.suggest.includes(row.id) })),
    templates: templates.map(({ id, name }) => ({ id, name })).sort((a, b) => a.name.localeCompare(b.name)),
  };
}

async function setAsk(app: App, id: string, on: boolean, docs: readonly string[]): Promise<NonNullable<ExtrasDone['ask']>> {
  try {
    if (on) await setDocs(app, id, docs);
    const { docsTicked } = await set(app, id, on);
    return { on, resources: docsTicked };
  } catch (error) {
    return { on, resources: 0, error: reasonOf(error) };
  }
}

/** The lines that were kept are shown again; only a zone without any has them written. */
async function setBanner(app: App, id: string, on: boolean): Promise<ExtrasDone['highlights']> {
  const { highlights } = app.store.get('prospect_room', id) ?? {};
  if (!on && !highlights?.on) return undefined;
  const kept = highlights?.items ?? [];
  const wrote = on && !shownLines({ on: true, items: kept }).length;
  try {
    const items = wrote ? (await proposeHighlights(app, id)).proposed : kept;
    const banner = await keepHighlights(app, id, items, on);
    return { count: shownLines(banner).length, wrote };
  } catch (error) {
    return { count: 0, wrote, error: reasonOf(error) };
  }
}

async function extras(app: App, id: string, { ask, docs = [], highlights }: Extras): Promise<ExtrasDone> {
  const chat = ask === undefined ? undefined : await setAsk(app, id, ask, docs);
  const banner = await setBanner(app, id, highlights);
  return {
    ok: true,
    ask: chat,
    highlights: banner,
    needsPublish: bannerOf(app, id).needsPublish || (await status(app, id)).needsPublish,
  };
}

const companyId = z.string();

export const answerLaunch: Answered[] = [
  answer(launchStart, { companyId }, (sent, app) => start(app, sent.companyId)),
  answer(
    launchExtras,
    { id: z.string(), highlights: z.boolean(), ask: z.boolean().optional(), docs: z.array(z.string()).optional() },
    ({ id, ...wanted }, app) => extras(app, id, wanted),
  ),
  answer(zoneStatus, { companyId }, async (sent, app) => {
    const { id = '', url = '', publishedAt = '', ...zone } = (await zoneOf(app, sent.companyId)) ?? ({} as Partial<Zone>);
    return { ok: true, published: isLive(zone), publishedAt, id, url };
  }),
];
