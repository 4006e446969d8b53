import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { saveBackupSettings } from '#book/backup/shared/routes.ts';
import { features } from '#features.server.ts';
import { documentation } from '#frame/help/server/door.ts';
import { setupState } from '#frame/help/shared/docs.ts';
import { backupNow } from '../shared/backup-now.ts';
import { readTargets, saveTargets } from '../shared/targets.ts';

test('a target is read as it is written, and an answer that is not sent keeps its value', async () => {
  const app = await startTestApp(features);
  expect(await app.api(readTargets, {})).toMatchObject({ ok: true, set: false, quotaPeriod: 'quarter', quotaAmount: 0 });
  for (const quotaAmount of ['', 0, '-5', 'a lot'])
    expect(await app.api(saveTargets, { quotaAmount })).toEqual({ ok: false, error: 'A target needs a number above zero.' });
  expect(app.loadConfig().targetsSetAt).toBeUndefined();

  const pay = { commissionRate: '150', commissionAccel: '7.5%', compSalary: 99.5, compOTC: '$120k' };
  await app.api(saveTargets, { quotaAmount: '250k', quotaPeriod: 'fortnight', ...pay });
  const saved = {
    quotaAmount: 250_000,
    quotaPeriod: 'quarter',
    commissionRate: 100,
    commissionAccel: 7.5,
    compSalary: 100,
    compOTC: 120_000,
  };
  expect(await app.api(readTargets, {})).toMatchObject({ ...saved, set: true, progress: { won: 0, gap: 250_000 } });
  const changed = { quotaAmount: '1,200,000', quotaPeriod: 'year', commissionRate: '-5', commissionAccel: 'none', compSalary: '' };
  expect(await app.api(saveTargets, changed)).toMatchObject({
    quotaAmount: 1_200_000,
    quotaPeriod: 'year',
    commissionRate: 0,
    commissionAccel: 0,
    compSalary: 0,
    compOTC: 120_000,
  });
  await app.close();
});

test('the first snapshot is written whatever the last one’s age, and says why when it is not', async () => {
  const app = await startTestApp(features);
  expect(await app.api(backupNow, {})).toMatchObject({ ok: false, error: expect.stringContaining('Turn the schedule on first') });
  await app.api(saveBackupSettings, { schedule: 'weekly', everyDays: 3, keep: 5 });
  const [first, second] = [await app.api(backupNow, {}), await app.api(backupNow, {})];
  if (!first.ok || !second.ok) throw new Error('no snapshot');
  expect([existsSync(first.path), existsSync(second.path), first.path === second.path]).toEqual([true, true, false]);
  expect(app.loadConfig()).toMatchObject({ backupLastAt: second.at, backupLastPath: second.path });

  const blocked = join(app.dataDir, 'taken');
  writeFileSync(blocked, '');
  await app.saveConfig({ backupDir: blocked });
  expect(await app.api(backupNow, {})).toMatchObject({ ok: false, error: expect.stringMatching(/\S.*[.!?]$/) });
  rmSync(blocked);
  await app.saveConfig({ ...({ orgVault: { publicKey: 'p', localBackups: 'block' } } as object) });
  expect(await app.api(backupNow, {})).toEqual({ ok: false, error: 'Your organization keeps backups in its own storage only.' });
  await app.close();
});

test('the setup is measured by what the install holds, and its next step is the first that is left', async () => {
  const app = await startTestApp(features);
  const next = async (): Promise<unknown> => {
    const state = await app.api(setupState, {});
    return state.ok && [state.done, state.complete, state.next?.title];
  };
  expect(await next()).toEqual([0, false, 'Connect your mailbox']);
  // Also whoever asks the chat for it before there is an AI is led there.
  const asked = (): Promise<unknown> => app.use(documentation).withoutAi('connect my mail');
  expect(await asked()).toMatchObject({ actions: [{ type: 'walkthrough', key: 'connect_mail' }] });
  await app.saveConfig({ gmailEmail: 'me@gmail.com', gmailAppPassword: 'secret', backupSchedule: 'daily' });
  expect(await asked()).toBeUndefined();
  await app.store.put('contact', { id: 'example', firstName: 'Ida', vertical: 'real_estate' } as object as { id: string });
  expect(await next()).toEqual([2, false, 'Bring in your companies and people']);
  // They are in the mail.
  expect(await app.api(setupState, {})).toMatchObject({ next: { at: { page: 'inbox' } } });
  // Whoever joined their organization has them from there, and imports none twice.
  await app.saveConfig({ orgSyncKey: 'key' });
  expect(await app.api(setupState, {})).toMatchObject({ next: { at: { sub: 'team' } } });
  await app.saveConfig({ orgSyncKey: '' });
  await app.store.put('company', { id: 'c', companyName: 'Marsvik' });
  expect(await next()).toEqual([3, false, 'Choose your line of work']);

  // The product's own AI answers nobody whose address is not verified.
  const ownAi = async (appToken: string): Promise<unknown> => {
    await app.saveConfig({ aiProxyUrl: 'https://ai.example', appToken });
    const state = await app.api(setupState, {});
    return state.ok && state.talks;
  };
  expect([await ownAi(''), await ownAi('token')]).toEqual([false, true]);
  await app.saveConfig({ aiProxyUrl: '' });

  // The stand-in holds another model.
  await scriptAi(app, 'Done.');
  const isAiSet = async (aiModelLocal: string): Promise<unknown> => {
    await app.saveConfig({ aiMode: 'local', aiModelLocal });
    const state = await app.api(setupState, {});
    return state.ok && [state.talks, state.steps?.find(({ title }) => title === 'Connect an AI')?.done];
  };
  expect([await isAiSet('qwen2.5:7b'), await isAiSet('qwen2.5:14b')]).toEqual([
    [false, false],
    [true, true],
  ]);
  await app.close();
});
