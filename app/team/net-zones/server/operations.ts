// What an owner and a partner do with a zone as a whole.
import { randomBytes } from 'node:crypto';
import { refuse, type Reply } from '#core/server/reply.ts';
import { shareKeys } from '#team/sharing/server/door.ts';
import { _transportActive } from '#team/sharing/shared/transport-settings.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { Changed, Connection, Member, NetZone } from '../shared/net-zone.ts';
import { newZone, type Engine } from './engine.ts';
import { buildPage, sendPage, sendRoster } from './pages.ts';
import { audience, memberOf, type Me } from './people.ts';
import { keepPictures } from './pictures.ts';
import { notFound, summary } from './summaries.ts';

type Outcome<More = object> = Promise<Changed<More> | Reply>;

const isOpen = ({ status }: Member): boolean => status === 'invited' || status === 'accepted' || status === 'allowed';
const unreachable = (): Reply => refuse(502, 'The sharing service could not be reached, so nothing was changed. Try again.');

/** Gives the zone a new page from its zone record, or tells why not. */
async function rebuild({ app }: Engine, zone: NetZone): Promise<Reply | undefined> {
  const source = app.store.get('prospect_room', zone.srcRecId ?? '');
  if (!source) return refuse(404, 'The zone this came from is gone from your book.');
  const built = await buildPage(app, source);
  if ('error' in built) return refuse(400, built.error);
  const { page: payload, pics, ...pictures } = built;
  await keepPictures(app, zone.id, pics);
  const title = cut(source.title || zone.title, 160);
  Object.assign(zone, { payload, publishedAt: payload.publishedAt, pictures, title, company: source.entityName });
  return undefined;
}

export function connect(engine: Engine, { srcRecId, partners }: Connection): Outcome<{ notSent: string[] }> {
  const id = randomBytes(16).toString('hex');
  return engine.inTurn(id, async (_, { me }) => {
    if (!me.email || !_transportActive(engine.app.loadConfig())) return refuse(400, 'Set up your sharing identity first, in Settings.');
    const names = new Map(partners.map(({ email, name }) => [plainAddress(email), cut(name, 90)]));
    names.delete(me.email);
    if (!names.size) return refuse(400, 'Name at least one partner other than yourself.');
    const members = Array.from(names, ([email, name]): Member => ({ email, name, status: 'invited' }));
    const owner = { email: me.email, name: me.name, installId: me.installId };
    const zone = newZone({ id, title: '', role: 'owner', status: 'live', srcRecId, owner, members });
    const refusal = await rebuild(engine, zone);
    if (refusal) return refusal;
    await engine.save(zone);
    const notSent: string[] = [];
    for (const { email } of members) if (!(await engine.send(zone, email, 'netzone_invite', { title: zone.title }))) notSent.push(email);
    if (notSent.length) {
      zone.members = members.filter(({ email }) => !notSent.includes(email));
      if (!zone.members.length) zone.status = 'removed';
      await engine.save(zone);
    }
    return zone.members.length ? { ok: true, zone: summary(zone, me), notSent } : unreachable();
  });
}

async function hasOthers({ app }: Engine, { email, installId }: Me): Promise<boolean> {
  const keys = await app
    .use(shareKeys)
    ._e2eFetchPubKeys(email)
    .catch(() => []);
  return keys.some((key) => key.installId !== installId);
}

export function answerInvite(engine: Engine, id: string, yes: boolean): Outcome {
  return engine.inTurn(id, async (zone, { me, now }) => {
    if (zone?.role !== 'member') return notFound();
    if (zone.status !== 'invited') return refuse(400, 'This invite was already answered.');
    if (yes) zone.owner.pub = (await engine.keyOf(zone.owner)) || zone.owner.pub;
    const answer = yes ? 'netzone_accept' : 'netzone_decline';
    // An invite is answered once: an acceptance that did not leave would leave both sides waiting for good.
    if (!(await engine.send(zone, zone.owner.email, answer)) && yes) return unreachable();
    zone.status = yes ? 'accepted' : 'declined';
    zone.answeredAt = new Date(now).toISOString();
    await engine.save(zone);
    // The zone opens on one computer alone, so the invite goes from the user's others.
    if (await hasOthers(engine, me)) await engine.send(zone, me.email, answer);
    return { ok: true, zone: summary(zone, me) };
  });
}

export function allow(engine: Engine, id: string, email: string): Outcome<{ sent: boolean }> {
  return engine.inTurn(id, async (zone, { me, now }) => {
    if (zone?.role !== 'owner') return notFound();
    const member = memberOf(zone, plainAddress(email));
    if (member?.status !== 'accepted') return refuse(400, 'They have not accepted yet.');
    Object.assign(member, { status: 'allowed', allowedAt: new Date(now).toISOString(), pub: await engine.keyOf(member) });
    await engine.save(zone);
    const sent = await sendPage(engine, zone, member.email, true);
    await sendRoster(engine, zone, member.email);
    return { ok: true, zone: summary(zone, me), sent };
  });
}

export function update(engine: Engine, id: string): Outcome<{ sentTo: number }> {
  return engine.inTurn(id, async (zone, { me }) => {
    if (zone?.role !== 'owner') return notFound();
    const refusal = await rebuild(engine, zone);
    if (refusal) return refusal;
    await engine.save(zone);
    let sentTo = 0;
    for (const address of audience(zone, me.email)) if (await sendPage(engine, zone, address)) sentTo += 1;
    return { ok: true, zone: summary(zone, me), sentTo };
  });
}

/** Takes back what still waits for the key of somebody who is off the zone. */
async function withdraw({ app: { store } }: Engine, { id: zoneId }: NetZone, gone: readonly Member[]): Promise<void> {
  const addresses = gone.map(({ email, reachedAt }) => reachedAt ?? email);
  for (const { id, record } of await store.find('e2e_outbox'))
    if (record['zoneId'] === zoneId && addresses.includes(record.toEmail)) await store.remove('e2e_outbox', id);
}

async function removePartners(engine: Engine, zone: NetZone, at: string, address: string): Promise<void> {
  const going = zone.members.filter(({ email }) => !address || email === address);
  const toTell = going.filter(isOpen);
  for (const member of going) Object.assign(member, { status: 'removed', at });
  if (!zone.members.some(isOpen)) zone.status = 'removed';
  await engine.save(zone);
  await withdraw(engine, zone, going);
  for (const { email } of toTell) await engine.send(zone, email, 'netzone_removed');
  await sendRoster(engine, zone);
}

async function leave(engine: Engine, zone: NetZone): Promise<void> {
  if (zone.status === 'live' || zone.status === 'accepted') await engine.send(zone, zone.owner.email, 'netzone_leave');
  zone.status = 'left';
  await engine.save(zone);
}

export function disconnect(engine: Engine, id: string, email?: string): Outcome {
  return engine.inTurn(id, async (zone, { me, now }) => {
    if (!zone) return notFound();
    await (zone.role === 'owner' ? removePartners(engine, zone, new Date(now).toISOString(), plainAddress(email)) : leave(engine, zone));
    return { ok: true, zone: summary(zone, me) };
  });
}
