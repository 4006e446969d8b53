/** The agent's "Find my home" link: keeps its page current, and takes in what buyers send. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import { counted } from '#core/shared/counted.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { postTo } from '#outreach/tracking/server/door.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import type { BuyerAnswer, FindAgent, FindLink, FindPage, FindRow } from '../../shared/find/find.ts';
import { findLink, findRows, publishFind, rotateFind, sendFind } from '../../shared/find/find.ts';
import { listings } from '../door.ts';
import { _sdAgentCard } from '../zones/zone-records.ts';
import { fileRow } from './filing.ts';
import { type Sent, sendTheirPage, whenSent } from './send-page.ts';

const dayMs = 86_400_000;
const PHOTO_MAX = 300_000;
const served = /^(?:yes|y|true|1|served?)$/i;

interface LastSweep {
  state: string;
  ok?: boolean;
  busy?: boolean;
  found?: number;
  filed?: number;
  acked?: number;
  skipped?: number;
  error?: string;
  why?: string;
}
export interface FindHome {
  publish(options?: { paused?: boolean | undefined }): Promise<FindLink>;
  rotate(): Promise<void>;
  /** The link of a lost computer that this one replaces. */
  takeOver(token: string): Promise<FindLink>;
  republishIfChanged(): Promise<{ ok: true; skipped?: string; republished?: true; link?: FindLink }>;
  sweep(why: string): Promise<LastSweep>;
  rows(days: number): Promise<FindRow[]>;
  agent(): Promise<FindAgent>;
  /** Builds the buyer's own page and mails it once, however many windows ask for it. */
  send(id: string): Promise<Sent>;
}
export const _findHome: Service<FindHome> = service('the Find my home link');

/** Buyers have the link on cards and signs: what they send by it arrives at the computer that replaces a lost one. */
export const findLinkHandOver: HandOver = {
  kind: 'Find my home link',
  keep: ({ loadConfig }) => [loadConfig().findLink?.token ?? []].flat().filter(Boolean),
  async take(app, token) {
    const link = await app.use(_findHome).takeOver(token);
    // A link of this computer's own stays the one it gives out.
    await app.saveConfig(({ findLink: own }) => (own?.token ? {} : { findLink: link }));
    return 'took';
  },
};

const signature = (page: FindPage): string => createHash('sha256').update(JSON.stringify(page)).digest('hex').slice(0, 32);

