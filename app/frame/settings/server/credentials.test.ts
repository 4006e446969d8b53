import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { startTestApp } from '#core/server/testing.ts';
import { rotateKey } from '#frame/security/shared/key-rotation.ts';
import { lockNow, setPassphrase, unlock } from '#frame/security/shared/lock.ts';
import { features } from '../../../features.server.ts';
import { writeConfig } from '../shared/config-routes.ts';

/** A configuration with a credential of its own at each place that a feature declares. */
function everyCredential(): ConfigChange {
  const config: Record<string, unknown> = {};
  const places = features.flatMap(({ config: rules }) => [...(rules?.secrets ?? []), ...(rules?.withheld ?? [])]);
  for (const [at, place] of places.entries()) put(config, place.split('.'), `leaked-${at}-credential`);
  return config as ConfigChange;
}

function put(holder: Record<string, unknown>, [step = '', ...rest]: string[], text: string): void {
  const key = step.replace('[]', '');
  if (!rest.length) {
    holder[key] = text;
    return;
  }
  const inner = (holder[key] ??= step === key ? {} : [{ id: 'one' }]) as Record<string, unknown>;
  put(Array.isArray(inner) ? inner[0] : inner, rest, text);
}

test('no file, log line or answer holds a credential in the clear, nor the master key once there is a passphrase', async () => {
  const app = await startTestApp(features);
  const masterKey = readFileSync(app.config.keyPath, 'utf8').replace('plain:v1:', '');
  const answers: string[] = [];
  const ask = async (path: string, body?: string): Promise<void> => {
    const answer = await app.request(path, body === undefined ? {} : { method: 'POST', body });
    answers.push(`${path} ${answer.status} ${await answer.text()}`);
  };
  const all = JSON.stringify(everyCredential());
  expect(all.match(/leaked-/g)?.length).toBeGreaterThan(30);

  await ask(writeConfig.path, all);
  // Some have a way in of their own.
  await app.saveConfig(everyCredential() as Config);
  expect(JSON.stringify(app.loadConfig()).match(/leaked-/g)?.length).toBe(all.match(/leaked-/g)?.length);
  await ask(writeConfig.path, `${all.slice(0, -1)},`);
  await ask(writeConfig.path, `[${all}]`);
  for (const path of ['/api/config', '/api/whoami', '/api/outbound', '/api/lock/state']) await ask(path);
  for (const key of ['share', 'track']) await ask(rotateKey.path, JSON.stringify({ key }));
  await ask(setPassphrase.path, JSON.stringify({ passphrase: 'leaked-passphrase' }));
  await ask(lockNow.path, '{}');
  await ask('/api/config');
  await ask(unlock.path, JSON.stringify({ passphrase: 'leaked-passphrase' }));
  await ask('/api/config');

  const files = readdirSync(app.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(files.map((file) => file.name)).toEqual(
    expect.arrayContaining(['zovira.config.json', 'zovira.config.backup.json', 'secret.key.bak', 'zovira.db']),
  );
  const texts = [
    ...answers,
    ...app.lines,
    ...files.map((file) => `${file.name} ${readFileSync(join(file.parentPath, file.name), 'latin1')}`),
  ];
  expect(texts.filter((text) => text.includes('leaked-') || text.includes(masterKey)).map((text) => text.slice(0, 200))).toEqual([]);
  expect(answers.at(-1)).toMatch(/^\/api\/config 200 .*•/);
  await app.close();
});
