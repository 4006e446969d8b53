/** The agent's "Find my home" link: keeps its page current, takes in what buyers send, and sends them their own page. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { ownName } from '#core/shared/self.ts';
import { firstNameOf, greetedAs } from '#book/contacts/shared/called-name.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isWaitingDraft, sendDraft } from '#day/briefs/shared/send-draft.ts';
import type { Proposal } from '#ai/agents/shared/proposal.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { postTo } from '#outreach/tracking/server/door.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { noteInvite } from '#zones/mails/server/door.ts';
import type { BuyerAnswer, FindAgent, FindInbox, FindLink, FindPage, FindRow } from '../../shared/find/find.ts';
import { findLink, findRows, publishFind, rotateFind, sendFind } from '../../shared/find/find.ts';
import { createBuyerZone, publishBuyerZone } from '../../shared/buyer-zone.ts';
import { listings } from '../door.ts';
import { searches } from '../matching/searches.ts';
import { _bzZonesForContact, _sdAgentCard } from '../zones/zone-records.ts';
import { fileRow, SOURCE } from './filing.ts';

const dayMs = 86_400_000;
const PHOTO_MAX = 300_000;
const served = /^(?:yes|y|true|1|served?)$/i;

type Sent = NonNullable<typeof sendFind.answer> | Reply;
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
      const sent = sending.get(id) ?? send(app, id).finally(() => sending.delete(id));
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
        let sentAt = row.sentAt ?? '';
        const draft = !sentAt && row.draftId ? store.get('email_send', row.draftId) : null;
        // It left by "Waiting on you", or by the user's own mail program.
        if (draft && /^(?:sent|superseded|handed_off)$/.test(text(draft.status))) {
          sentAt = text(draft.sentAt) || new Date(app.now()).toISOString();
          await sentTheirPage(app, row.id, sentAt).catch(() => {});
        }
        const { id, contactId, needId, zoneId, matches, textOk, count, words } = row;
        const name = displayName('contact', contact);
        rows.push({
          id,
          contactId,
          name,
          hasAgent: /^yes$/i.test(text(contact.hasAgent)),
          needId,
          zoneId,
          matches,
          at: row.filedAt || row.at,
          sentAt,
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

/** Who was sent their page needs no invite to it. */
async function noteInvited(app: App, contactId: string, at: string): Promise<void> {
  const page = _bzZonesForContact(app, contactId).find(isLive);
  const rooms = page ? await app.store.find('prospect_room', { entityId: page.id }) : [];
  for (const { id, content } of rooms) {
    const [ref] = Object.entries(content?.viewers ?? {}).find(([, reader]) => reader.id === contactId) ?? [];
    if (ref) noteInvite(app, id, ref, at);
  }
}

/** Whatever still offers to send it waits no longer. */
async function sentTheirPage(app: App, id: string, sentAt: string): Promise<void> {
  const row = await app.store.patch('find_inbox', id, { sentAt }, { actor: 'system' });
  if (row) await noteInvited(app, row.contactId, sentAt);
  const offer = row?.proposalId ? (app.store.get('automation_pending', row.proposalId) as Proposal | null) : null;
  // One that is being carried out, or was handed over with its draft, is settled there.
  if (offer?.status !== 'pending' || offer.claimedAt || offer.action?.draftId) return;
  await app.store.patch('automation_pending', offer.id, { status: 'ran', resolvedAt: sentAt }, { actor: 'system' });
}

/** The composer has sent the mail with their page; its draft is gone by now. */
export async function pageLeftByComposer(draftId: string, app: App): Promise<void> {
  for (const { id, sentAt } of await app.store.find('find_inbox', { draftId }))
    if (!sentAt) await sentTheirPage(app, id, new Date(app.now()).toISOString());
}

/** Publishes the buyer's page. The agent may have put them on their partner's meanwhile, or deleted the one made for them. */
async function pageOfTheirs(app: App, { contactId, zoneId }: FindInbox): Promise<NonNullable<typeof publishBuyerZone.answer> | Refused> {
  const pages = _bzZonesForContact(app, contactId);
  const own = pages.find(isLive) ?? pages.find((zone) => zone.id === zoneId) ?? pages[0];
  const made = own ? { ok: true as const, id: own.id } : await app.api(createBuyerZone, { contactIds: [contactId] });
  return made.ok ? app.api(publishBuyerZone, { id: made.id }) : made;
}

async function letterWith(app: App, { needId }: FindInbox, first: string, url: string): Promise<string> {
  // Homes may have come and gone since they wrote.
  const need = app.store.get('buyer_need', needId);
  const { high = 0, mid = 0 } = need ? (await app.use(searches)._bnMatches(need)).counts : {};
  const fitting = high + mid;
  const found = fitting ? ` It begins with ${counted(fitting, 'home')} that ${fitting === 1 ? 'fits' : 'fit'} what you told me.` : '';
  const letter = `Hi ${first},\n\nThank you for telling me what you are looking for. I made you a page of your own, and it follows the market by itself.${found}\n\n${url}\n\nStar what you like, and ask me anything right there.`;
  return [letter, firstNameOf(ownName(app.loadConfig()))].filter(Boolean).join('\n\n');
}

/** Sends from the agent's mailbox; what was sent before is not sent again. */
async function send(app: App, id: string): Promise<Sent> {
  const { store } = app;
  const row = store.get('find_inbox', id);
  const contact = row && store.get('contact', row.contactId);
  if (!row || !contact) return refuse(404, 'This buyer is not on file any more.');
  if (row.sentAt) return { ok: true, note: 'it had been sent already' };
  if (!contact.email) return refuse(409, 'This buyer left no email address. Write to them by phone.');
  const written = store.get('email_send', row.draftId ?? '');
  // What the user made of the mail in the composer goes from there.
  if (written?.kind === 'user_draft' && isWaitingDraft(written))
    return { ok: true, handoff: true, draftId: written.id, proposalId: row.proposalId, reason: 'You edited this email' };
  const published = await pageOfTheirs(app, row);
  if (!published.ok) return refuse(502, published.error);
  const url = published.links[contact.id] || published.url;
  const draftId = row.draftId || newId('FindDraft-', 5);
  const first = greetedAs(contact) || 'there';
  const body = await letterWith(app, row, first, url);
  const mail = { id: draftId, to: contact.email, contactEmail: contact.email, contactId: contact.id, subject: 'Your home search', body };
  await store.put('email_send', { ...mail, kind: 'qvl', source: SOURCE, status: 'generated' }, { actor: 'system' });
  await store.patch('find_inbox', id, { draftId }, { actor: 'system' });
  const gone = await app.api(sendDraft, { id: draftId });
  if (!gone.ok) return refuse(502, gone.error);
  if (gone.eml)
    return { ok: true, handoff: true, draftId, proposalId: row.proposalId, reason: 'zovira could not send from your address on its own' };
  await sentTheirPage(app, id, new Date(app.now()).toISOString());
  const texted =
    row.textOk &&
    !app.store.get('contact', contact.id)?.textOptOut &&
    (await app
      .use(messages)
      ._imsgSendText(text(contact.phone), `Hi ${first}, your home search page is ready: ${url}`)
      .catch(() => false));
  return { ok: true, note: `emailed to ${contact.email}${texted ? ' and texted' : ''}` };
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
