import { randomBytes } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { TestApp } from '#core/server/testing.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { features } from '#features.server.ts';
import { transport } from '#team/sharing/server/door.ts';
import { recordSync, teammates } from '#team/sync/server/door.ts';
import type { RecSync } from '#team/sync/shared/record-sync.ts';
import { startWorld, type World } from './testing.ts';

/** An organization of paired installs, the first of whom administers it. Records go out unless the settings say otherwise. */
export async function startTeam<const People extends readonly string[]>(
  people: People,
  recSync: Partial<RecSync> = { enabled: true },
): Promise<World<People> & { orgId: string; ask(app: TestApp, op: string, sent?: object): Promise<Record<string, unknown>> }> {
  const world = await startWorld(features, people);
  const installs: TestApp[] = [...world.installs];
  let orgId: unknown;
  const ask = (app: TestApp, op: string, sent: object = {}): Promise<Record<string, unknown>> => {
    const { userEmail: email, installId, appToken: token, userName: name } = app.loadConfig();
    return world.post(cloudPaths.organizationUrl, { op, email, installId, token, name, orgId, ...sent });
  };
  const [first, ...others] = installs;
  ({ orgId } = await ask(first!, 'found', { organization: 'Quill' }));
  for (const app of others) {
    const { codes } = (await ask(first!, 'invite', { forEmail: app.loadConfig().userEmail })) as { codes: string[] };
    await ask(app, 'join', { code: codes[0] });
  }
  const orgSyncKey = randomBytes(32).toString('base64');
  const paired = { orgSyncKey, orgSyncOrgId: String(orgId), claimedOrgId: String(orgId), orgSyncEnabled: true, recSync };
  await Promise.all(installs.map((app) => app.saveConfig(paired).then(() => app.use(transport).takeIn({ fresh: true }))));
  await Promise.all(installs.map((app) => app.use(teammates).members(true)));
  return Object.assign(world, { orgId: String(orgId), ask });
}

/** Each sends, then each takes in. */
export async function exchange(...installs: TestApp[]): Promise<void> {
  for (const app of installs) await app.use(recordSync).pushCycle();
  for (const app of installs) await app.use(recordSync).pullCycle();
}

/** What an install notes down of a write follows some turns behind it; on a busy machine a turn takes long. */
export async function notedDown(): Promise<void> {
  for (let turn = 0; turn < 200; turn++) await nextTurn();
}
