// Away from the network a phone parks what it wrote at the relay, sealed for this computer, which fetches and applies it.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _e2eUnwrap, transport } from '#team/sharing/server/door.ts';
import type { Envelope } from '#team/sharing/shared/transport.ts';
import { _devCfg } from '../shared/devices.ts';
import { captureNote } from './capture.ts';
import { _devSyncFromCloud, dropOldCodes, finishRevokes, isInCloud } from './devices.ts';
import { _deviceApplyEdit } from './edits.ts';
import { _mobileResolveEntity } from './resolve.ts';

const purpose = 'Fetch what you wrote on your phone';

interface Parked {
  id: string;
  deviceId: string;
  e2e: Envelope;
}

const values = z.record(z.string(), z.unknown());
const capturedAt = z.iso.datetime({ offset: true }).optional();
const intent = z.discriminatedUnion('do', [
  z.object({ do: z.literal('note'), about: z.string().optional(), text: z.string().trim().min(1), capturedAt }),
  z.object({ do: z.literal('edit'), about: z.string(), fields: values, base: values.optional(), capturedAt }),
]);

const unresolved = (about: string): string => `The computer can’t tell who or what “${about}” is.`;

/** Gives the sentence for the phone when it can't be done; throws when it is worth another try. */
async function apply(app: App, { id, deviceId, e2e }: Parked): Promise<string | undefined> {
  const config = app.loadConfig();
  const device = _devCfg(config).devices.find((known) => known.id === deviceId);
  if (!device) throw new Error('its phone is not adopted yet');
  if (device.revokedAt) return 'This phone is no longer paired.';
  const retired = config.e2ePrevKeys?.map(({ priv }) => priv);
  const read = intent.safeParse(_e2eUnwrap({ kind: 'intent', id, toEmail: '', e2e }, config.e2ePrivKey, retired));
  if (!read.success) return 'The computer could not read this.';
  const { data } = read;
  if (data.do === 'note') {
    const note = await captureNote(app, { ...data, key: `${deviceId} ${id}` });
    return note.mobileUnfiled && data.about ? `${unresolved(data.about)} The note waits in the Mobile log.` : undefined;
  }
  const target = await _mobileResolveEntity(app, data.about);
  if (!target) return unresolved(data.about);
  const { conflicts, refused } = await _deviceApplyEdit(app, { ...data, entityType: target.type, entityId: target.id });
  const said = [
    conflicts.length && `Changed on the computer meanwhile: ${conflicts.map(({ field }) => field).join(', ')}.`,
    refused.length && `Not for a phone to change: ${refused.join(', ')}.`,
  ];
  return said.filter(Boolean).join(' ') || undefined;
}

/** One that can't be done now waits for the next round, and keeps no other waiting. */
export async function drainIntents(app: App): Promise<void> {
  const relay = app.use(transport);
  const { intents } = await relay.ask<{ intents: Parked[] }>(purpose, 'intentList');
  for (const parked of intents) {
    const mark = `intent:${parked.deviceId}:${parked.id}`;
    let error: string | undefined;
    try {
      if (!(await relay._transportSeen()).has(mark)) error = await apply(app, parked);
    } catch (failure) {
      if (!(failure instanceof Refusal)) {
        app.log(`[device] ${parked.id} from a phone waits: ${reasonOf(failure)}`);
        continue;
      }
      error = failure.message;
    }
    // One that was refused wrote nothing twice, and is told again should this answer be lost.
    if (!error) await relay._transportMarkSeen(mark);
    await relay.ask(purpose, 'intentAck', { id: parked.id, deviceId: parked.deviceId, error });
  }
}

/** The relay is asked only by an install that has a phone, or has just shown a code. */
export async function meetPhonesAtRelay(app: App): Promise<void> {
  const config = app.loadConfig();
  const { devices, pending } = _devCfg(config);
  const isExpected = pending.some(({ usedAt }) => !usedAt) || devices.some(({ cloud, revokedAt }) => cloud && !revokedAt);
  if (!isInCloud(config)) return;
  await finishRevokes(app);
  if (!isExpected || !(await _devSyncFromCloud(app)).ok) return;
  // A phone that spent an old code is known by now, and the relay need not be asked for ever.
  await dropOldCodes(app);
  await drainIntents(app);
}