export function makeFindHome(app: App): FindHome {
  const { store } = app;
  let last: LastSweep = { state: 'not yet' };
  let isBusy = false;
  const sending = new Map<string, Promise<Sent>>();

  async function call<Answer extends object>(route: string, sent: object): Promise<Answer> {
    const config = app.loadConfig();
    const base = address(config, 'findUrl');
    if (!base) throw new Error(noAddress('findUrl'));
    const { userEmail = '', installId = '', appToken = '' } = config;
    const own = { email: userEmail.trim().toLowerCase(), installId, token: appToken };
    const purpose = 'Look after your Find my home link';
    const said = await postTo<Answer & { ok: true }>(app, base + route, { ...own, ...sent }, purpose, 'The Find my home service');
    if (!said.ok) throw new Error(said.error);
    return said;
  }

  async function agent(): Promise<FindAgent> {
    const config = app.loadConfig();
    const [card, me] = await Promise.all([
      _sdAgentCard(app).catch(() => null),
      app
        .use(listings)
        ._bzMe()
        .catch(() => null),
    ]);
    const photo = card?.photo ?? '';
    const isPhoto = /^https:\/\//i.test(photo) || (/^data:image\/(?:png|jpeg|webp);base64,/.test(photo) && photo.length <= PHOTO_MAX);
    return {
      name: card?.name || (me ? displayName('contact', me) : '') || config.userName || '',
      firm: card?.firm ?? '',
      phone: card?.phone || text(me?.phone) || text(me?.mobile),
      email: card?.email || text(me?.email) || config.userEmail || '',
      photo: isPhoto ? photo : '',
    };
  }

  async function pageFor(): Promise<FindPage> {
    const { findBudgetSteps, findExamples } = app.loadConfig();
    const areas = (await store.find('area'))
      .filter(({ serve }) => served.test(text(serve)))
      .map(({ name, city, state, zips }) => ({ name: text(name), city: text(city), state: text(state), zips: text(zips) }))
      .filter(({ name }) => name)
      .slice(0, 60);
    return {
      agent: await agent(),
      areas,
      ...(Array.isArray(findBudgetSteps) && { budgetSteps: findBudgetSteps }),
      ...(Array.isArray(findExamples) && { examples: findExamples }),
    };
  }

  async function keepLink(change: Partial<FindLink>): Promise<FindLink> {
    const kept = await app.saveConfig(({ findLink: now }) => ({ findLink: { token: '', url: '', paused: false, ...now, ...change } }));
    return kept.findLink!;
  }

  async function publish({ paused }: { paused?: boolean | undefined } = {}): Promise<FindLink> {
    const page = await pageFor();
    if (!page.agent.name) throw new Error('Your name is not set yet: pick who you are in a Rudi Zadu’s You block, then publish again.');
    const { token, url } = await call<Pick<FindLink, 'token' | 'url'>>('/publish', { page, ...(paused !== undefined && { paused }) });
    const now = new Date(app.now()).toISOString();
    return keepLink({ token, url, paused: paused ?? false, sig: signature(page), publishedAt: now });
  }

  /** Files one pulled answer; one that was filed before only lost its acknowledgement. */
  async function take(row: BuyerAnswer): Promise<void> {
    const before = store.get('find_inbox', row.id);
    if (!(before?.filedAt && before.version >= row.updatedAt)) await fileRow(app, row);
  }

  async function pass(why: string): Promise<LastSweep> {
    const kept = app.loadConfig().findLink;
    if (!kept?.token) return { state: 'no link', ok: true };
    let pulled: { link?: Pick<FindLink, 'token' | 'url' | 'paused'>; rows?: BuyerAnswer[] };
    try {
      pulled = await call('/pull', {});
    } catch (error) {
      return { state: 'pull', error: `could not reach the Find my home service: ${reasonOf(error)}` };
    }
    const { link, rows = [] } = pulled;
    if (link && (link.token !== kept.token || link.paused !== kept.paused)) await keepLink(link);
    const done: BuyerAnswer[] = [];
    const faults: string[] = [];
    for (const row of rows) {
      if (!row.id) continue;
      try {
        await take(row);
        done.push(row);
      } catch (error) {
        faults.push(`${row.id}: ${reasonOf(error)}`);
      }
    }
    const counts = { found: rows.length, filed: done.length, skipped: rows.length - done.length };
    let acked = 0;
    if (done.length) {
      try {
        const updatedAt = Object.fromEntries(done.map((row) => [row.id, row.updatedAt]));
        ({ acked } = await call<{ acked: number }>('/ack', { ids: done.map(({ id }) => id), updatedAt }));
      } catch (error) {
        const lost = `filed here, but the ack did not reach the service (they come back next pass and are recognised): ${reasonOf(error)}`;
        return { state: 'ack', ...counts, error: lost };
      }
      app.log(`[find] ${counted(done.length, 'buyer')} from the link filed`);
    }
    return {
      state: rows.length ? 'filed' : 'nothing new',
      ok: !faults.length,
      ...counts,
      acked,
      error: faults.slice(0, 3).join(' | '),
      why,
    };
  }

  async function sweep(why: string): Promise<LastSweep> {
    if (isBusy) return { ...last, busy: true };
    isBusy = true;
    try {
      return (last = await pass(why));
    } finally {
      isBusy = false;
    }
  }

  return {
    publish,
    agent,
    takeOver: (token) => call<FindLink>('/takeOver', { link: token }).then(({ url, paused }) => ({ token, url, paused })),
    async rotate() {
      const { token, url } = await call<Pick<FindLink, 'token' | 'url'>>('/rotate', {});
      await keepLink({ token, url, paused: false });
    },
    async republishIfChanged() {
      const { findLink: kept } = app.loadConfig();
      if (!kept?.token) return { ok: true, skipped: 'no link' };
      if (signature(await pageFor()) === kept.sig) return { ok: true, skipped: 'unchanged' };
      const link = await publish({ paused: kept.paused });
      app.log('[find] link page republished (areas or agent card changed)');
      return { ok: true, republished: true, link };
    },
    sweep,
    send(id) {
      const sent = sending.get(id) ?? sendTheirPage(app, id).finally(() => sending.delete(id));
      sending.set(id, sent);
      return sent;
    },
    async rows(days) {
      // Whoever looks sees soon who wrote a moment ago.
      void sweep('a look').catch((error: unknown) => app.log(`[find] ${reasonOf(error)}`));
      const since = new Date(app.now() - (days > 0 ? days : 7) * dayMs).toISOString();
      const recent = (await store.find('find_inbox')).filter((row) => (row.filedAt || row.at) >= since);
      const rows: FindRow[] = [];
      for (const row of recent.toSorted((a, b) => (a.filedAt < b.filedAt ? 1 : -1))) {
        const contact = store.get('contact', row.contactId);
        if (!contact) continue;
        const { id, contactId, needId, zoneId, matches, textOk, count, words } = row;
        rows.push({
          id,
          contactId,
          name: displayName('contact', contact),
          hasAgent: /^yes$/i.test(text(contact.hasAgent)),
          needId,
          zoneId,
          matches,
          at: row.filedAt || row.at,
          sentAt: await whenSent(app, row),
          textOk,
          count,
          words: words.slice(0, 200),
        });
      }
      return rows;
    },
  };
}

