import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { outbox, releaseSealed, repin, sealedShares, testTransport, type TransportTest } from '../../shared/transport-routes.ts';
import { _transportMode } from '../../shared/transport-settings.ts';
import { plainAddress } from '../../shared/transport.ts';
import { shareKeys, transport } from '../door.ts';
import { _e2eWrap } from '../sealing/envelope.ts';
import { pinAnew } from '../sealing/keys.ts';
import { outsideOf, releaseUnreadable, unreadable } from '../sealing/sealed-shares.ts';
import { _shareHubPullRaw, putOnHub } from './hubs.ts';

const refused = (error: unknown): Refused => ({ ok: false, error: reasonOf(error) });
const noIdentity: Refused = { ok: false, error: 'This install has no sharing address yet.' };

/** The record is sealed for this install's own key, so the test needs nobody's published one. */
async function test(app: App): Promise<TransportTest | Refused> {
  await app.use(transport)._ensurePlatformConfig();
  await app.use(shareKeys)._e2eEnsureKeys();
  const config = app.loadConfig();
  const { installId = '', e2ePubKey: pub = '' } = config;
  const me = plainAddress(config.userEmail);
  if (!me) return noIdentity;
  const record = { kind: 'transport_test', id: `test_${randomUUID()}`, toEmail: me, fromEmail: me, toInstallId: installId };
  const sealed = _e2eWrap(record, [{ installId, pub }], app.log);
  if (!sealed) return { ok: false, error: 'This computer has no encryption key yet.' };
  await putOnHub(app, sealed);
  const wrote = { ok: true, wrote: true, pulledBack: false, transport: _transportMode(config) } as const;
  try {
    if ((await _shareHubPullRaw(app, me)).some(({ id }) => id === record.id)) return { ...wrote, pulledBack: true };
    return { ...wrote, hint: 'the backend took the record but does not list it. Check that it lets this install read.' };
  } catch (error) {
    return { ...wrote, pullError: reasonOf(error) };
  }
}

export const answerTransport: Answered[] = [
  answer(testTransport, {}, (_, app) => test(app).catch(refused)),
  answer(repin, { email: z.string().trim().min(1) }, ({ email }, app) => pinAnew(app, email).catch(refused)),
  answer(sealedShares, {}, async (_, app) => {
    const { items, error } = await unreadable(app);
    return { ok: !error, error, count: items.length, senders: [...new Set(items.flatMap(({ fromEmail }) => fromEmail || []))], items };
  }),
  answer(releaseSealed, {}, async (_, app) => {
    const { error, ...released } = await releaseUnreadable(app);
    return error ? refuse(502, error, released) : released;
  }),
  answer(outbox, {}, async (_, app) => {
    const me = plainAddress(app.loadConfig().userEmail);
    if (!me) return noIdentity;
    const waiting = (await app.store.find('e2e_outbox')).map(({ record: { id, kind, toEmail } }) => ({ id, kind, toEmail }));
    return _shareHubPullRaw(app, me).then((records) => ({ ok: true as const, records: records.map(outsideOf), waiting }), refused);
  }),
];
