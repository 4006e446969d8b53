// One mail on its way: sent from here, or handed to the cloud ahead of its time; and what became of it.
import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { nameIndex } from '#book/search/server/door.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { NotSent } from '#mail/mailbox/shared/outgoing.ts';
import { beginningOf } from '#mail/mailbox/shared/reading/segments.ts';
import { claimJudge } from '#outreach/sequences/server/door.ts';
import { cutShort } from '#outreach/sequences/shared/scheduled-email.ts';
import { _seqCloud, systemMail, trackedSends, type SendDescription } from '#outreach/tracking/server/door.ts';
import type { QueueFate } from '#outreach/tracking/shared/hosted.ts';
import { _trackOpenSuspect } from '#outreach/tracking/shared/open-suspect.ts';
import type { Campaign, SeriesMail, Step, Track, Via } from '../shared/campaign.ts';
import type { SeriesAct } from './door.ts';
import { stepNamed } from '../shared/plan.ts';
import { recall } from './write.ts';
import { accountOf, change } from './world.ts';

/** Names this run of the server in what it has under way. */
export const thisRun: Service<string> = service('this run of the series');
const hourMs = 3_600_000;
const dayMs = 24 * hourMs;
const iso = (ms: number): string => new Date(ms).toISOString();

export interface Place {
  roomId: string;
  ref: string;
  key: string;
}
export function stepAt({ tracks }: Campaign, { ref, key }: Omit<Place, 'roomId'>): { track?: Track; step?: Step } {
  const track = Object.hasOwn(tracks, ref) ? tracks[ref] : undefined;
  const step = track?.steps.find((one) => one.key === key);
  return { ...(track && { track }), ...(step && { step }) };
}

/** Changes one mail as it stands at this moment; gives it as it was before. */
async function changeStep(
  app: App,
  place: Place,
  edit: (step: Step, campaign: Campaign, track: Track) => unknown,
): Promise<Step | undefined> {
  let before: Step | undefined;
  await change(app, place.roomId, (campaign) => {
    const { track, step } = stepAt(campaign, place);
    if (!track || !step) return;
    before = { ...step };
    edit(step, campaign, track);
  });
  return before;
}

/**
 * When a mail goes: on its day of the series. Where the ones before went late, it keeps its distance from them, to half a day,
 * so that nobody gets in a week what was written for two.
 */
export function dueAt({ startedAt = '' }: Campaign, track: Track, { key }: Pick<Step, 'key'>): number {
  const [began, { day }] = [Date.parse(track.startedAt || startedAt) || 0, stepNamed(key)];
  const free = track.steps.flatMap((step) => {
    const went = Date.parse((step.status === 'handed' ? step.cloudSendAt : step.sentAt) ?? '');
    return step.key === key || !went ? [] : went + Math.max(1, day - stepNamed(step.key).day - 0.5) * dayMs;
  });
  return Math.max(began + day * dayMs, ...free);
}

/** Whether nothing stands in the way of sending a mail: neither the owner, nor the cloud that may still hold it. */
export function canLeave({ status, _cancel }: Campaign, track: Track, { status: own, claim, handing, cloudId, skip }: Step): boolean {
  if (status !== 'active' || track.status !== 'active' || skip || claim || handing) return false;
  return (own === 'approved' || own === 'queued') && !(cloudId && _cancel.includes(cloudId));
}

function aboutOf(app: App, roomId: string): Pick<SendDescription, 'entityType' | 'entityId'> {
  const zone = app.store.get('prospect_room', roomId);
  return { entityType: zone?.entityType || 'company', entityId: zone?.entityId ?? '' };
}

interface Went {
  ok: true;
  via: Via;
  trackToken?: string;
  messageId?: string;
}
type Outgoing = Pick<Step, 'subject' | 'html' | 'text'> & { to: string; place: Place };

