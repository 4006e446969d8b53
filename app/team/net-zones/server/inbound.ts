// The records that other installs send. Each is matched to its zone, and its sender checked, before anything changes.
import { z } from 'zod';
import { plainAddress, type TransportRecord } from '#team/sharing/shared/transport.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { byOwner } from '#zones/hub/shared/operations.ts';
import type { SignedChange } from '../shared/change.ts';
import type { Member, NetZone } from '../shared/net-zone.ts';
import { applyOp } from './changes.ts';
import { newZone, WIRE_KIND, type Engine, type InnerKind } from './engine.ts';
import { authorKey, inOrder, missingOf } from './ledger.ts';
import { tellDesk } from './own-changes.ts';
import { sendPage, sendRoster } from './pages.ts';
import { audience, fromOk, fromOwner, memberOf, meOn, senderOn, type Me, type Sender } from './people.ts';
import { keepPictures } from './pictures.ts';
import { sendAgain, takeOwnBack } from './restored.ts';
import { changesIn, isChange, keepWaiting, mergeState, problem, takeWaiting, vet, type Judge } from './vetting.ts';

export const ID_RE: RegExp = /^[0-9a-f]{32}$/;
const askEveryMs = 600_000;
const mostResent = 500;

interface Arrival {
  engine: Engine;
  judge: Judge;
  zone: NetZone;
  sender: Sender;
  record: TransportRecord;
}

const roster = z.array(
  z.object({
    email: z.string().optional(),
    name: z.string().optional(),
    installId: z.string().optional(),
    pub: z.string().optional(),
    reachedAt: z.string().optional(),
  }),
);
const state = z.object({ log: z.record(z.string(), z.unknown()) });
const pageRecord = z.object({
  title: z.string().optional(),
  publishedAt: z.string().optional(),
  ownerPub: z.string().optional(),
  heads: z.record(z.string(), z.int()).optional(),
  former: z.array(z.object({ email: z.string(), name: z.string(), installId: z.string(), pub: z.string() })).optional(),
  state: state.optional(),
  payload: z.looseObject({ tasks: z.array(z.looseObject({})).optional() }).optional(),
  pics: z.record(z.string(), z.string()).optional(),
});
const needRecord = z.object({ need: z.record(z.string(), z.array(z.int())) });

const timeOf = ({ now }: Judge): string => new Date(now).toISOString();

export async function askMissing(engine: Engine, zone: NetZone, judge: Judge): Promise<boolean> {
  if (zone.role !== 'member' || zone.status !== 'live') return false;
  const need = missingOf(zone.log, zone.heads);
  if (!need || (zone.askedAt && judge.now - Date.parse(zone.askedAt) < askEveryMs)) return false;
  zone.askedAt = timeOf(judge);
  await engine.save(zone);
  await engine.send(zone, zone.owner.email, 'netzone_need', { need });
  return true;
}

export function takeRoster(zone: NetZone, given: unknown, judge: Judge): void {
  const entries = roster.safeParse(given).data;
  if (!entries) return;
  const { me } = judge;
  // A roster that was on its way may not know of a new address yet.
  const before = zone.members;
  const movedTo = (email: string, installId?: string): string | undefined =>
    before.find((one) => one.email === email && one.installId === installId)?.reachedAt;
  zone.members = entries.flatMap(({ email: address, name, installId, pub, reachedAt }) => {
    const email = plainAddress(address);
    return email
      ? {
          email,
          name: cut((email === me.email && me.name) || name, 90),
          status: 'allowed' as const,
          installId,
          pub,
          reachedAt: reachedAt ?? movedTo(email, installId),
        }
      : [];
  });
  if (zone.status === 'live' && !memberOf(zone, meOn(zone, me).email))
    Object.assign(zone, { status: 'removed', removedAt: timeOf(judge), pending: [] });
  else takeWaiting(zone, judge);
}

