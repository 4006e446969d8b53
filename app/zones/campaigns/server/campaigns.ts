// Steers and stops the series of a zone.
import type { App } from '#core/server/app.ts';
import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import type { Refused } from '#core/shared/route.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { guessProduct } from '../shared/items.ts';
import {
  campaignId,
  type Campaign,
  type CampaignView,
  type DueMail,
  type MailRef,
  type Preview,
  type Selection,
  type Setup,
  type StepStatus,
} from '../shared/campaign.ts';
import { LENSES, STEPS } from '../shared/plan.ts';
import { dueAt, stepAt } from './step.ts';
import { flushCancel } from './cloud.ts';
import { logSent } from './sent.ts';
import { sendStep } from './deliver.ts';
import { lettersFor, type Letters } from './letters.ts';
import { keepTexts, summarise, textsOf } from './texts.ts';
import { followReaders, recall, startStatus, stopTrack, takeBack, takeLetters, trackOf } from './tracks.ts';
import { campaignTurns, passSoon } from './turns.ts';
import { change, eligible, notEligible, people, sectionsFor, world } from './world.ts';

export type Changed = { ok: true; campaign: CampaignView };
export const refusal = (error: string): Refused => ({ ok: false, error });
const noCampaign = 'no campaign on this zone';
const stopped = 'stopped by hand';
const editable: readonly StepStatus[] = ['review', 'approved', 'queued', 'handed', 'held', 'error'];

const isoNow = (app: App): string => new Date(app.now()).toISOString();
export const campaignOf = ({ store }: App, roomId: string): Campaign | null => store.get('zone_campaign', campaignId(roomId));

/** As the screens read it: the mails without their words. */
export function view(campaign: Campaign): CampaignView {
  const { tracks, signals, fit: _fit, needs: _needs, pairs: _pairs, sumKeys: _sumKeys, _cancel: _, ...shown } = campaign;
  return {
    ...shown,
    signals: Object.values(signals).sort((a, b) => b.at.localeCompare(a.at)),
    tracks: Object.values(tracks).map((track) => ({
      ...track,
      steps: track.steps.map(({ html: _html, text: _text, claim: _claim, ...step }) => ({
        ...step,
        dueAt: new Date(dueAt(campaign, track, step)).toISOString(),
      })),
    })),
  };
}
export const changed = (campaign: Campaign): Changed => ({ ok: true, campaign: view(campaign) });

export const titleOf = ({ title, entityName }: Zone): string => (title || entityName || '').slice(0, 120);

export async function stop(app: App, roomId: string, ref?: string): Promise<Changed | Refused> {
  const at = isoNow(app);
  const found = await change(app, roomId, (campaign) => {
    const tracks = Object.values(campaign.tracks);
    for (const track of ref ? tracks.filter((one) => one.ref === ref) : []) stopTrack(campaign, track, stopped, at);
    if (ref) return;
    Object.assign(campaign, { status: 'stopped', stoppedAt: at, stopReason: stopped });
    for (const track of tracks) for (const step of track.steps) takeBack(campaign, track, step);
  });
  return found ? flushed(app, roomId) : refusal(noCampaign);
}

/** What the cloud can't be told now, the next pass tells it. */
async function flushed(app: App, roomId: string): Promise<Changed> {
  await flushCancel(app, roomId);
  return changed(campaignOf(app, roomId)!);
}

const moves: Record<'approved' | 'held' | 'review', readonly StepStatus[]> = {
  approved: ['review'],
  held: ['review', 'approved', 'queued', 'handed'],
  review: ['held', 'approved', 'error'],
};

/** Approves, holds or frees the mails of a selection. */
export async function decide(
  app: App,
  roomId: string,
  { ref, key, all }: Selection,
  to: keyof typeof moves,
): Promise<(Changed & { changed: number }) | Refused> {
  let count = 0;
  const found = await change(app, roomId, (campaign) => {
    for (const track of Object.values(campaign.tracks))
      for (const step of track.steps) {
        const isMeant = all || (ref === track.ref && (!key || key === step.key));
        if (!isMeant || !moves[to].includes(step.status)) continue;
        count += 1;
        if (to === 'approved') Object.assign(step, { status: to, approvedAt: isoNow(app) });
        else {
          recall(campaign, step);
          step.status = to === 'held' ? to : startStatus(campaign, track);
          if (to === 'review') for (const field of ['error', 'heldWhy'] as const) delete step[field];
        }
      }
  });
  if (!found) return refusal(noCampaign);
  if (to === 'approved' && count) app.use(passSoon)();
  return { ...(await flushed(app, roomId)), changed: count };
}