async function sendOwn(app: App, { to, subject, html, text, place }: Outgoing): Promise<Went | NotSent> {
  const config = app.loadConfig();
  const messageId = `<${randomUUID()}@${(app.use(sending).leavesFrom(config, {}) || config.userEmail || '').split('@')[1]?.trim() || 'zovira.app'}>`;
  const sent = await app.use(sending)._sendEmailDirect(config, {
    purpose: 'outreach',
    to: [to],
    subject,
    html,
    text,
    headers: { 'Message-ID': messageId },
    about: aboutOf(app, place.roomId),
    onLeaving: ({ tracked }) =>
      changeStep(app, place, (step) => step.claim && Object.assign(step.claim, { leaving: true, to, subject, messageId, tracked })),
  });
  if (!sent.ok) return sent;
  return { ok: true, via: 'own', messageId: sent.messageId || messageId, ...(sent.trackId && { trackToken: sent.trackId }) };
}

/** What the user's own mailbox does to every body; the footer's link is an opt-out only once it is tracked. */
async function prepared(app: App, { to, html }: Pick<Outgoing, 'to' | 'html'>): ReturnType<ReturnType<typeof tracks>['_trackPrepare']> {
  const config = app.loadConfig();
  return tracks(app)._trackPrepare(config, tracks(app)._unsubAppend(config, html, to));
}
const tracks = (app: App): NonNullable<(typeof trackedSends)['type']> => app.use(trackedSends);

async function sendRelay(app: App, { to, subject, html, text, place }: Outgoing): Promise<Went | NotSent> {
  const config = app.loadConfig();
  const { html: body, trk } = await prepared(app, { to, html });
  await changeStep(app, place, (step) => step.claim && Object.assign(step.claim, { leaving: true }));
  const sent = await app
    .use(systemMail)
    ._sendSystemEmail(config, { purpose: 'outreach', to, subject, html: body, text, fromName: ownName(config), kind: 'zone_series' });
  if (!sent.ok) return sent;
  await tracks(app)._trackRecordSend(trk, { ...aboutOf(app, place.roomId), to, subject, via: 'relay' });
  return { ok: true, via: 'relay', ...(trk && { trackToken: trk.token }) };
}

function went(step: Step, at: string, more: Partial<Step>): void {
  for (const field of ['claim', 'handing', 'error', 'heldWhy'] as const) delete step[field];
  Object.assign(step, { status: 'sent', sentAt: at, ...more });
}

/** Sends one mail now. It is marked first, so that it goes once whoever asks for it, and whatever happens to the server. */
export async function sendStep(app: App, place: Place): Promise<{ ok: true } | NotSent> {
  let mail: (Outgoing & { via: Via }) | undefined;
  await changeStep(app, place, (step, campaign, track) => {
    if (!canLeave(campaign, track, step)) return;
    step.claim = { at: iso(app.now()), run: app.use(thisRun) };
    mail = { to: track.email, subject: step.subject, html: step.html, text: step.text, place, via: campaign.via };
  });
  if (!mail) return { ok: false, error: 'It has already been sent.' };
  const sent = await (mail.via === 'relay' ? sendRelay : sendOwn)(app, mail).catch((error: unknown): NotSent => ({
    ok: false,
    error: reasonOf(error),
  }));
  const error = sent.ok ? '' : (sent.error || 'not sent').slice(0, 200);
  await changeStep(app, place, (step) => {
    if (sent.ok) {
      const { via, trackToken, messageId } = sent;
      return went(step, iso(app.now()), { via, ...(trackToken && { trackToken }), ...(messageId && { messageId }) });
    }
    delete step.claim;
    if (step.status === 'held') return;
    if (sent.outcome === 'held') return void Object.assign(step, { status: 'held', heldWhy: error });
    // Nothing went out, and a later pass may fare better; until then the owner sees why it waits.
    Object.assign(step, { error, ...(sent.outcome !== 'later' && { status: 'error' }) });
  });
  return sent.ok ? { ok: true } : { ...sent, error };
}

const cloudIdOf = ({ roomId, ref, key }: Place, hands: number): string =>
  `zc-${roomId}-${ref}-${key}-${hands}`.replace(/[^\w-]/g, '').slice(0, 80);

