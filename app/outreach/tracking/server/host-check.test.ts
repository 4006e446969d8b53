import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { trackHostCheck } from '../shared/hosted.ts';

test('a tracking host passes only when it serves the pixel and the links', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { trackPixelBase: base = '' } = app.loadConfig();
  expect(await app.api(trackHostCheck, { base })).toEqual({ ok: true });
  expect(await app.api(trackHostCheck, { base: world.cloud.address })).toMatchObject({ error: 'That host serves no open pixel.' });
  await app.saveConfig({ trackClickBase: `${world.cloud.address}/nothing` });
  expect(await app.api(trackHostCheck, { base })).toMatchObject({ error: expect.stringContaining('no click redirect') });
});
