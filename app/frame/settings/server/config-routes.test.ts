import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { credentialMask } from '#core/shared/config.ts';
import { ownNames } from '#core/shared/self.ts';
import { settings } from './index.ts';

test('a window reads no credential, and changes one key without touching the others', async () => {
  const app = await startTestApp([settings, { config: { secrets: ['openaiKey'] } }]);
  await app.saveConfig({ openaiKey: 'sk-1', userName: 'Elin Hale' } as object);
  const read = async (): Promise<unknown> => (await app.request('/api/config')).json();
  expect(await read()).toMatchObject({ openaiKey: credentialMask, userName: 'Elin Hale' });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ openaiKey: credentialMask, userName: 'Elin' }) });
  expect(app.loadConfig()).toMatchObject({ openaiKey: 'sk-1', userName: 'Elin' });
  // Their earlier records still name them so.
  await expect.poll(() => ownNames(app.loadConfig())).toEqual(['Elin', 'Elin Hale']);
  await app.close();
});