export async function edit(
  app: App,
  roomId: string,
  { ref, key, subject, html }: MailRef & { subject: string; html: string },
): Promise<Changed | Refused> {
  const [title, body] = [subject.trim().slice(0, 200), _sanitizeHtmlAllow(html)];
  const text = app.use(mailReading).plainOf(body);
  let error = 'not found';
  await change(app, roomId, (campaign) => {
    const { track, step } = stepAt(campaign, { ref, key });
    if (!track || !step) return;
    error = step.status === 'sent' ? 'It has already been sent.' : 'This one cannot be edited.';
    if (!editable.includes(step.status) || step.claim) return;
    error = 'An email needs a subject and something to say.';
    if (!title || text.length < 20) return;
    error = '';
    takeBack(campaign, track, step);
    Object.assign(step, { subject: title, html: body, text, edited: true, editedAt: isoNow(app) });
  });
  return error ? refusal(error) : flushed(app, roomId);
}

export async function unedit(app: App, roomId: string, { ref, key }: MailRef): Promise<Changed | Refused> {
  let error = 'not found';
  await change(app, roomId, (campaign) => {
    const { track, step } = stepAt(campaign, { ref, key });
    if (!track || !step?.edited) return;
    error = 'It has already been sent.';
    if (step.status === 'sent' || step.claim) return;
    error = '';
    recall(campaign, step);
    for (const field of ['edited', 'editedAt'] as const) delete step[field];
    // Without its own words it must not leave before it is written again.
    Object.assign(step, { status: 'review' });
  });
  if (error) return refusal(error);
  await refresh(app, roomId, { ref, key });
  return flushed(app, roomId);
}

/** Writes every mail again that neither went nor was edited. `uneditedNow` takes the start status whatever its words. */
export async function refresh(app: App, roomId: string, uneditedNow?: MailRef): Promise<Changed | Refused> {
  return app.use(campaignTurns)(roomId, async () => {
    const zone = app.store.get('prospect_room', roomId);
    const before = await change(app, roomId, (campaign) => zone && followReaders(campaign, zone));
    if (!before) return refusal(noCampaign);
    if (!zone) return refusal('zone not found');
    const [around, texts] = [world(app, zone), textsOf(before)];
    await summarise(app, texts, zone);
    const letters = new Map<string, Letters>();
    for (const track of Object.values(before.tracks)) letters.set(track.ref, await lettersFor(app, texts, around, zone, track));
    await change(app, roomId, (campaign) => {
      keepTexts(campaign, texts);
      for (const track of Object.values(campaign.tracks)) {
        const written = letters.get(track.ref);
        if (written) takeLetters(campaign, track, written);
      }
      const { track, step } = uneditedNow ? stepAt(campaign, uneditedNow) : {};
      if (track && step && step.status !== 'sent') step.status = startStatus(campaign, track);
    });
    return flushed(app, roomId);
  });
}

/** Sends one mail at once, whatever its day. */
export async function sendNow(app: App, roomId: string, { ref, key }: MailRef): Promise<{ ok: true; sent: true } | Refused> {
  return app.use(campaignTurns)(roomId, async () => {
    const campaign = campaignOf(app, roomId);
    if (campaign?.status !== 'active' || !eligible(app.store.get('prospect_room', roomId), app))
      return refusal('That series is not running.');
    const { track, step } = stepAt(campaign, { ref, key });
    if (track?.status !== 'active') return refusal('The series has stopped for that person.');
    if (!step) return refusal('That email is not in the series.');
    if (step.status === 'handed' || step.handing)
      return refusal('zovira’s cloud is holding this one to send on its date. Hold it in the series first, then approve it again.');
    if (step.status !== 'approved' && step.status !== 'queued')
      return refusal(step.status === 'sent' ? 'It has already been sent.' : 'Approve it in the series first.');
    const free = await flushCancel(app, roomId);
    if (!free.ok) return refusal(`The cloud may still hold this email, and can’t be asked: ${free.error}`);
    const sent = await sendStep(app, { roomId, ref, key });
    const now = campaignOf(app, roomId);
    if (now) await logSent(app, now);
    return sent.ok ? { ok: true, sent: true } : refusal(sent.error || 'It did not go.');
  });
}

