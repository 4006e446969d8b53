// An account's mail, calls and submissions, as zones show them, and the timeline of the three.
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { isTableName } from '#core/shared/records.ts';
import { people } from '#book/contacts/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { _mailGroupThreads } from '#mail/inbox/shared/turns/threads.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { _cAddrs } from '#mail/mailbox/shared/inbox-lists.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _emailThreadSegments } from '#mail/mailbox/shared/reading/segments.ts';
import { mailTexts, recordMail, type HistoryMail } from '#mail/mailbox/shared/record-mail.ts';
import type { Block } from '../../shared/blocks.ts';
import { _stripCommonSig, submissionEvents, threadKey, timelineOf, type AccountCall, type AccountThread } from '../../shared/material.ts';
import type { TimelineEvent } from '../../shared/payload.ts';
import { isLive, type Refreshed } from '../../shared/zone.ts';
import { publishing, type ZoneMaterial } from '../door.ts';
import { callsOf } from './calls.ts';
import { submissionsOf } from './submissions.ts';

const mostThreads = 40;
const messagesAtOnce = 100;
/** Their pages are built from records of their own. */
const withoutTimeline = new Set(['buyer_zone', 'seller_zone', 'work_zone', 'booking']);

/** Whether a mail has somebody of the record on it, only the user's own side, or others besides: all may be filed with it. */
async function makeSideOf(app: App, type: string, id: string): Promise<(mail: HistoryMail) => 'theirs' | 'ours' | 'others'> {
  const own = _ownMailIdentity(app.loadConfig());
  const record = (isTableName(type) && app.store.get(type, id)) || { id };
  const known = new Set((await app.use(people).around(type, { ...record })).flatMap(_cAddrs));
  const domains = [ownDomain(firstText(record, 'companyUrl')), ...[...known].map(_domainFromEmail)];
  const sites = new Set(domains.filter((domain) => domain && !isFreeMail(domain)));
  const isOurs = (address: string): boolean => own.emails.includes(address) || own.domains.includes(_domainFromEmail(address));
  return ({ from, to, cc, contactEmail }) => {
    const addresses = [from, to, cc, contactEmail].flatMap(_emailHeaderAddrs).map(({ email }) => email);
    const outside = addresses.filter((address) => !isOurs(address));
    if (outside.some((address) => known.has(address) || sites.has(_domainFromEmail(address)))) return 'theirs';
    return addresses.length && !outside.length ? 'ours' : 'others';
  };
}

export function makeZoneMaterial(app: App): ZoneMaterial {
  const { store } = app;
  const _roomEntityCalls = (entityType: string, id: string): Promise<AccountCall[]> => callsOf(app, entityType, id);

  async function _roomEntityEmails(entityType: string, id: string): Promise<AccountThread[]> {
    const type = entityType || 'company';
    const { emails } = await askSelf(app, recordMail, { id, type });
    const sideOf = await makeSideOf(app, type, id);
    // A friend at the account may also write to the user's private mailbox.
    const told = emails.filter(({ isPrivate }) => !isPrivate);
    const sided = told.map((mail) => ({ ...mail, at: mail.sentAt, side: sideOf(mail) })).filter(({ side }) => side !== 'ours');
    const grouped = _mailGroupThreads(sided)
      .slice(0, mostThreads)
      .map(({ title, msgs }) => {
        // What was asked of a supplier or a partner in the midst of it was not for them.
        const withThem = msgs.filter(({ side }) => side === 'theirs');
        return { title, msgs: withThem.length ? withThem : msgs };
      });
    const ids = grouped.flatMap(({ msgs }) => msgs.map((mail) => mail.id));
    const texts: Record<string, string> = {};
    for (let at = 0; at < ids.length; at += messagesAtOnce)
      Object.assign(texts, (await askSelf(app, mailTexts, { ids: ids.slice(at, at + messagesAtOnce).join() })).texts);
    const threads: AccountThread[] = [];
    await eachInSteps(grouped, ({ title, msgs }) => {
      const messages = msgs.map((mail) => ({
        id: mail.id,
        dir: mail.direction === 'outbound' ? ('out' as const) : ('in' as const),
        from: mail.from ?? '',
        at: mail.at,
        // What it quotes may never have been meant for every reader.
        body: _emailThreadSegments(texts[mail.id] ?? '')[0]?.text ?? '',
      }));
      threads.push({ key: threadKey(msgs[0]?.id), subject: title, msgs: messages });
    });
    _stripCommonSig(threads.flatMap(({ msgs }) => msgs));
    return threads;
  }

  function _roomIntakeEvents(entityType: string, id: string): TimelineEvent[] {
    const type = entityType || 'company';
    return submissionEvents(submissionsOf(isTableName(type) ? store.get(type, id) : null), app.loadConfig().userName);
  }

  async function _roomAutoEvents(entityType: string, id: string, blocks: readonly Block[] = []): Promise<TimelineEvent[]> {
    return timelineOf(await _roomEntityCalls(entityType, id).catch(() => []), _roomIntakeEvents(entityType, id), blocks);
  }

  async function _roomAutoRefresh(entityType: string, entityId: string, why = ''): Promise<Refreshed> {
    const type = entityType || 'company';
    const zones = (await store.find('prospect_room', { entityId })).filter(
      (zone) => (zone.entityType || 'company') === type && !withoutTimeline.has(type) && isLive(zone) && !zone.teamZone && zone.content,
    );
    const calls = zones.length ? await _roomEntityCalls(type, entityId).catch(() => []) : [];
    const rooms: Refreshed['rooms'] = [];
    for (const { id, roomToken } of zones) {
      let fresh: TimelineEvent[] | undefined;
      const fields = { autoRefreshedAt: new Date(app.now()).toISOString(), autoRefreshWhy: why };
      try {
        await app.use(publishing).republish(
          id,
          ({ autoEvents = [], ...content }) => {
            const events = timelineOf(calls, _roomIntakeEvents(type, entityId), content.blocks ?? []);
            fresh = isDeepStrictEqual(events, autoEvents) ? undefined : events;
            return fresh && { ...content, ...(fresh.length > 0 && { autoEvents: fresh }) };
          },
          // The timeline writes itself: its followers are only told of what somebody added.
          { fields, quiet: true },
        );
        rooms.push(fresh ? { id, events: fresh.length } : { id, unchanged: true });
        // The token is the page's secret, so the log has only its beginning.
        const newest = fresh?.slice(0, 3).map(({ title }) => title);
        if (newest) app.log(`[room] ${roomToken?.slice(0, 8)} republished with a fresh timeline (${why || 'auto'}): ${newest.join(' | ')}`);
      } catch (error) {
        rooms.push({ id, error: reasonOf(error) });
        app.log(`[room] auto-refresh failed for ${id}: ${reasonOf(error)}`);
      }
    }
    return { refreshed: rooms.filter(({ events }) => events !== undefined).length, rooms };
  }

  return { _roomEntityEmails, _roomEntityCalls, _roomIntakeEvents, _roomAutoEvents, _roomAutoRefresh };
}
