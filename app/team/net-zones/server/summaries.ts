// Net zones as the screens get them.
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { waitsOn, type Agreement } from '../shared/change.ts';
import type { Detail, NetZone, Person, Summary } from '../shared/net-zone.ts';
import { agreementsOf } from './agreements.ts';
import type { Engine } from './engine.ts';
import { checkLog } from './ledger.ts';
import { everyoneOf, meOn, namesOf, pubFor, refOf, safetyCode, type Me } from './people.ts';

export const notFound = (): Reply => refuse(404, 'zone not found');

export function agreementsHere(zone: NetZone): Agreement[] {
  return agreementsOf(zone.log, () => everyoneOf(zone));
}

export function summary(zone: NetZone, me: Me): Summary {
  const { id, title, role, status, srcRecId, company, owner, publishedAt, updatedAt, createdAt, pictures } = zone;
  const acts = Object.values(zone.activity).sort((a, b) => a.at.localeCompare(b.at));
  const news = acts.findLast(({ ref }) => ref !== refOf(me.email));
  return {
    id,
    title: title || 'Zone',
    role,
    status,
    srcRecId,
    company,
    publishedAt,
    updatedAt,
    createdAt,
    pictures,
    owner: { email: owner.email, name: owner.name },
    members: zone.members.map((one) => ({
      email: one.email,
      name: one.name,
      status: one.status,
      computer: one.installId?.slice(-6) ?? '',
    })),
    me: me.email,
    myRef: refOf(me.email),
    waiting: status === 'live' ? agreementsHere(zone).filter((agreement) => waitsOn(agreement, me.email)).length : 0,
    problems: zone.problems.length,
    count: acts.length,
    lastAt: acts.at(-1)?.at ?? '',
    ...(news && { news: { kind: news.kind, at: news.at, name: news.name, text: news.text, done: news.done } }),
  };
}

function isListed({ role, status }: NetZone): boolean {
  return status !== 'declined' && status !== (role === 'owner' ? 'removed' : 'left');
}

async function withCodes(engine: Engine, zone: NetZone, me: Me): Promise<Summary> {
  // Once a key is held, it is the one that seals, and so the one to compare.
  const codeOf = async (person: Person): Promise<string> => safetyCode(me.pub, person.pub || (await engine.keyOf(person)));
  const listed = summary(zone, me);
  if (zone.role === 'member') return zone.status === 'removed' ? listed : { ...listed, code: await codeOf(zone.owner) };
  const held = (await engine.app.store.find('e2e_outbox')).filter(({ record }) => record['zoneId'] === zone.id);
  for (const [at, member] of zone.members.entries()) {
    if (member.status === 'accepted' || member.status === 'allowed') listed.members[at]!.code = await codeOf(member);
    if (member.status === 'invited') listed.members[at]!.held = held.some(({ record }) => record.toEmail === member.email);
  }
  return listed;
}

/** The one that changed last comes first. */
export async function list(engine: Engine): Promise<Summary[]> {
  const zones = (await engine.app.store.find('net_zone')).filter(isListed);
  if (!zones.length) return [];
  const { me } = await engine.judge();
  zones.sort((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''));
  return Promise.all(zones.map((zone) => withCodes(engine, zone, meOn(zone, me))));
}

export async function detail(engine: Engine, id: string): Promise<Detail | Reply> {
  const zone = engine.app.store.get('net_zone', id);
  if (!zone) return notFound();
  const { me: self, verifies } = await engine.judge();
  const me = meOn(zone, self);
  // The verdicts are remembered, so a long history is verified here in steps, and once.
  await eachInSteps(Object.values(zone.log), (change) => void verifies(change, pubFor(zone, change.author, me)));
  return {
    ok: true,
    id,
    me: me.email,
    names: namesOf(zone),
    everyone: everyoneOf(zone),
    agreements: agreementsHere(zone),
    check: checkLog(zone.log, { pubOf: (author) => pubFor(zone, author, me), verifies }),
    problems: zone.problems,
    waitingChanges: zone.pending.length,
  };
}
