// What the relay keeps, as a tree of JSON. Anybody may read the addresses and a public key; the rest takes the secret.
import { z } from 'zod';
import { sameSecret } from '#core/server/http/secret.ts';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { dropDeviceKey, keepKey, keyNode, publicKey } from './keys.ts';
import { ownerReportId, publicSettings } from './settings.ts';
import { addressed, keepRecord, keyOf, largestRecord, numberOf } from './records.ts';

const root = cloudPaths.firebaseDbUrl;
const [keyPath, recordsPath] = [`${root}/pubkeys/:node`, `${root}/transport.json`];
const node = z
  .string()
  .regex(/^[0-9a-f]{64}\.json$/)
  .transform((name) => name.slice(0, 64));

const devicePath = `${root}/pubkeys/:address/devices/:id`;
const deviceNode = { address: z.string().regex(/^[0-9a-f]{64}$/), id: z.string().transform((name) => name.replace(/\.json$/, '')) };

function withSecret(endpoint: Endpoint): Endpoint {
  return {
    ...endpoint,
    work({ auth, ...given }, cloud, asked) {
      if (!sameSecret(String(auth ?? ''), cloud.setting('DATABASE_SECRET') ?? '')) throw new Refusal(401, 'Permission denied');
      return endpoint.work(given, cloud, asked);
    },
  };
}

function allRecords({ db }: Cloud): object {
  const rows = db.prepare<[], { n: number; record: string }>('SELECT n, record FROM transport_records').all();
  return Object.fromEntries(rows.map(({ n, record }) => [keyOf(n), JSON.parse(record)]));
}

const guarded: Endpoint[] = [
  forAnyone({ method: 'PUT', path: keyPath }, { node, pub: publicKey, installId: z.string() }, ({ node, ...key }, cloud) => {
    keepKey(cloud, node, key);
    return key;
  }),
  forAnyone({ method: 'PUT', path: devicePath }, { ...deviceNode, pub: publicKey }, ({ address, id, pub }, cloud) => {
    keepKey(cloud, address, { installId: id, pub }, true);
    return { pub };
  }),
  forAnyone({ method: 'DELETE', path: devicePath }, deviceNode, ({ address, id }, cloud) => {
    dropDeviceKey(cloud, address, id);
    return {};
  }),
  forAnyone({ method: 'GET', path: recordsPath }, {}, (_, cloud) => allRecords(cloud)),
  forAnyone({ method: 'POST', path: recordsPath, maxBytes: largestRecord }, addressed, (record, cloud) => ({
    name: keepRecord(cloud, record),
  })),
  forAnyone({ method: 'PATCH', path: recordsPath }, z.record(z.string(), z.null()), (gone, { db }) => {
    db.prepare('DELETE FROM transport_records WHERE n IN (SELECT value FROM json_each(?))').run(
      JSON.stringify(Object.keys(gone).map(numberOf)),
    );
    return gone;
  }),
];

export const database: Endpoint[] = [
  forAnyone({ method: 'GET', path: `${root}/config.json` }, {}, (_, cloud) => ({
    transportProxyUrl: cloud.address + cloudPaths.transportProxyUrl,
    transportProxyUrlAlt: cloud.setting('SECOND_ADDRESS') ? cloud.setting('SECOND_ADDRESS') + cloudPaths.transportProxyUrl : '',
    aiProxyUrl: cloud.address + cloudPaths.aiProxyUrl,
    systemEmailUrl: cloud.address + cloudPaths.systemEmailUrl,
    ownerReportId: ownerReportId(cloud),
    makerEmail: cloud.setting('OWNER_EMAIL') ?? '',
    ...publicSettings(cloud),
  })),
  forAnyone(
    { method: 'GET', path: keyPath },
    { node },
    ({ node }, cloud) => keyNode(cloud, node) ?? new Reply(200, { 'content-type': 'application/json' }, 'null'),
  ),
  ...guarded.map(withSecret),
];