export async function lookAfterLink(app: App, why: string): Promise<void> {
  const link = app.use(_findHome);
  await link.sweep(why);
  const { findLink: kept } = app.loadConfig();
  // Who did without buyers' searches has no place for what buyers send.
  if (kept?.token && !kept.paused && !app.use(customTypes).all().has('buyer_need'))
    return void (await link.publish({ paused: true }).catch((error: unknown) => app.log(`[find] not paused: ${reasonOf(error)}`)));
  await link.republishIfChanged().catch((error: unknown) => app.log(`[find] republish: ${reasonOf(error)}`));
}

const monthOf = (app: App): number => {
  const monthAt = (time: number): string => localDay(new Date(time)).slice(0, 7);
  const month = monthAt(app.now());
  return app.store.findLite('find_inbox', ['at']).filter(({ at }) => monthAt(Date.parse(text(at))) === month).length;
};

export const answerFind: Answered[] = [
  answer(findLink, {}, async (_, app) => {
    const { findLink: link } = app.loadConfig();
    return { ...(link?.token && { link }), agent: await app.use(_findHome).agent(), month: monthOf(app) };
  }),
  answer(publishFind, { paused: z.boolean().optional() }, async ({ paused }, app) => {
    try {
      return { ok: true, link: await app.use(_findHome).publish({ paused }) };
    } catch (error) {
      return refuse(409, reasonOf(error));
    }
  }),
  answer(findRows, { days: z.coerce.number().max(3660).optional() }, async ({ days = 7 }, app) => ({
    rows: await app.use(_findHome).rows(days),
    month: monthOf(app),
  })),
  answer(rotateFind, {}, async (_, app) => {
    try {
      await app.use(_findHome).rotate();
      return { ok: true };
    } catch (error) {
      return refuse(502, reasonOf(error));
    }
  }),
  answer(sendFind, { id: z.string().min(1) }, ({ id }, app) => app.use(_findHome).send(id)),
];
