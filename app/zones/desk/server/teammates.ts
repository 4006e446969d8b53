// A zone is shared with a teammate by a grant at the rooms service, and a record that tells their install of it.
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RuleAction } from '#outreach/automations/server/door.ts';
import { systemMail } from '#outreach/tracking/server/door.ts';
import type { HandOver } from '#team/policy/server/door.ts';
import { transport, type AddressMove } from '#team/sharing/server/door.ts';
import type { ZoneShare } from '#team/sharing/shared/share-routes.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { rooms } from '#zones/hub/server/door.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { mailPage } from '#zones/mails/shared/markup.ts';
import { zoneName } from '../shared/kinds.ts';

const refusal = (error: string): Refused => ({ ok: false, error });

interface Withdrawn {
  id: string;
  roomToken: string;
  toEmail: string;
}

/** Has the teammate's install drop the zone. */
export const farewell: Retried<Withdrawn> = {
  kind: 'zone taken back',
  attempt: (withdrawn, app) => app.use(transport).shareHubPush({ kind: 'zone_unshare', ...withdrawn }),
};

export const withdrawal: Retried<Withdrawn> = {
  kind: 'zone grant',
  async attempt(withdrawn, app) {
    const { roomToken, toEmail } = withdrawn;
    await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomRevoke', room: roomToken, toEmail });
    await farewell.attempt(withdrawn, app);
  },
};

function tell(app: App, to: string, title: string): Promise<{ ok: true } | Refused> {
  const config = app.loadConfig();
  const subject = `${config.userName || config.userEmail} shared the zone “${title}” with you`;
  const text = `${subject}. Open zovira and accept it in your share inbox: it lands under Shares → Zones, with its live activity.`;
  const html = mailPage(`<p>${xmlText(text)}</p>`, 'zone_share');
  const mail = { to, subject, text, html, fromName: config.userName ?? '', kind: 'zone_share' };
  return app.use(systemMail)._sendSystemEmail(config, { purpose: 'personal', ...mail });
}

export async function share(
  sent: { id: string; toEmail: string; notify?: boolean },
  app: App,
): Promise<{ ok: true; waiting: boolean; mailError?: string } | Refused> {
  const [config, zone, toEmail] = [app.loadConfig(), app.store.get('prospect_room', sent.id), plainAddress(sent.toEmail)];
  if (!zone) return refusal('That zone was not found.');
  if (zone.teamZone) return refusal('Only its owner can share this zone.');
  if (!isLive(zone)) return refusal('Publish the zone first.');
  if (!isFullAddress(toEmail)) return refusal('That does not look like an email.');
  if (toEmail === plainAddress(config.userEmail)) return refusal('That is your own address.');

  const { id: zoneId, roomToken = '', url, title, entityName, entityType, entityId: subjectId, variant } = zone;
  const [label, id] = [zoneName(zone), `${zoneId}:${toEmail}`];
  try {
    await app.use(rooms)._roomFnCall(config, { op: 'roomGrant', room: roomToken, toEmail });
    // Only now: without a new grant, the earlier one has still to be taken back.
    await app.use(retries).cancel(withdrawal, id);
    // Noted as soon as the grant stands, so that it can be stopped even if the rest fails.
    await app.store.put('zone_share', { id, zoneId, toEmail, title: label });
    const item = {
      entityType: 'zone',
      entityId: zoneId,
      entityLabel: label,
      payload: { roomToken, url, title, entityName, entityType, subjectId, variant },
    };
    const { waiting } = await app
      .use(transport)
      .shareHubPush({ kind: 'shared_item', id: newId('Share'), toEmail, fromName: config.userName ?? '', ...item });
    const mailed = sent.notify ? await tell(app, toEmail, label) : undefined;
    return { ok: true, waiting, ...(mailed?.ok === false && { mailError: mailed.error }) };
  } catch (error) {
    return refusal(reasonOf(error));
  }
}

