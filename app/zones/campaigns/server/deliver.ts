/** Sends a mail of a series from here, and settles what an earlier run had under way. */
import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownName } from '#core/shared/self.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { NotSent } from '#mail/mailbox/shared/outgoing.ts';
import { claimJudge } from '#outreach/sequences/server/door.ts';
import { cutShort } from '#outreach/sequences/shared/scheduled-email.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import type { Step, Via } from '../shared/campaign.ts';
import { recall } from './tracks.ts';
import { change } from './world.ts';
import { thisRun, iso, type Place, changeStep, canLeave, aboutOf, prepared, tracks, went } from './step.ts';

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
