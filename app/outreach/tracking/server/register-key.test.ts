import { expect, test } from 'vitest';
import type { App } from '#core/server/app.ts';
import { makeKeyRegistration } from './register-key.ts';

test('the signing key is registered once; only a failure lets the next call try again', async () => {
  const jobs: (() => unknown)[] = [];
  const lines: string[] = [];
  const answers = [{ ok: false, error: '' }, { ok: true }];
  const app = {
    after: (_name: string, ms: number, work: () => unknown) => void (ms === 45_000 && jobs.push(work)),
    loadConfig: () => ({ installId: 'inst_1', trackClickBase: 'https://t.example' }),
    api: async () => answers.shift(),
    log: (line: string) => void lines.push(line),
  } as unknown as App;
  const { _trackKeyRegisterSoon } = makeKeyRegistration(app);
  _trackKeyRegisterSoon('');
  for (let count = 0; count < 3; count += 1) {
    _trackKeyRegisterSoon('key');
    _trackKeyRegisterSoon('key');
    await jobs[count]?.();
  }
  expect(jobs).toHaveLength(2);
  expect(lines).toEqual(['[track] click-signing key not registered: sync failed', '[track] click-signing key registered']);
});
