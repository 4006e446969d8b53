import type { App } from '#core/server/app.ts';
import { eventsBase, noAddress } from '#core/shared/addresses.ts';
import type { QueueOperations } from '../shared/hosted.ts';
import { postTo } from './cloud-call.ts';
import type { CloudQueue, QueueAnswer } from './door.ts';

export function makeCloudQueue(app: App): CloudQueue {
  return {
    async call<Operation extends keyof QueueOperations>(
      config: ReturnType<App['loadConfig']>,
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
    },
  };
}
