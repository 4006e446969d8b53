import { expect, test } from 'vitest';
import { openStore } from '#core/server/store/open.ts';
import { startApp } from '../kit/app.ts';
import { revive, runChaos } from './chaos.ts';
import { startOutside } from './outside.ts';

// Full disks, refused writes and a clock that leaps need a disk of their own: see run.ts.
test('whatever people do while the server is killed again and again, nothing that it acknowledged is lost and nothing goes out twice', async () => {
  await using outside = await startOutside();
  await using app = await startApp({ companies: 60, environment: outside.environment });
  await outside.connect(app);
  const killed = { name: 'killed', strike: () => (app.server.process.kill('SIGKILL'), revive(app)) };
  const { faults } = await runChaos({ app, outside, seed: 1, troubles: [killed, killed, killed], hands: 3, windows: 1 });
  expect(faults).toEqual([]);
  await app.server.stop();
  const store = openStore(app.dataDir);
  expect(store.rawAll('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
  store.close();
});
