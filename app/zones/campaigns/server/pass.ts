// The recurring pass over all series: sends and hands over what is due, files what went, and watches who reads what.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { enteredAt } from '#book/deals/shared/closed-at.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { _oppOutcome, isOpen } from '#book/deals/shared/stages.ts';
import { wasDeleted } from '#zones/hub/server/door.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { timeOf, wasSent } from '#mail/mailbox/shared/message.ts';
import { hearAnswers, whyNoMail } from '#outreach/sequences/server/door.ts';
import { beforeRestore } from '#outreach/sequences/shared/scheduled-email.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { isShutOut } from '#team/policy/shared/leaving.ts';
import { campaignId, type Campaign, type PassReport, type Step, type StepKey, type Track, type Via } from '../shared/campaign.ts';
import { behaviour } from '../shared/reading.ts';
import { canLeave, dueAt, type Place } from './step.ts';
import { flushCancel, handStep, pullCloud } from './cloud.ts';
import { logSent, sentBefore } from './sent.ts';
import { sendStep, settleEarlier } from './deliver.ts';
import { addSignal, scanCase, scanSignals } from './signals.ts';
import { campaignTurns, passSoon } from './turns.ts';
import { lettersFor, skipFor } from './letters.ts';
import { keepTexts, summarise, textsOf } from './texts.ts';
import { followReaders, recall, startStatus, stopTrack, takeBack, takeLetters, trackOf } from './tracks.ts';
import { accountOf, change, eligible, people, sectionsFor, world } from './world.ts';

const dayMs = 86_400_000;
/** While a computer that woke has no line yet. */
const againMs = 60_000;
/** How far ahead of its day the cloud is given a mail, so that it leaves over a weekend too. */
const aheadMs = 3 * dayMs;

/** People who came onto the zone since the choices were made; the owner reads all of their mails. */
async function welcome(app: App, { roomId, seen = [], ...campaign }: Campaign): Promise<void> {
  const zone = app.store.get('prospect_room', roomId);
  const news = zone ? people(zone, ['buyer']).filter(({ ref }) => !seen.includes(ref) && !Object.hasOwn(campaign.tracks, ref)) : [];
  if (!zone || !news.length) return;
  const [around, texts, at] = [world(app, zone), textsOf({ ...campaign, roomId }), new Date(app.now()).toISOString()];
  await summarise(app, texts, zone);
  for (const person of news) {
    const letters = (await whyNoMail(app, person.email)) ? undefined : await lettersFor(app, texts, around, zone, person);
    await change(app, roomId, (now) => {
      now.seen = [...(now.seen ?? []), person.ref];
      if (!letters || Object.hasOwn(now.tracks, person.ref)) return;
      keepTexts(now, texts);
      const { steps = sentBefore(app, roomId, person.ref) } = trackOf(now, person) ?? {};
      const track: Track = { ...person, status: 'active', joined: true, startedAt: at, steps };
      now.tracks[person.ref] = track;
      takeLetters(now, track, letters);
      scanSignals(now, zone, track, true, at);
      scanCase(now, zone, track, true, at);
      const [text, next] = [`${person.name} has come onto the zone`, 'Read their emails in the series: none goes before you approve it.'];
      addSignal(now, track, `${person.ref}|joined`, { kind: 'joined', section: '', secs: 0, text, next }, at, false);
    });
  }
}

/** Ends the series of those who opted out or were taken off the zone, and takes back what the cloud holds for them. */
async function part(app: App, roomId: string, zone: Zone): Promise<void> {
  const there = new Set(people(zone).map(({ ref }) => ref));
  const campaign = await change(app, roomId, (now) => followReaders(now, zone));
  for (const person of Object.values(campaign?.tracks ?? {})) {
    const { ref, email, status } = person;
    if (status !== 'active') continue;
    const isOff = !there.has(ref) || wasDeleted(app.store, zone.content?.viewers?.[ref]);
    const why = isOff ? 'taken off the campaign' : await whyNoMail(app, email);
    if (why) await change(app, roomId, (now) => now.tracks[ref]?.status === 'active' && stopTrack(now, now.tracks[ref], why));
    else await heed(app, roomId, person);
  }
}

