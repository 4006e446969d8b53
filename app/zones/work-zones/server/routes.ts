import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { refuse, Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { publishing, rooms, workZoneHelpers } from '#zones/hub/server/door.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import * as routes from '../shared/routes.ts';
import { slackOf } from '../shared/slack.ts';
import { candidates, shown } from './core.ts';
import { workZones } from './door.ts';
import { fileDrop, showDrop } from './drops.ts';
import { orLater } from './publish.ts';

/** A page that takes longer than this is put together behind the answer. */
const patienceMs = 25_000;

const text = z.string().optional();
const person = z.object({ email: z.string(), name: text, title: text, role: text, org: text, outside: z.boolean().optional() });
const id = z.string();

function zoneOf(app: App, wanted: string): WorkZone {
  const zone = app.use(workZones).get(wanted);
  if (!zone) throw new Refusal('This Work Zone is not on file any more.');
  return zone;
}

/** What the owner's view says of a page, read without the page itself. */
function outlineOf({ store }: App, id: string): Pick<Zone, 'url' | 'previewKey' | 'roomToken' | 'unpublishedAt' | 'content'> | undefined {
  if (!id) return undefined;
  const fields = ['url', 'previewKey', 'roomToken', 'unpublishedAt', 'content.publishedAt', 'content.viewers'];
  const [row] = store.rawAll<{ found: string }>(
    `SELECT json_extract(data, ${fields.map((field) => `'$.${field}'`).join()}) AS found FROM prospect_room WHERE id = ?`,
    [id],
  );
  if (!row) return undefined;
  const [url, previewKey, roomToken, unpublishedAt, publishedAt, viewers] = JSON.parse(row.found) as never[];
  return { url, previewKey, roomToken, unpublishedAt, content: { publishedAt, viewers: viewers ?? {} } };
}

async function publish(app: App, wanted: string): Promise<NonNullable<typeof routes.publishWorkZone.answer>> {
  const zones = app.use(workZones);
  const zone = zoneOf(app, wanted);
  const going = zones.publish(zone, 'update now', true);
  const late = Symbol('late');
  const first = await Promise.race([going, new Promise<typeof late>((done) => setTimeout(done, patienceMs, late).unref())]);
  if (first !== late) {
    const { accounts, blocks, unchanged, url } = first;
    return { ok: true, accounts, blocks, unchanged, url };
  }
  going.catch((error: unknown) => app.log(`[work-zone] the page of ${zone.email} did not go up: ${reasonOf(error)}`));
  return { ok: true, building: true, accounts: (await zones.accountsOf(zone)).length };
}

async function search(app: App, q: string): Promise<{ id: string; name: string; domain: string }[]> {
  const found = q.trim().length < 2 ? [] : (await askSelf(app, recordSearch, { type: 'company', q, mode: 'work' })).results;
  const domainOf = (companyId: string): string => {
    const site = firstText(app.store.get('company', companyId) ?? {}, 'companyUrl', 'website', 'domain');
    return URL.parse(/^https?:/i.test(site) ? site : `https://${site}`)?.hostname.replace(/^www\./, '') ?? '';
  };
  return found.flatMap((one) => (one.otherSide ? [] : { id: one.id, name: one.name, domain: domainOf(one.id) }));
}

export const answerWorkZones: Answered[] = [
  answer(routes.listWorkZones, {}, async (_, app) => ({ ok: true, zones: await app.use(workZones).list() })),
  answer(routes.getWorkZone, { id, brief: text, asRead: text }, async (sent, app) => {
    const zones = app.use(workZones);
    const zone = zones.get(sent.id);
    if (!zone) return refuse(404, 'not found');
    const room = sent.brief ? outlineOf(app, zone.roomId ?? '') : app.store.get('prospect_room', zone.roomId ?? '');
    const live = Boolean(room && isLive(room) && !zone.unpublishedAt);
    const stillOpen = live ? undefined : (await app.use(publishing).stillOpen()).get(room?.roomToken);
    const { snap: _, ...record } = zone;
    return {
      ok: true,
      zone: { ...record, pageTitle: zones.titleFor(zone) },
      accounts: (await zones.accountsOf(zone)).map(shown),
      url: room?.url ?? zone.url ?? '',
      previewKey: room?.previewKey ?? '',
      live,
      ...(stillOpen && { stillOpen }),
      content: sent.asRead && live ? await app.use(rooms).pageAsRead(room as Zone) : (room?.content ?? {}),
    };
  }),
  answer(routes.workZonePeople, {}, async (_, app) => ({ ok: true, people: await candidates(app, app.use(workZones)) })),
  answer(routes.findAccounts, { q: z.string().max(1000) }, async ({ q }, app) => ({ ok: true, companies: await search(app, q) })),
  answer(
    routes.shareWorkZone,
    { person, accountId: text, accountName: text, tell: text, forYou: text, by: text, lens: text, demo: text },
    async (sent, app) => ({ ok: true, ...(await app.use(workZones).share(sent)) }),
  ),
  answer(
    routes.setUpWorkZone,
    {
      person: person.extend({ lens: text }),
      accounts: z.array(z.object({ cid: text, id: text, tell: text })),
      excluded: z.array(z.string()).optional(),
      notify: text,
      by: text,
    },
    async (sent, app) => ({ ok: true, ...(await app.use(workZones).setup(sent)) }),
  ),
  answer(routes.publishWorkZone, { id }, (sent, app) => publish(app, sent.id)),
  answer(routes.removeFromWorkZone, { id, accountId: z.string() }, async (sent, app) => {
    const zone = zoneOf(app, sent.id);
    await app.use(workZones).removeAccount(zone, sent.accountId);
    if (zone.roomId && !zone.unpublishedAt)
      await orLater(app.use(workZones).publish(zone, 'account taken off', true), 'The account leaves the page');
    return { ok: true };
  }),
  answer(routes.unpublishWorkZone, { id }, async (sent, app) => {
    await app.use(workZoneHelpers).takeDown(sent.id);
    return { ok: true };
  }),
  answer(routes.notifyReader, { id, notify: z.string() }, async (sent, app) => ({
    ok: true,
    notify: await app.use(workZones).setNotify(zoneOf(app, sent.id), sent.notify),
  })),
  answer(routes.slackLink, {}, (_, { loadConfig }) => ({ ok: true, url: loadConfig().slackProfileUrl ?? '' })),
  answer(routes.saveSlackLink, { url: z.string() }, async ({ url: given }, app) => {
    const url = given.trim();
    if (url && !slackOf(url))
      return refuse(400, 'That is no link to a Slack profile. In Slack it begins with https:// and ends with your user id.');
    await app.saveConfig({ slackProfileUrl: url || undefined });
    return { ok: true, url };
  }),
  answer(routes.saveDrop, { id, h: z.string(), accountId: z.string() }, async (sent, app) => ({
    ok: true,
    filename: await fileDrop(app, app.use(workZones), sent),
  })),
  answer(routes.droppedFile, { id, h: z.string() }, (sent, app) => showDrop(app, zoneOf(app, sent.id), sent.h)),
  answer(routes.refreshWorkZones, { why: text }, async ({ why }, app) => ({ ok: true, ...(await app.use(workZones).refresh(why)) })),
];