/**
 * Hands one mail to the cloud; true when the cloud took it. What is under way is written down first: where no answer comes,
 * the mail is taken back before anybody else sends it.
 */
export async function handStep(app: App, place: Place, sendAt: number): Promise<'taken' | 'held' | 'refused' | 'off'> {
  let mail: { to: string; id: string; step: Step } | undefined;
  await changeStep(app, place, (step, campaign, track) => {
    if (!canLeave(campaign, track, step)) return;
    step.hands = (step.hands ?? 0) + 1;
    Object.assign(step, { cloudId: cloudIdOf(place, step.hands), handing: app.use(thisRun) });
    mail = { to: track.email, id: step.cloudId!, step: { ...step } };
  });
  if (!mail) return 'refused';
  const { to, id, step: words } = mail;
  const { subject, text } = words;
  const config = app.loadConfig();
  const { html, trk } = await prepared(app, { to, html: words.html });
  const item = { purpose: 'outreach' as const, id, sendAt, to, subject, html, text, fromName: ownName(config), kind: 'zone_series' };
  const result = await app.use(_seqCloud).hand(config, '/seqQueue', item);
  if (result.ok) await tracks(app)._trackRecordSend(trk, { ...aboutOf(app, place.roomId), to, subject, via: 'relay', sendAt: iso(sendAt) });
  const sentAt = result.error === 'already sent' ? iso(result.sentAt ?? app.now()) : '';
  await changeStep(app, place, (step, campaign) => {
    // Taken back meanwhile: its id is on the list of what the cloud must give up.
    if (step.handing !== app.use(thisRun) || step.cloudId !== id) return;
    if (result.lost) return recall(campaign, step);
    delete step.handing;
    if (sentAt) went(step, sentAt, { via: 'relay' });
    else if (result.ok)
      Object.assign(step, { status: 'handed', cloudSendAt: iso(sendAt), handedAt: iso(app.now()), ...(trk && { trackToken: trk.token }) });
    else {
      delete step.cloudId;
      if (result.held) Object.assign(step, { status: 'held', heldWhy: result.error });
    }
  });
  if (result.ok || sentAt) return 'taken';
  if (result.held) return 'held';
  return result.notDeployed || result.lost ? 'off' : 'refused';
}

async function sentByCloud(app: App, place: Place, at: string, unconfirmed = false): Promise<void> {
  const before = await changeStep(app, place, (step) => went(step, at, { via: 'relay', ...(unconfirmed && { cloudUnconfirmed: true }) }));
  if (before?.trackToken) await app.store.patch('email_track', before.trackToken, { sentAt: at }, { actor: 'system' });
}

/** Takes back what the cloud must give up. An id stays on the list until the cloud says what became of it. */
export async function flushCancel(app: App, roomId: string): Promise<{ ok: true } | { ok: false; error: string }> {
  const campaign = await change(app, roomId, () => {});
  const ids = campaign?._cancel ?? [];
  if (!campaign || !ids.length) return { ok: true };
  const answer = await app.use(_seqCloud).call(app.loadConfig(), '/seqCancel', { ids, final: true });
  if (!answer.ok && !answer.notDeployed) return { ok: false, error: answer.error };
  const fates = answer.ok ? answer.items : ids.map((id): QueueFate => ({ id, status: 'unknown' }));
  for (const { id, status, sentAt } of fates) {
    if (status !== 'sent') continue;
    const track = Object.values(campaign.tracks).find(({ steps }) => steps.some((step) => step.cloudId === id));
    const step = track?.steps.find((one) => one.cloudId === id);
    if (track && step) await sentByCloud(app, { roomId, ref: track.ref, key: step.key }, iso(sentAt ?? app.now()));
  }
  const settled = new Set(fates.filter(({ status }) => status !== 'sending' && status !== 'waiting').map(({ id }) => id));
  await change(app, roomId, (now) => (now._cancel = now._cancel.filter((id) => !settled.has(id))));
  return { ok: true };
}