/** Takes what a history holds that this copy lacks, among it what this computer itself has forgotten. */
async function takeHistory({ engine, judge, zone }: Arrival, given: z.infer<typeof state> | undefined): Promise<void> {
  const { changes, unread } = await changesIn(given);
  const { e2ePrivKey } = engine.app.loadConfig();
  const own = e2ePrivKey ? takeOwnBack(zone, changes, judge, e2ePrivKey) : undefined;
  const { taken, refused } = await mergeState(zone, changes, judge);
  if (refused + unread) problem(zone, `${refused + unread} of the changes that came with the page did not check: not taken`, judge);
  await engine.save(zone);
  await sendAgain(engine, zone, judge.me, own?.again ?? []);
  const answers = own?.rows.filter(({ kind }) => kind === 'answer').map((row) => ({ ...row, by: byOwner })) ?? [];
  if (zone.srcRecId) for (const row of [...taken.map((one) => one.row), ...answers]) await tellDesk(engine.app, zone.srcRecId, row);
}

async function takePage(arrival: Arrival): Promise<void> {
  const { engine, judge, zone, record } = arrival;
  const page = pageRecord.safeParse(record).data;
  if (!page || !(page.payload ?? zone.payload)) return;
  await keepPictures(engine.app, zone.id, page.pics ?? {});
  const { title, publishedAt, heads, former, payload = zone.payload } = page;
  Object.assign(zone, { title: cut(title, 160) || zone.title, publishedAt, heads, former, payload, status: 'live' });
  // The key that the safety code was read from is never replaced.
  zone.owner.pub ||= page.ownerPub;
  takeRoster(zone, record['members'], judge);
  await takeHistory(arrival, zone.status === 'live' ? page.state : undefined);
  await askMissing(engine, zone, judge);
}

/** The owner passes a partner's change on to those its author did not know of, and hears of it as of any zone's activity. */
async function tellOf(engine: Engine, zone: NetZone, op: SignedChange, row: Act): Promise<void> {
  const { app } = engine;
  const unreached = audience(zone, zone.owner.email).filter((email) => email !== op.author.email && !op.sentTo?.includes(email));
  if (op.toAll) for (const email of unreached) await engine.send(zone, email, 'netzone_op', { op });
  if (zone.srcRecId) await tellDesk(app, zone.srcRecId, row);
}

/** A computer may be allowed before its key is published; the key is looked for again when that computer speaks. */
async function learnKey({ engine, zone, sender }: Arrival): Promise<boolean> {
  const member = zone.role === 'owner' ? memberOf(zone, sender.fromEmail) : undefined;
  if (!member || member.pub) return false;
  member.pub = await engine.keyOf(member);
  return member.pub !== '';
}

const uncheckedFrom = (email: string): string => `a change sent by ${email} did not check: not taken`;

async function takeOp(arrival: Arrival): Promise<void> {
  const { engine, judge, zone, sender, record } = arrival;
  const { op } = record;
  const hasNewKey = await learnKey(arrival);
  const taken = hasNewKey ? takeWaiting(zone, judge) : [];
  if (isChange(op)) {
    const verdict = vet(zone, op, judge);
    if (verdict === 'bad') problem(zone, uncheckedFrom(sender.fromEmail), judge, op);
    if (verdict === 'nokey') keepWaiting(zone, op, sender, judge);
    const row = verdict === 'ok' && applyOp(zone, op);
    if (row) taken.push({ op, row });
    // Its author has signed it anew since it was refused.
    if (row) zone.problems = zone.problems.filter(({ opId, why }) => opId !== op.opId || why !== uncheckedFrom(op.author.email));
  } else problem(zone, `a change sent by ${sender.fromEmail} could not be read: not taken`, judge);
  await engine.save(zone);
  if (hasNewKey) await sendRoster(engine, zone);
  if (zone.role === 'owner') for (const one of taken) await tellOf(engine, zone, one.op, one.row);
}

async function sendNeeded({ engine, zone, sender, record }: Arrival): Promise<void> {
  if (record['whole'] === true) {
    if (zone.role === 'owner') await sendPage(engine, zone, sender.fromEmail, true);
    else await engine.send(zone, sender.fromEmail, 'netzone_history', { state: { log: zone.log } });
    return;
  }
  const need = needRecord.safeParse(record).data?.need ?? {};
  const needed = Object.values(zone.log).filter((op) => need[authorKey(op)]?.includes(op.seq));
  for (const op of needed.sort(inOrder).slice(0, mostResent)) await engine.send(zone, sender.fromEmail, 'netzone_op', { op });
}