/** Whoever has answered hears nothing more by itself: what would go waits until the owner brings it back. */
async function heed(app: App, roomId: string, { ref, email, steps, answeredAt = '' }: Track): Promise<void> {
  const began = Math.min(...steps.flatMap(({ sentAt }) => Date.parse(sentAt ?? '') || []));
  if (!Number.isFinite(began)) return;
  const answers = (await app.store.find('email', { addr: email })).filter((mail) => !wasSent(mail) && isWritten(mail));
  const last = Math.max(...answers.map((mail) => Date.parse(timeOf(mail)) || 0));
  if (last < began || last <= (Date.parse(answeredAt) || 0)) return;
  await change(app, roomId, (now) => {
    const track = now.tracks[ref];
    if (!track) return;
    track.answeredAt = new Date(last).toISOString();
    holdRest(now, track, 'They have answered');
  });
}

function holdRest(campaign: Campaign, { steps }: Track, heldWhy: string): void {
  for (const step of steps) {
    if (step.claim || !['approved', 'queued', 'handed'].includes(step.status)) continue;
    recall(campaign, step);
    Object.assign(step, { status: 'held', heldWhy });
  }
}

/** When a deal was won or lost, where that is known: an old one that is edited was not closed by that. */
const closedAt = (deal: Opportunity): string => enteredAt({ ...deal, updatedAt: '' });

/** Once the last open deal with them is won or lost, what would go by itself waits until the owner brings it back. */
async function heedClose(app: App, zone: Zone, roomId: string): Promise<void> {
  const { entityType, entityId = '' } = zone;
  const about =
    entityType === 'opportunity' ? { id: entityId } : entityType === 'contact' ? { contactId: entityId } : { companyId: accountOf(zone) };
  const deals = Object.values(about)[0] ? await app.store.find('opportunity', about) : [];
  const last = deals.toSorted((a, b) => closedAt(a).localeCompare(closedAt(b))).at(-1);
  if (!last || deals.some(isOpen)) return;
  const dealClosedAt = closedAt(last);
  await change(app, roomId, (campaign) => {
    if (dealClosedAt <= (campaign.dealClosedAt ?? campaign.startedAt ?? '')) return;
    campaign.dealClosedAt = dealClosedAt;
    for (const track of Object.values(campaign.tracks)) holdRest(campaign, track, `Their deal was ${_oppOutcome(last)}`);
  });
}

/** After a zone got another address, such as a name of its own: what has yet to go leads there too, the owner's own words included. */
export async function followLink(app: App, { id, url = '' }: Zone, before: string): Promise<void> {
  await app.use(campaignTurns)(id, () =>
    change(app, id, (campaign) => {
      for (const track of Object.values(campaign.tracks))
        for (const step of track.steps) {
          if (step.status === 'sent' || step.claim) continue;
          const [old, now] = [before, url].map((link) => personalLink(link, track.ref)) as [string, string];
          const html = step.html.replaceAll(xmlText(old), () => xmlText(now));
          if (html === step.html) continue;
          takeBack(campaign, track, step);
          Object.assign(step, { html, text: step.text.replaceAll(old, () => now) });
        }
    }),
  );
}

/** Has a mail that goes unread by the owner say what stands on the zone now, and passes over one that has become pointless. */
async function freshen(app: App, { roomId, ref, key }: Place): Promise<void> {
  const [zone, campaign] = [app.store.get('prospect_room', roomId), app.store.get('zone_campaign', campaignId(roomId))];
  const track = campaign?.tracks[ref];
  const step = track?.steps.find((one) => one.key === key);
  if (!zone || !campaign || !track || !step || step.edited) return;
  const texts = textsOf(campaign);
  if (step.status === 'queued') await summarise(app, texts, zone);
  const letter = step.status === 'queued' ? (await lettersFor(app, texts, world(app, zone), zone, track))[step.key] : undefined;
  const skip = skipFor(step.key, sectionsFor(zone, ref), behaviour(zone, ref, track.name));
  await change(app, roomId, (now) => {
    const mail = now.tracks[ref]?.steps.find((one) => one.key === key);
    if (!mail || mail.edited || mail.claim || mail.status !== step.status) return;
    keepTexts(now, texts);
    Object.assign(mail, letter, { skip });
  });
}

