// Somebody was erased: the service forgets what they said on the user's zones, and writes to them no more.
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { newId } from '#core/shared/records.ts';
import type { ChangedRow, ErasedPerson } from '#team/privacy/server/door.ts';
import type { OwnerOperations } from '../shared/operations.ts';
import { rooms } from './door.ts';

export const forgetting: Retried<OwnerOperations['roomForget']['sent']> = {
  kind: 'zone readers to forget',
  attempt: (person, app) => app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomForget', ...person }),
};

export async function forgetReader(app: App, _rows: readonly ChangedRow[], { emails, names }: ErasedPerson): Promise<void> {
  const zones = await app.store.findLiteSoon('prospect_room', ['roomToken', 'teamZone']);
  if (!zones.some(({ roomToken, teamZone }) => roomToken && !teamZone)) return;
  await app.use(retries).ensure(forgetting, newId(''), { addresses: [...emails], names: [...names] });
}
