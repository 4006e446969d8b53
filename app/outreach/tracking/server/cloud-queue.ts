import type { App } from '#core/server/app.ts';
import { eventsBase, noAddress } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { whyHeld } from '#outreach/sequences/server/door.ts';
import type { QueueOperations } from '../shared/hosted.ts';
import { postTo } from './cloud-call.ts';
import type { CloudQueue, QueueAnswer } from './door.ts';

async function ask<Operation extends keyof QueueOperations>(
  app: App,
  config: Config,
  operation: Operation,
  fields: QueueOperations[Operation][0],
): Promise<QueueAnswer<Operation>> {
  const base = eventsBase(config);
  if (!base) return { ok: false, error: noAddress('eventRoomsUrl') };
  const { installId = '', userEmail = '', appToken: token = '' } = config;
  const sent = { installId, email: userEmail.toLowerCase(), token, ...fields };
  type Answer = { ok: true } & QueueOperations[Operation][1];
  const answer = await postTo<Answer>(app, base + operation, sent, 'Mail that the cloud sends at its time', operation.slice(1));
  if (answer.ok) return answer;
  const { error, status } = answer as { error: string; status?: number };
  if (status === 404 && error === 'unknown route')
    return { ok: false, notDeployed: true, error: 'the events function needs its cloud-queue update' };
  return { ok: false, error, ...(status === undefined && { lost: true }) };
}

export function makeCloudQueue(app: App): CloudQueue {
  return {
    call: (config, operation, fields) => ask(app, config, operation, fields),
    async hand(config, operation, mail) {
      const held = await whyHeld(app, mail);
      if (held) return { ok: false, error: held, held: true };
      const { purpose: _, ...item } = mail;
      const answer = await ask(app, config, operation, { items: [item] });
      return answer.ok ? (answer.results[0] ?? { ok: false }) : { ...answer, isOffline: true };
    },
  };
}