/**
 * Writes anew what nobody has approved once the page was published again, and what was passed over for what the zone lacked once
 * that stands there, while its day is still to come.
 */
async function catchUp(app: App, zone: Zone, campaign: Campaign): Promise<void> {
  const { id: roomId, publishedAt = '' } = zone;
  const { writtenFor = publishedAt } = campaign;
  const isNewPage = writtenFor !== publishedAt;
  const oldIn = (track: Track): ((step: Step) => boolean) => {
    const [sections, reading] = [sectionsFor(zone, track.ref), behaviour(zone, track.ref, track.name)];
    const isBack = (step: Step): boolean =>
      Boolean(step.skip) && dueAt(campaign, track, step) > app.now() && !skipFor(step.key, sections, reading);
    return (step) => !step.edited && ((isNewPage && step.status === 'review') || isBack(step));
  };
  const behind = Object.values(campaign.tracks).filter((track) => track.status === 'active' && track.steps.some(oldIn(track)));
  const texts = textsOf(campaign);
  if (behind.length) await summarise(app, texts, zone);
  for (const track of behind) {
    const [isOld, letters] = [oldIn(track), await lettersFor(app, texts, world(app, zone), zone, track)];
    await change(app, roomId, (now) => {
      keepTexts(now, texts);
      for (const step of now.tracks[track.ref]?.steps ?? []) {
        if (!isOld(step) || !['review', 'approved', 'queued'].includes(step.status)) continue;
        Object.assign(step, letters[step.key], { status: startStatus(now, track) });
      }
    });
  }
  if (campaign.writtenFor === publishedAt) return;
  await change(app, roomId, (now) => {
    now.writtenFor = publishedAt;
    // Handed over again, it is written anew.
    for (const track of isNewPage ? Object.values(now.tracks) : [])
      for (const step of track.steps) if (!step.approvedAt && !step.edited) takeBack(now, track, step);
  });
}

/** What was due before a backup was put back waits for the owner. The cloud knows by itself what it sent. */
function holdUntold({ store }: App, campaign: Campaign): void {
  const { restoredAt } = store;
  if (restoredAt <= (campaign.restoredAt ?? 0) || campaign.via === 'relay') return;
  campaign.restoredAt = restoredAt;
  for (const track of Object.values(campaign.tracks))
    for (const step of track.steps)
      if (canLeave(campaign, track, step) && dueAt(campaign, track, step) <= restoredAt)
        Object.assign(step, { status: 'held', heldWhy: beforeRestore });
}

const aheadOf = ({ via }: Pick<Campaign, 'via'>): number => (via === 'relay' ? aheadMs : 0);

function dueNow({ now }: App, campaign: Campaign): { ref: string; key: StepKey }[] {
  const isDue = (track: Track, step: Step): boolean =>
    canLeave(campaign, track, step) && dueAt(campaign, track, step) <= now() + aheadOf(campaign);
  return Object.values(campaign.tracks).flatMap((track) =>
    track.steps.flatMap((step) => (isDue(track, step) ? { ref: track.ref, key: step.key } : [])),
  );
}

/** What can't be reached in this pass: the cloud's queue, or a way out. A mailbox that is asked again for each mail would lock the account. */
interface Lines {
  cloudOff?: boolean;
  off: Set<Via | undefined>;
}

