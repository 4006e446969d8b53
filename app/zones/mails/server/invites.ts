// Sends a published zone to its readers, each with their own link.
import { z } from 'zod';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { isTableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { notes } from '#book/notes/server/door.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { systemMail, trackedSends } from '#outreach/tracking/server/door.ts';
import type { SystemMail } from '#outreach/tracking/shared/hosted.ts';
import { memberAddresses } from '#team/organization/server/door.ts';
import { publishing, refuseExpired } from '#zones/hub/server/door.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import type { Viewer } from '#zones/hub/shared/payload.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { plainAddress } from '../shared/digest.ts';
import { correctReader, inviteByAddress, sendInvites, sendUpdate, type Undelivered } from '../shared/invite-routes.ts';
import type { Letter } from '../shared/markup.ts';
import { liveZones } from './audience.ts';
import { noteInvite } from './door.ts';
import { inviteMailing, updateMailing, type Mailing } from './letters.ts';

/** One whose link works: a mail must not lead to a page that is down. */
function openZone(app: App, id: string): Zone {
  const zone = app.store.get('prospect_room', id);
  if (!zone) throw new Refusal('This zone was not found.');
  if (zone.teamZone) throw new Refusal('A teammate shared this zone with you. Only they can write to its readers.');
  if (!isLive(zone)) throw new Refusal('This zone is not published, so its links lead nowhere. Publish it first.');
  if (zone.content?.work?.demo) throw new Refusal('The demonstration page never mails anybody. Copy its link instead.');
  refuseExpired(app, zone);
  return zone;
}

const readerOf = ({ content }: Zone, ref: string): Viewer | undefined =>
  content?.viewers && Object.hasOwn(content.viewers, ref) ? content.viewers[ref] : undefined;

/** Two who share an address have a link each, so the name tells them apart. */
function readerAt({ content }: Zone, email: string, name = ''): string | undefined {
  const there = Object.entries(content?.viewers ?? {}).filter(([, one]) => plainAddress(one.email) === plainAddress(email));
  return (there.find(([, one]) => comparableName(one.name) === comparableName(name)) ?? there[0])?.[0];
}

/** Why a mail did not go; `held` where the reader is not to be written to. */
interface Missed {
  error: string;
  held?: boolean;
}
type Round = Mailing & Pick<SystemMail, 'purpose'>;

/** Several readers at once are written to only while they take mail; whether one alone is, is for the user to say. */
const roundTo = ({ size }: { size: number }, mailing: Mailing): Round => ({ ...mailing, purpose: size > 1 ? 'outreach' : 'personal' });

async function post(app: App, zone: Zone, ref: string, round: Round, copy = false): Promise<Missed | undefined> {
  const { kind, write, attachments } = round;
  const [reader, config] = [readerOf(zone, ref), app.loadConfig()];
  const email = plainAddress(reader?.email);
  if (!reader || !email)
    return { error: reader ? `${reader.name || 'This reader'} has no email address.` : 'This reader is not on the zone any more.' };
  const send = async (letter: Letter, about: Pick<SystemMail, 'to' | 'purpose'>): Promise<Missed | undefined> => {
    const mail = { ...letter, ...about, fromName: ownName(config), kind, attachments };
    const answered = await app.use(systemMail)._sendSystemEmail(config, mail);
    return answered.ok ? undefined : { error: answered.error, held: answered.outcome === 'held' };
  };
  const [url, tracking] = [personalLink(zone.url ?? '', ref), app.use(trackedSends)];
  const letter = await write(reader, url);
  // Who opened their invite and clicked through stands in the digest, and starts the user's rules.
  const { html, trk } = await tracking._trackPrepare(config, letter.html);
  const missed = await send({ ...letter, html }, { to: email, purpose: round.purpose });
  if (missed) return missed;
  const about = { contactId: app.store.get('contact', reader.id ?? '')?.id, entityType: zone.entityType, entityId: zone.entityId };
  await tracking._trackRecordSend(trk, { ...about, to: email, subject: letter.subject, via: kind, viewerKind: reader.kind || 'buyer' });
  const own = plainAddress(config.userEmail);
  // The sender's copy opens the page as its owner.
  if (!copy || !own || own === email) return undefined;
  const lost = await send(await write(reader, _roomPreviewUrl(url, zone.previewKey)), { to: own, purpose: 'service' });
  if (lost) app.log(`[zone-invite] the copy to the sender was not sent: ${lost.error}`);
  return undefined;
}

/** Noted before it goes, so that two presses send one; the note is taken back when it did not go. */
async function invite(app: App, zone: Zone, ref: string, round: Round, copy?: boolean): Promise<Missed | undefined> {
  const before = noteInvite(app, zone.id, ref, new Date(app.now()).toISOString());
  const missed = await post(app, zone, ref, round, copy);
  if (missed) noteInvite(app, zone.id, ref, before);
  return missed;
}

/** Whoever has a new address on file is a reader under that one; where the cloud can't be told, the next publish does it. */
export async function followReader({ table, record, previous }: Write, app: App): Promise<void> {
  const [before, now] = [previous?.['email'], record['email']].map((email) => plainAddress(String(email ?? ''))) as [string, string];
  if (table !== 'contact' || !before || before === now || !isFullAddress(now)) return;
  for (const { id, teamZone } of await liveZones(app)) {
    await pause();
    const viewers = teamZone ? {} : (app.store.get('prospect_room', id)?.content?.viewers ?? {});
    const [ref] = Object.entries(viewers).find(([, one]) => one.id === record.id && plainAddress(one.email) === before) ?? [];
    if (ref)
      await app
        .use(publishing)
        .readdress(id, ref, now)
        .catch((error: unknown) => app.log(`[zones] a reader of ${id}: ${reasonOf(error)}`));
  }
}

interface News {
  headline?: string | undefined;
  message?: string | undefined;
}
/** Whoever looks at the account later finds there what its people were told. */
async function noteUpdate({ store, use }: App, zone: Zone, { headline, message }: News, names: readonly string[]): Promise<void> {
  const { entityType: type = '', entityId = '', title } = zone;
  if (!isTableName(type) || !store.get(type, entityId)) return;
  const words = [headline, message].filter(Boolean).join('\n\n');
  const text = `${words}\n\nMailed from ${title || 'the zone'} to ${names.join(', ')}`;
  await use(notes).addNoteToEntity(type, entityId, { text, kind: 'zone_update', system: true });
}

const failuresIn = (missed: readonly Undelivered[]): number => missed.filter(({ held }) => !held).length;
const notThere = 'Not on the published page yet. Publish the zone first.';
const refs = z.array(z.string());
const text = z.string().trim().optional();

export const answerInvites: Answered[] = [
  answer(
    inviteByAddress,
    { id: z.string(), recipients: z.array(z.object({ email: z.string(), name: z.string().optional() })).min(1), note: text },
    async ({ id, recipients, note }, app) => {
      const zone = openZone(app, id);
      const mailing = await inviteMailing(app, zone, note);
      const results: NonNullable<typeof inviteByAddress.answer>['results'] = [];
      const wanted = new Map(
        recipients.map(({ email: given, name }) => {
          const [email, ref] = [plainAddress(given), readerAt(zone, given, name)];
          return [ref ?? email, { email, ref }];
        }),
      );
      for (const { email, ref } of wanted.values()) {
        const missed = ref ? await invite(app, zone, ref, roundTo(wanted, mailing), true) : { error: notThere };
        results.push(missed ? { email, ok: false, error: missed.error } : { email, ok: true });
      }
      const sent = results.filter(({ ok }) => ok).length;
      if (!sent) throw new Refusal(results[0]?.error ?? 'send failed', { sent, results });
      return { ok: true, sent, results };
    },
  ),
  answer(sendInvites, { id: z.string(), refs, resend: z.boolean().optional() }, async ({ id, refs: chosen, resend }, app) => {
    const zone = openZone(app, id);
    const mailing = await inviteMailing(app, zone);
    const result: { sent: number; skipped: { ref: string; email: string; reason: string }[]; errors: Undelivered[] } = {
      sent: 0,
      skipped: [],
      errors: [],
    };
    const wanted = new Set(chosen);
    for (const ref of wanted) {
      const email = plainAddress(readerOf(zone, ref)?.email);
      const at = app.store.get('prospect_room', id)?.inviteLog?.[ref]?.at;
      if (at && !resend) {
        result.skipped.push({ ref, email, reason: `already invited on ${nearDay(at)}` });
        continue;
      }
      const missed = await invite(app, zone, ref, roundTo(wanted, mailing));
      if (missed) result.errors.push({ ref, email, ...missed });
      else result.sent += 1;
    }
    return { ok: true, ...result, failed: failuresIn(result.errors) };
  }),
  answer(
    sendUpdate,
    { id: z.string(), refs, headline: text, message: text, docLabel: text },
    async ({ id, refs: chosen, ...news }, app) => {
      const zone = openZone(app, id);
      if (!news.headline && !news.message) throw new Refusal('Add a headline or a message — there is nothing to tell them otherwise.');
      const mailing = updateMailing(app, zone, news);
      const errors: Undelivered[] = [];
      const wanted = new Set(chosen);
      for (const ref of wanted) {
        const missed = await post(app, zone, ref, roundTo(wanted, mailing));
        if (missed) errors.push({ ref, email: plainAddress(readerOf(zone, ref)?.email), ...missed });
      }
      if (errors.length === wanted.size) throw new Refusal(errors[0]?.error ?? 'Tick at least one person.', { errors });
      const told = [...wanted].filter((ref) => !errors.some((one) => one.ref === ref)).map((ref) => readerOf(zone, ref)!);
      await noteUpdate(
        app,
        zone,
        news,
        told.map(({ name, email }) => name || plainAddress(email)),
      );
      return { ok: true, sent: wanted.size - errors.length, failed: failuresIn(errors), errors };
    },
  ),
  answer(correctReader, { id: z.string(), ref: z.string(), email: z.string() }, async ({ id, ref, email: given }, app) => {
    const email = plainAddress(given);
    if (!isFullAddress(email)) throw new Refusal('That is not an email address.');
    const zone = openZone(app, id);
    const before = readerOf(zone, ref);
    await app.use(publishing).readdress(id, ref, email);
    noteInvite(app, id, ref, undefined);
    // The contact on file has the address that bounced too, and the next publish would bring it back.
    const workZone = app.store.get('work_zone', zone.entityType === 'work_zone' ? (zone.entityId ?? '') : '');
    const bounced = plainAddress(before?.email);
    const ofPartner = workZone?.partnerId ? await app.store.find('contact', { partnerId: workZone.partnerId }) : [];
    const contact = app.store.get('contact', before?.id ?? '') ?? ofPartner.find((one) => plainAddress(one.email) === bounced);
    const readers = workZone?.readers?.map((one) => (plainAddress(one.email) === bounced ? { ...one, email } : one));
    if (workZone) await app.store.patch('work_zone', workZone.id, workZone.email === bounced ? { email } : { readers });
    // The accounts on their page are those whose team lists them.
    if (workZone) await app.use(memberAddresses)(bounced, email);
    if (contact && plainAddress(contact.email) === bounced) await app.store.patch('contact', contact.id, { email });
    return { ok: true, email };
  }),
];
