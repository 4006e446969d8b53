/** The mails that the cloud sends at their time: handed over, taken back, and asked about. */
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { ownName } from '#core/shared/self.ts';
import { _seqCloud, teamMail } from '#outreach/tracking/server/door.ts';
import type { QueueFate } from '#outreach/tracking/shared/hosted.ts';
import type { Campaign, Step } from '../shared/campaign.ts';
import { recall } from './tracks.ts';
import { change } from './world.ts';
import { thisRun, hourMs, iso, type Place, changeStep, canLeave, aboutOf, prepared, tracks, went } from './step.ts';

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
    else if (result.ok) {
      delete step.error;
      Object.assign(step, { status: 'handed', cloudSendAt: iso(sendAt), handedAt: iso(app.now()), ...(trk && { trackToken: trk.token }) });
    } else {
      delete step.cloudId;
      if (result.held) Object.assign(step, { status: 'held', heldWhy: result.error });
    }
  });
  if (result.ok || sentAt) return 'taken';
  if (result.held) return 'held';
  return result.notDeployed || result.lost ? 'off' : 'refused';
}

async function sentByCloud(app: App, place: Place, at: string, unconfirmed = false): Promise<void> {
  let to = '';
  const before = await changeStep(app, place, (step, _, track) => {
    to = track.email;
    went(step, at, { via: 'relay', ...(unconfirmed && { cloudUnconfirmed: true }) });
  });
  // When it was handed over, it could still be taken back.
  if (before && before.status !== 'sent') {
    const sent = { ...aboutOf(app, place.roomId), to, subject: before.subject, via: 'relay' };
    app.after('the team’s journal', 0, () => app.use(teamMail)._tsJournalEmailOut(sent));
  }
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
