import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { security } from '#frame/security/server/index.ts';
import { makeTouchId } from './touch-id.ts';

test('a finger opens the lock with the passphrase that was sealed for it, and a changed one ends that', async () => {
  const app = await startTestApp([security], { key: 'key' });
  onTestFinished(() => app.close());
  let [isTouched, prompts] = [false, 0];
  const fingers = {
    prompt: async () => {
      prompts += 1;
      return isTouched;
    },
    seal: (text: string) => Buffer.from(text).reverse(),
    open: (sealed: Buffer) => sealed.reverse().toString(),
  };
  const touchId = makeTouchId(fingers, app.dataDir, { port: app.port, key: 'key' });
  await app.config.setPassphrase('open sesame');
  app.config.lock();
  expect([(await touchId.enroll('guess')).ok, touchId.status().enrolled, (await touchId.enroll('open sesame')).ok]).toEqual([
    false,
    false,
    true,
  ]);
  expect(readFileSync(join(app.dataDir, 'touch-id.sealed'), 'utf8')).not.toContain('sesame');
  app.config.lock();
  expect([await touchId.unlock(), app.config.isLocked()]).toEqual([{ ok: false, cancelled: true }, true]);
  isTouched = true;
  prompts = 0;
  // Two windows show the lock.
  const opened = await Promise.all([touchId.unlock(), touchId.unlock()]);
  expect([opened.map(({ ok }) => ok), prompts, app.config.isLocked()]).toEqual([[true, true], 1, false]);
  await app.config.setPassphrase('another one', 'open sesame');
  app.config.lock();
  expect([(await touchId.unlock()).ok, touchId.status().enrolled]).toEqual([false, false]);
});