/** Takes back mails whose series, or whose place in it, is gone. */
export const recalling: Retried<{ ids: string[] }> = {
  kind: 'series-mail-back',
  async attempt({ ids }, app) {
    const answer = await app.use(_seqCloud).call(app.loadConfig(), '/seqCancel', { ids, final: true });
    if (!answer.ok && !answer.notDeployed) throw new Error(answer.error);
  },
};

/** Whoever is gone from a series, as after an erase, gets nothing of what the cloud still holds for them. */
export async function recallLost(app: App, before: Campaign, now?: Campaign): Promise<void> {
  const ids = Object.entries(before.tracks).flatMap(([ref, { steps }]) =>
    now && Object.hasOwn(now.tracks, ref)
      ? []
      : steps.flatMap(({ status, handing, cloudId }) => ((status === 'handed' || handing) && cloudId) || []),
  );
  if (ids.length) await app.use(retries).ensure(recalling, ids[0]!, { ids });
}

/** Reads back what the cloud did with the mails that it holds, asking once for all. */
export async function pullCloud(app: App, campaigns: readonly Campaign[]): Promise<void> {
  const handed = campaigns.flatMap(({ roomId, tracks: all }) =>
    Object.values(all).flatMap(({ ref, steps }) =>
      steps.filter(({ status }) => status === 'handed').map((step) => ({ place: { roomId, ref, key: step.key }, step })),
    ),
  );
  if (!handed.length) return;
  const answer = await app.use(_seqCloud).call(app.loadConfig(), '/seqFate', { ids: handed.flatMap(({ step }) => step.cloudId ?? []) });
  // The cloud still sends them at their time; it just can't be read back now.
  if (!answer.ok) return;
  const fates = new Map(answer.items.map((fate) => [fate.id, fate]));
  for (const { place, step } of handed) {
    const { status = 'unknown', sentAt, error } = fates.get(step.cloudId ?? '') ?? {};
    const wasTakenBack = app.store
      .get('zone_campaign', campaigns.find(({ roomId }) => roomId === place.roomId)?.id ?? '')
      ?._cancel.includes(step.cloudId ?? '');
    if (wasTakenBack) continue;
    if (status === 'sent') await sentByCloud(app, place, iso(sentAt ?? app.now()));
    else if (status === 'unknown' && app.now() - Date.parse(step.cloudSendAt ?? '') > hourMs)
      await sentByCloud(app, place, step.cloudSendAt ?? '', true);
    else if (status === 'failed' || status === 'cancelled')
      await changeStep(app, place, (now) => {
        if (now.status !== 'handed' || now.cloudId !== step.cloudId) return;
        if (status === 'failed') Object.assign(now, { status: 'error', error: (error || 'the cloud could not send it').slice(0, 200) });
        else Object.assign(now, { status: 'held', heldWhy: 'cancelled in the cloud' });
      });
  }
}

/** Settles what an earlier run of the server had under way when it ended. */
export async function settleEarlier(app: App, roomId: string): Promise<void> {
  const claimed: { place: Place; step: Step }[] = [];
  const run = app.use(thisRun);
  await change(app, roomId, (campaign) => {
    for (const { ref, steps } of Object.values(campaign.tracks))
      for (const step of steps) {
        if (step.handing && step.handing !== run) recall(campaign, step);
        if (step.claim && step.claim.run !== run) claimed.push({ place: { roomId, ref, key: step.key }, step: { ...step } });
      }
  });
  if (!claimed.length) return;
  const verdicts = await app.use(claimJudge)(claimed.map(({ step }) => step.claim));
  for (const [at, { place, step: before }] of claimed.entries()) {
    const verdict = verdicts[at];
    const { tracked, messageId, to = '', subject = '' } = before.claim ?? {};
    if (verdict?.was === 'unsent') await changeStep(app, place, (step) => delete step.claim);
    if (verdict?.was !== 'sent' && verdict?.was !== 'unknown') continue;
    const trackToken = tracked?.token;
    await changeStep(app, place, (step) => {
      if (verdict.was === 'sent')
        return went(step, verdict.copy.date || iso(app.now()), {
          via: 'own',
          ...(messageId && { messageId }),
          ...(trackToken && { trackToken }),
        });
      delete step.claim;
      Object.assign(step, { status: 'error', error: cutShort });
    });
    // Should it have arrived, its unsubscribe link must work.
    await tracks(app)._trackRecordSend(tracked, { ...aboutOf(app, place.roomId), to, subject, via: 'own' });
  }
}

