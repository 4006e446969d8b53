// What every operation on a net zone stands on: this install's identity, the keys of others, and one turn at a time.
import { randomBytes } from 'node:crypto';
import { promisify } from 'node:util';
import { deflate } from 'node:zlib';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { shareKeys, transport } from '#team/sharing/server/door.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { turns } from '#zones/hub/server/door.ts';
import type { NetZone, Person } from '../shared/net-zone.ts';
import { hashOp, sha256, sigOk } from './ledger.ts';
import { audience, memberOf, meOn, rosterOf } from './people.ts';
import type { Judge } from './vetting.ts';

/** The relay sees only this kind; which of the inner ones a record has travels sealed. */
export const WIRE_KIND = 'netzone';
export type InnerKind = `netzone_${'invite' | 'accept' | 'decline' | 'page' | 'roster' | 'op' | 'need' | 'history' | 'leave' | 'removed'}`;

interface Fields {
  op?: { opId: string };
  [field: string]: unknown;
}
interface Parcel {
  zoneId: string;
  address: string;
  nzKind: InnerKind;
  fields: Fields | undefined;
}

const sentByHand: readonly InnerKind[] = ['netzone_invite', 'netzone_accept', 'netzone_page'];
const keyMemoMs = 600_000;
const wakeEveryMs = 20_000;
const padStep = 2048;

export interface Engine {
  app: App;
  judge(): Promise<Judge>;
  /** Gives `work` the zone once all that was asked of it before has ended. */
  inTurn<Result>(id: string, work: (zone: NetZone | null, judge: Judge) => Promise<Result>): Promise<Result>;
  save(zone: NetZone): Promise<void>;
  /** The published key of one computer; empty when there is none. */
  keyOf(person: Person): Promise<string>;
  /** Whether it was pushed. An invite, its acceptance and a page are the user's to send again; all else is tried until it leaves. */
  send(zone: NetZone, address: string, kind: InnerKind, fields?: Fields): Promise<boolean>;
  /** Asks for an early pull, so that an open page hears its partners soon. */
  wake(): void;
}
export const _netZone: Service<Engine> = service('net zones');

/** Hides a record's length. It is compressed before it is sealed, so the filling is random and measured against that. */
async function padTo<Inner extends object>(record: Inner): Promise<Inner & { pad: string }> {
  const { length } = await promisify(deflate)(JSON.stringify(record));
  return { ...record, pad: randomBytes(padStep - (length % padStep)).toString('base64') };
}

async function push(app: App, zone: NetZone, { address, nzKind, fields }: Omit<Parcel, 'zoneId'>): Promise<void> {
  const person: Partial<Person> = (address === zone.owner.email ? zone.owner : memberOf(zone, address)) ?? {};
  const { installId, pub, reachedAt: toEmail = address } = person;
  const computer = installId && { toInstallId: installId, ...(pub && { toPub: pub }) };
  const id = `nz_${randomBytes(12).toString('hex')}`;
  await app.use(transport).shareHubPush(await padTo({ toEmail, ...computer, zoneId: zone.id, ...fields, kind: WIRE_KIND, nzKind, id }));
}

/** What is late goes only to those who are still on the zone, and tells who is on it now. */
export const lateDelivery: Retried<Parcel> = {
  kind: 'net zone record',
  async attempt({ zoneId, address, nzKind, fields }, app) {
    const zone = app.store.get('net_zone', zoneId);
    const isForPeople = nzKind === 'netzone_op' || nzKind === 'netzone_roster';
    if (!zone || (isForPeople && !audience(zone, '').includes(address))) return;
    await push(app, zone, { address, nzKind, fields: nzKind === 'netzone_roster' ? { members: rosterOf(zone) } : fields });
  },
};

export function newZone(head: Pick<NetZone, 'id' | 'title' | 'role' | 'status' | 'owner'> & Partial<NetZone>): NetZone {
  return { members: [], log: {}, ops: {}, activity: {}, taskState: {}, pending: [], problems: [], ...head };
}

export function createNetZone(app: App): Engine {
  const keys = new Map<string, { at: number; pub: string }>();
  const verdicts = new Map<string, boolean>();
  let wokeAt = -Infinity;

  const verifies: typeof sigOk = (change, pub) => {
    const key = sha256(hashOp(change) + pub);
    const verdict = verdicts.get(key) ?? sigOk(change, pub);
    verdicts.set(key, verdict);
    return verdict;
  };

  async function judge(): Promise<Judge> {
    const installId = await app.use(installIdentity)._ensureInstallId();
    const { userEmail, userName = '', e2ePubKey = '' } = app.loadConfig();
    return { me: { email: plainAddress(userEmail), name: userName, installId, pub: e2ePubKey }, now: app.now(), verifies };
  }

  return {
    app,
    judge,
    inTurn: (id, work) =>
      app.use(turns)(`net zone ${id}`, async () => {
        await app.use(shareKeys)._e2eEnsureKeys();
        const [zone, all] = [app.store.get('net_zone', id), await judge()];
        return work(zone, zone ? { ...all, me: meOn(zone, all.me) } : all);
      }),
    async save(zone) {
      zone.updatedAt = new Date(app.now()).toISOString();
      zone.createdAt ??= zone.updatedAt;
      await app.store.put('net_zone', zone);
    },
    async keyOf({ email: known, reachedAt: email = known, installId }) {
      if (!installId) return '';
      const held = keys.get(`${email}|${installId}`);
      if (held && app.now() - held.at < keyMemoMs) return held.pub;
      const published = await app
        .use(shareKeys)
        ._e2eFetchPubKeys(email)
        .catch(() => []);
      const pub = published.find((key) => key.installId === installId)?.pub ?? '';
      keys.set(`${email}|${installId}`, { at: app.now(), pub });
      return pub;
    },
    async send(zone, address, nzKind, fields) {
      try {
        await push(app, zone, { address, nzKind, fields });
        return true;
      } catch (error) {
        app.log(`[netzone] ${nzKind} to ${address} not sent: ${reasonOf(error)}`);
        if (sentByHand.includes(nzKind)) return false;
        const key = [zone.id, address, nzKind, fields?.op?.opId].join('|');
        return (await app.use(retries).ensure(lateDelivery, key, { zoneId: zone.id, address, nzKind, fields })).ok;
      }
    },
    wake() {
      if (Math.abs(app.now() - wokeAt) < wakeEveryMs) return;
      wokeAt = app.now();
      app.use(transport)._hubPullWake();
    },
  };
}