export async function unshare(
  sent: { shareId: string; id: string; toEmail: string },
  app: App,
): Promise<{ ok: true; revoked: boolean; error?: string }> {
  const { zoneId, toEmail } = app.store.get('zone_share', sent.shareId) ?? { zoneId: sent.id, toEmail: plainAddress(sent.toEmail) };
  const roomToken = app.store.get('prospect_room', zoneId)?.roomToken;
  // A zone that was deleted took its grants and its shares with it.
  const taken = roomToken
    ? await app.use(retries).ensure(withdrawal, `${zoneId}:${toEmail}`, { id: newId('Unshare'), roomToken, toEmail })
    : undefined;
  await app.store.remove('zone_share', sent.shareId);
  return taken?.ok === false ? { ok: true, revoked: false, error: taken.error } : { ok: true, revoked: true };
}

/** Whoever has a zone that is deleted would keep a page that nobody can open. */
export async function endShares({ action, table, record }: Write, app: App): Promise<void> {
  if (action !== 'delete' || table !== 'prospect_room') return;
  const roomToken = firstText({ ...record }, 'roomToken');
  for (const { id, toEmail } of await app.store.find('zone_share', { zoneId: record.id })) {
    await app.store.remove('zone_share', id);
    await app.use(retries).ensure(farewell, id, { id: newId('Unshare'), roomToken, toEmail });
  }
}

/** A teammate has another address: what was shared with them can be taken back there. */
export async function followTeammate({ from, to }: AddressMove, { store }: App): Promise<void> {
  for (const known of await store.find('zone_share', { toEmail: from })) {
    await store.put('zone_share', { ...known, id: `${known.zoneId}:${to}`, toEmail: to });
    await store.remove('zone_share', known.id);
  }
}

interface LeftShare extends Pick<ZoneShare, 'toEmail' | 'title' | 'createdAt'> {
  roomToken: string;
}

/** Whoever has a zone from a lost computer keeps it, until the one that replaces that stops sharing it. */
export const handOver: HandOver = {
  kind: 'zone share',
  async keep({ store }) {
    return (await store.find('zone_share')).flatMap(({ zoneId, toEmail, title, createdAt }) => {
      const zone = store.get('prospect_room', zoneId);
      return zone?.roomToken && isLive(zone)
        ? JSON.stringify({ roomToken: zone.roomToken, toEmail, title, createdAt } satisfies LeftShare)
        : [];
    });
  },
  async take({ store }, kept) {
    const { roomToken, ...share } = JSON.parse(kept) as LeftShare;
    const [zone] = await store.find('prospect_room', { roomToken });
    if (!zone) return 'wait';
    await store.put('zone_share', { ...share, id: `${zone.id}:${share.toEmail}`, zoneId: zone.id });
    return 'took';
  },
};

/** A rule's action: the account's live zones go to those on each zone's own team who don't have them yet. */
export const shareWithTeam: RuleAction = async (_, { app, rec }) => {
  const me = plainAddress(app.loadConfig().userEmail);
  const found = await app.store.findAny('prospect_room', { entityId: [rec.id, firstText(rec, 'companyId')].filter(Boolean) });
  const zones = found.filter((zone) => isLive(zone) && !zone.teamZone);
  if (!zones.length) return { idle: 'no live zone to share' };
  const reached = new Set<string>();
  for (const { id, content } of zones) {
    for (const toEmail of (content?.team ?? []).map(({ email }) => plainAddress(email))) {
      if (!isFullAddress(toEmail) || toEmail === me || app.store.get('zone_share', `${id}:${toEmail}`)) continue;
      const answer = await share({ id, toEmail }, app);
      if (!answer.ok) throw new Error(answer.error);
      reached.add(toEmail);
    }
  }
  return reached.size ? `zone shared with ${[...reached].join(', ')}` : { idle: 'nobody on the zone’s team is without it' };
};