async function fileMail(app: App, { roomId, ref, key }: Place, { email, name }: Track, step: Step): Promise<void> {
  const { store, use } = app;
  const zone = store.get('prospect_room', roomId);
  const contactId = (await use(nameIndex)()).withAddress(email).find(({ type }) => type === 'contact')?.id ?? '';
  const companyId = (zone && accountOf(zone)) || store.get('contact', contactId)?.companyId || '';
  const { subject, html, text, sentAt, via, trackToken, messageId } = step;
  const from = app.loadConfig().userEmail ?? '';
  await store.put(
    'email_send',
    {
      // One mail has one row, however often it is filed.
      id: `snd_zc_${roomId}_${ref}_${key}`,
      status: 'sent',
      kind: 'zone_series',
      to: email,
      email,
      contactEmail: email,
      contactName: name,
      contactId,
      companyId,
      subject,
      html,
      bodyText: text,
      snippet: beginningOf(text),
      from,
      fromAddr: from,
      via: via ?? 'relay',
      ...(sentAt && { sentAt }),
      ...(trackToken && { trackId: trackToken }),
      ...(messageId && { messageId }),
    },
    { actor: 'system' },
  );
  app.broadcast({ type: 'mail_changed' });
}

/** Puts every mail that went on file, once; what fails is tried again with the next pass. */
export async function logSent(app: App, campaign: Campaign): Promise<void> {
  for (const track of Object.values(campaign.tracks))
    for (const step of track.steps) {
      if (step.status !== 'sent' || step.logged) continue;
      const place = { roomId: campaign.roomId, ref: track.ref, key: step.key };
      try {
        await fileMail(app, place, track, step);
        await changeStep(app, place, (now) => (now.logged = true));
      } catch (error) {
        app.log(`[campaign] log: ${reasonOf(error)}`);
      }
    }
}

const timeOf = (time: unknown): string => (typeof time === 'number' ? iso(time) : typeof time === 'string' ? time : '');

/** The mails that a zone's series sent and what came of them, the oldest first. */
export function sentFor({ store }: App, campaign: Campaign | null): SeriesMail[] {
  const rows = Object.values(campaign?.tracks ?? {}).flatMap(({ ref, name, steps }) =>
    steps.flatMap(({ key, name: title, subject, status, sentAt = '', via = 'own', trackToken }): SeriesMail[] => {
      if (status !== 'sent') return [];
      const track = store.get('email_track', trackToken ?? '');
      const send = track?.clickSuspect ? null : track;
      const isOpen = send && !_trackOpenSuspect(send);
      return [
        {
          ref,
          name,
          key,
          title,
          subject,
          sentAt,
          via,
          openAt: isOpen ? timeOf(send.firstOpenAt) : '',
          opens: (isOpen && send.openCount) || 0,
          clickAt: timeOf(send?.firstClickAt),
          clicks: send?.clickCount ?? 0,
        },
      ];
    }),
  );
  return rows.sort((a, b) => a.sentAt.localeCompare(b.sentAt));
}

/** What happened in a series after a moment, for the zone's digest. */
export function digestActs(mails: readonly SeriesMail[], since: string): SeriesAct[] {
  return mails.flatMap(({ ref, name, title, subject, sentAt, openAt, clickAt }) => {
    const label = title + (subject && `: ${subject}`);
    const times = { series_sent: sentAt, series_open: openAt, series_click: clickAt };
    return Object.entries(times).flatMap(([kind, at]) => (at > since ? { kind: kind as SeriesAct['kind'], label, name, ref, at } : []));
  });
}