/** Hands a mail that is due to the cloud, or sends it. */
async function sendWhenDue(app: App, place: Place & { key: StepKey }, report: PassReport, lines: Lines): Promise<void> {
  const { roomId, ref, key } = place;
  const read = (): Campaign | null => app.store.get('zone_campaign', campaignId(roomId));
  const isDue = (ahead: number): boolean => {
    if (app.config.isLocked()) return false;
    const [campaign, track] = [read(), read()?.tracks[ref]];
    const step = track?.steps.find((one) => one.key === key);
    if (!campaign || !track || !step || !canLeave(campaign, track, step)) return false;
    const at = dueAt(campaign, track, step);
    return at <= app.now() + ahead && eligible(app.store.get('prospect_room', roomId), app, Math.max(at, app.now()));
  };
  const byCloud = read()?.via === 'relay' && !lines.cloudOff;
  if (!isDue(byCloud ? aheadMs : 0) || lines.off.has(read()?.via)) return;
  await freshen(app, place);
  const [campaign, track] = [read(), read()?.tracks[ref]];
  if (!campaign || !track) return;
  if (byCloud && isDue(aheadMs)) {
    const handed = await handStep(app, place, Math.max(app.now(), dueAt(campaign, track, { key })));
    if (handed === 'taken') report.handed += 1;
    if (handed === 'off') lines.cloudOff = true;
    if (handed === 'taken' || handed === 'held') return;
    // A hand-off whose answer was lost is taken back before anybody else sends the mail.
    await flushCancel(app, roomId);
  }
  if (!isDue(0)) return;
  const sent = await sendStep(app, place);
  if (!sent.ok && sent.isOffline) lines.off.add(campaign.via);
  if (sent.ok) report.sent += 1;
  else if (sent.outcome !== 'held') report.failed += 1;
}

async function sendDue(app: App, campaign: Campaign, report: PassReport, lines: Lines): Promise<void> {
  for (const mail of dueNow(app, campaign)) {
    await pause();
    await sendWhenDue(app, { roomId: campaign.roomId, ...mail }, report, lines);
  }
}

async function passOver(app: App, { roomId }: Campaign, report: PassReport, lines: Lines): Promise<void> {
  const read = (): Campaign | null => app.store.get('zone_campaign', campaignId(roomId));
  await settleEarlier(app, roomId);
  const zone = app.store.get('prospect_room', roomId);
  const isRunning = read()?.status === 'active';
  if (isRunning && eligible(zone, app)) {
    await part(app, roomId, zone);
    await welcome(app, read()!);
    await change(app, roomId, (campaign) => holdUntold(app, campaign));
    await heedClose(app, zone, roomId);
    await catchUp(app, zone, read()!);
    await flushCancel(app, roomId);
    await sendDue(app, read()!, report, lines);
    const at = new Date(app.now()).toISOString();
    await change(app, roomId, (campaign) => {
      for (const track of Object.values(campaign.tracks)) {
        if (track.status !== 'active') continue;
        scanSignals(campaign, zone, track, false, at);
        scanCase(campaign, zone, track, false, at);
      }
    });
  } else {
    // Its links lead nowhere while the page is down.
    if (isRunning)
      await change(app, roomId, (campaign) => {
        for (const track of Object.values(campaign.tracks)) for (const step of track.steps) takeBack(campaign, track, step);
        if (!zone) Object.assign(campaign, { status: 'stopped', stopReason: 'the zone was deleted' });
      });
    await flushCancel(app, roomId);
  }
  const after = read();
  if (after) await logSent(app, after);
}

/** One pass over all series that run, or that have something left to settle. */
export async function pass(app: App): Promise<PassReport> {
  const report: PassReport = { ok: true, sent: 0, handed: 0, failed: 0 };
  // Behind the App Lock there is no mailbox to send from, and every mail would fail for good.
  if (app.config.isLocked() || isShutOut(app.loadConfig())) return report;
  const rows = await app.store.findLiteSoon('zone_campaign', ['roomId', 'status', '_cancel', 'updatedAt']);
  const yesterday = new Date(app.now() - dayMs).toISOString();
  const busy = rows.filter(
    ({ status, _cancel, updatedAt }) => status === 'active' || (_cancel && _cancel !== '[]') || String(updatedAt) > yesterday,
  );
  const campaigns = busy.flatMap(({ id }) => app.store.get('zone_campaign', id) ?? []);
  if (campaigns.some((campaign) => dueNow(app, campaign).length) && !(await app.use(hearAnswers)())) {
    app.use(passSoon)(againMs);
    return report;
  }
  await pullCloud(app, campaigns);
  const lines: Lines = { off: new Set() };
  for (const campaign of campaigns)
    await app
      .use(campaignTurns)(campaign.roomId, () => passOver(app, campaign, report, lines))
      .catch((error: unknown) => app.log(`[campaign] the pass over ${campaign.roomId} failed: ${reasonOf(error)}`));
  return report;
}
