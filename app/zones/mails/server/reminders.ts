import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import { wasDeleted, zoneActivity } from '#zones/hub/server/door.ts';
import { viewerOf } from '#zones/hub/shared/acts.ts';
import { personalLink } from '#zones/hub/shared/addresses.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { sectionsFor, _zoneInviteTileRows } from '../shared/invite.ts';
import type { Letter } from '../shared/markup.ts';
import { liveZones } from './audience.ts';
import { workZoneFacts, type WorkFacts } from './door.ts';
import { due, itemsFor, mailFor, type DueReader } from './open-reminder.ts';

async function factsOf(app: App, zone: Zone): Promise<{ record?: WorkFacts; accounts?: string[] }> {
  if (zone.entityType !== 'work_zone') return {};
  return app
    .use(workZoneFacts)(zone)
    .catch(() => ({}));
}

async function build(app: App, zone: Zone, reader: DueReader): Promise<Letter & { to: string }> {
  const { userName = '', orgName = '', userCompany = '' } = app.loadConfig();
  const { record, accounts } = await factsOf(app, zone);
  const shown = sectionsFor(zone.content?.blocks, viewerOf(zone, reader.ref)?.id);
  const letter = mailFor({
    ...reader,
    title: zone.title || zone.entityName || 'your zone',
    senderName: userName,
    // As the page and its invite name it.
    senderCompany: zone.content?.sharedBy?.company || orgName || userCompany,
    isWork: zone.entityType === 'work_zone',
    url: `${personalLink(zone.url ?? '', reader.ref)}&utm_source=zone_reminder&utm_medium=email`,
    hasPassword: zone.passwordSet === true,
    items: itemsFor(zone, _zoneInviteTileRows(shown), record, accounts),
  });
  return { ...letter, to: reader.email };
}

async function changeReminders({ store }: App, id: string, ref: string, change: (sent: string[]) => string[]): Promise<void> {
  const { inviteLog = {} } = store.get('prospect_room', id) ?? {};
  const entry = { ...inviteLog[ref], reminders: change(inviteLog[ref]?.reminders ?? []) };
  await store.patch('prospect_room', id, { inviteLog: { ...inviteLog, [ref]: entry } }, { actor: 'system' });
}

/** Noted before it goes, so that it goes once; the note is taken back when the relay fails. */
async function remind(app: App, id: string, ref: string): Promise<void> {
  const [config, zone] = [app.loadConfig(), app.store.get('prospect_room', id)];
  const reader = zone && due(zone, app.now(), { ownEmail: config.userEmail ?? '' }).find((one) => one.ref === ref);
  if (!reader) return;
  const at = new Date(app.now()).toISOString();
  await changeReminders(app, id, ref, (sent) => [...sent, at]);
  const mail = {
    ...(await build(app, zone, reader)),
    purpose: 'outreach' as const,
    fromName: config.userName ?? '',
    kind: 'zone_reminder',
  };
  const answer = await app.use(systemMail)._sendSystemEmail(config, mail);
  if (answer.ok) return;
  // An address that its mail server refuses would be tried every hour, and what may have gone would go twice.
  if (answer.outcome !== 'unknown' && !answer.error.includes(' was refused: '))
    await changeReminders(app, id, ref, (sent) => sent.filter((time) => time !== at));
  app.log(`[zones] a reminder for ${id} was not sent: ${answer.error}`);
}

/** What was due when a backup was put back went out before that, and the backup doesn't tell of it. */
async function noteUntold(app: App, zone: Zone, ownEmail: string): Promise<void> {
  const { restoredAt } = app.store;
  for (const { ref } of restoredAt ? due(zone, restoredAt, { ownEmail }) : [])
    await changeReminders(app, zone.id, ref, (sent) => [...sent, new Date(restoredAt).toISOString()]);
}

export async function sendReminders(app: App): Promise<void> {
  const config = app.loadConfig();
  const { userEmail: ownEmail = '' } = config;
  for (const { id, teamZone, url } of await liveZones(app)) {
    await pause();
    const before = !teamZone && url && app.store.get('prospect_room', id);
    if (before) await noteUntold(app, before, ownEmail);
    const zone = before && app.store.get('prospect_room', id);
    const readers = zone ? due(zone, app.now(), { ownEmail }) : [];
    if (zone && readers.length && (await factsOf(app, zone)).record?.notify === 'off') continue;
    // They may have opened it since the last pull.
    if (!readers.length || !(await app.use(zoneActivity)._roomPullMerge(config, { id })).ok) continue;
    const { viewers = {} } = (zone && zone.content) || {};
    for (const { ref, email } of readers)
      if (!wasDeleted(app.store, viewers[ref]) && !(await whyNoMail(app, email))) await remind(app, id, ref);
  }
}