export async function markSignal(app: App, roomId: string, sid: string): Promise<Changed | Refused> {
  let isFound = false;
  const campaign = await change(app, roomId, ({ signals }) => {
    const signal = Object.hasOwn(signals, sid) ? signals[sid] : undefined;
    isFound = Boolean(signal);
    if (signal) Object.assign(signal, { done: true, doneAt: isoNow(app) });
  });
  return campaign && isFound ? changed(campaign) : refusal('not found');
}

export function setup(app: App, roomId: string): Setup | Refused {
  const zone = app.store.get('prospect_room', roomId);
  if (!zone) return refusal('zone not found');
  const [campaign, isEligible, { config, products, theirCompany, theirIndustry }] = [
    campaignOf(app, roomId),
    eligible(zone, app),
    world(app, zone),
  ];
  // As it stands: whoever came back to the zone is given their track only by the next pass.
  const shown = campaign && view(campaign);
  return {
    ok: true,
    eligible: isEligible,
    why: isEligible ? '' : notEligible,
    title: titleOf(zone),
    theirCompany,
    products: products.map(({ id, name = '' }) => ({ id: id || name, name })),
    productId: campaign?.productId || guessProduct(zone, products),
    industry: campaign?.industry ?? theirIndustry,
    mode: campaign?.mode ?? (config.zoneCampaignMode === 'auto' ? 'auto' : 'approve'),
    via: campaign?.via ?? (config.zoneCampaignVia === 'relay' ? 'relay' : 'own'),
    lenses: (Object.keys(LENSES) as (keyof typeof LENSES)[]).map((key) => ({ key, label: LENSES[key].label })),
    steps: STEPS,
    people: people(zone).map((person) => {
      const track = campaign ? trackOf(campaign, person) : undefined;
      return { ...person, lens: track?.lens ?? person.lens, on: campaign ? track?.status === 'active' : person.kind === 'buyer' };
    }),
    sections: sectionsFor(zone).map(({ key, kind, title }) => ({ key, kind, title })),
    campaign: shown,
  };
}

/** What the running series send by themselves, for the list of scheduled mail. */
export async function due(app: App): Promise<DueMail[]> {
  const running = await app.store.find('zone_campaign', { status: 'active' });
  const mails = running.flatMap((campaign) => {
    const zone = app.store.get('prospect_room', campaign.roomId);
    if (!eligible(zone, app)) return [];
    const active = Object.values(campaign.tracks).filter(({ status }) => status === 'active');
    return active.flatMap((track) =>
      track.steps.flatMap((step): DueMail | [] => {
        if (step.skip || !['approved', 'queued', 'handed'].includes(step.status)) return [];
        const at = step.cloudSendAt || new Date(dueAt(campaign, track, step)).toISOString();
        const { key, name: title, subject, status } = step;
        const about = { roomId: zone.id, zone: titleOf(zone), ref: track.ref, name: track.name || track.email };
        return { ...about, key, title, subject, dueAt: at, handed: status === 'handed' };
      }),
    );
  });
  return mails.sort((a, b) => a.dueAt.localeCompare(b.dueAt));
}

export function preview(app: App, roomId: string, mail: MailRef): Preview | Refused {
  const campaign = campaignOf(app, roomId);
  const { track, step } = campaign ? stepAt(campaign, mail) : {};
  if (!track || !step) return refusal('not found');
  const { subject, html, status, skip = '', edited = false } = step;
  const { url = '', previewKey } = app.store.get('prospect_room', roomId) ?? {};
  const reader = personalLink(url, track.ref);
  const links = { reader, owner: _roomPreviewUrl(reader, previewKey) };
  return { ok: true, subject, html, links, to: track.email, name: track.name, status, skip, edited, editable: editable.includes(status) };
}