function becomes(status: Member['status']): (arrival: Arrival) => Promise<void> {
  return async ({ engine, zone, sender }) => {
    // The user answered at another computer of theirs.
    if (zone.role === 'member') return engine.save({ ...zone, status: 'declined' });
    const member = memberOf(zone, sender.fromEmail)!;
    const wasOnRoster = member.status === 'allowed';
    member.status = status;
    if (status === 'accepted') member.installId = sender.fromInstallId;
    member.name ||= cut(sender.fromName, 90);
    await engine.save(zone);
    if (wasOnRoster) await sendRoster(engine, zone);
  };
}

type May = (zone: NetZone, sender: Sender, me: Me) => boolean;

const theOwner =
  (...zoneStatuses: NetZone['status'][]): May =>
  (zone, sender) =>
    zoneStatuses.includes(zone.status) && fromOwner(zone, sender);
const aPartner =
  (...statuses: Member['status'][]): May =>
  (zone, sender) =>
    zone.role === 'owner' && fromOk(zone, sender, statuses);

const onZone: May = (zone, sender, me) => aPartner('allowed')(zone, sender, me) || theOwner('live')(zone, sender, me);
const whoWasInvited: May = (zone, sender, me) =>
  zone.role === 'owner' ? aPartner('invited')(zone, sender, me) : zone.status === 'invited' && sender.fromEmail === me.email;

const kinds: Record<Exclude<InnerKind, 'netzone_invite'>, { from: May; take(arrival: Arrival): Promise<void> }> = {
  netzone_accept: { from: whoWasInvited, take: becomes('accepted') },
  netzone_decline: { from: whoWasInvited, take: becomes('declined') },
  netzone_leave: { from: aPartner('accepted', 'allowed'), take: becomes('left') },
  netzone_need: { from: onZone, take: sendNeeded },
  netzone_history: { from: aPartner('allowed'), take: (arrival) => takeHistory(arrival, state.safeParse(arrival.record['state']).data) },
  netzone_op: { from: (zone, sender) => zone.status === 'live' && fromOk(zone, sender, ['allowed']), take: takeOp },
  netzone_page: { from: theOwner('accepted', 'live'), take: takePage },
  netzone_roster: {
    from: theOwner('accepted', 'live'),
    take({ engine, judge, zone, record }) {
      takeRoster(zone, record['members'], judge);
      return engine.save(zone);
    },
  },
  netzone_removed: {
    from: theOwner('invited', 'accepted', 'live'),
    take: ({ engine, judge, zone }) => engine.save({ ...zone, status: 'removed', removedAt: timeOf(judge), pending: [] }),
  },
};

export const KINDS: string[] = ['netzone_invite', ...Object.keys(kinds)];

/** What is not understood, or comes from somebody who may not send it, is dropped. An invite never replaces a zone. */
export async function take(engine: Engine, record: TransportRecord): Promise<void> {
  const kind = String(record.kind === WIRE_KIND ? record['nzKind'] : record.kind);
  const id = String(record['zoneId']);
  const stamped = {
    fromEmail: plainAddress(record.fromEmail),
    fromInstallId: cut(record.fromInstallId, 200),
    fromName: cut(record.fromName, 90),
  };
  if (!KINDS.includes(kind) || !ID_RE.test(id) || !stamped.fromEmail) return;
  await engine.inTurn(id, async (zone, judge) => {
    const sender = zone ? senderOn(zone, stamped) : stamped;
    if (kind !== 'netzone_invite') {
      const rule = kinds[kind as keyof typeof kinds];
      if (zone && rule.from(zone, sender, judge.me)) await rule.take({ engine, judge, zone, sender, record });
    } else if (!zone) {
      const owner = { email: sender.fromEmail, name: sender.fromName, installId: sender.fromInstallId };
      await engine.save(newZone({ id, title: cut(record['title'], 160), role: 'member', status: 'invited', owner }));
    }
  });
}
