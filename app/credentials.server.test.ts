import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Config, ConfigChange } from '#core/shared/config.ts';
import { actsOutside, hostile, requestWith } from '#core/server/testing-requests.ts';
import { startTestApp } from '#core/server/testing.ts';
import { rotateKey } from '#frame/security/shared/key-rotation.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { sendEmail, testLogin } from '#mail/mailbox/shared/sending.ts';
import { lockNow, setPassphrase, unlock } from '#frame/security/shared/lock.ts';
import { features } from './features.server.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';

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

/** Each file under its name, with what it holds. */
function filesIn(folder: string): string[] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map((file) => `${file.name} ${readFileSync(join(file.parentPath, file.name), 'latin1')}`);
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

  const files = filesIn(app.dataDir);
  for (const name of ['zovira.config.json', 'zovira.config.backup.json', 'secret.key.bak', 'zovira.db'])
    expect(
      files.some((file) => file.startsWith(`${name} `)),
      name,
    ).toBe(true);
  const texts = [...answers, ...app.lines, ...files];
  expect(texts.filter((text) => text.includes('leaked-') || text.includes(masterKey)).map((text) => text.slice(0, 200))).toEqual([]);
  expect(answers.at(-1)).toMatch(/^\/api\/config 200 .*•/);
  await app.close();
});

test('nothing that the app does with its credentials tells them, though services quote them back', { timeout: 400_000 }, async () => {
  const reach = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (to, init = {}) => {
    const url = to instanceof Request ? to.url : String(to);
    if (new URL(url).hostname === '127.0.0.1') return reach(to, init);
    const quoted = `You sent ${decodeURIComponent(url)} ${JSON.stringify([...new Headers(init.headers)])} ${decodeURIComponent(String(init.body))}`;
    return Response.json({ error: { message: quoted }, message: quoted, error_description: quoted }, { status: 401 });
  });
  onTestFinished(() => void vi.restoreAllMocks());
  const app = await startTestApp(features, { mayReach: () => false });
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow' });
  const smtp = await startSmtp('ann@quill.example');
  onTestFinished(() => smtp.close());
  const { gmailAppPassword: _, ...mailServer } = smtp.settings;
  const credentials = { ...everyCredential(), handedKeySeeds: '{"inst_1":"leaked-seed"}' } as Config;
  const texts: string[] = [];
  for (const [index, route] of features.flatMap(({ routes = [] }) => routes).entries()) {
    if (actsOutside.test(route.path)) continue;
    // Some routes end a connection, and forget its credentials.
    if (!(index % 20)) await app.saveConfig({ ...credentials, userEmail: 'ann@quill.example', ...mailServer });
    for (const at of [0, 1, 2]) {
      const { path, init } = requestWith(route, hostile(route.sent, 'odd', index + at * 5));
      texts.push(`${route.method} ${route.path} ${await (await app.request(path, init)).text()}`);
    }
  }
  const mail = { to: 'mia@oak.example', subject: 'Hello', text: 'Hello' };
  const logins = { provider: 'custom', email: 'ann@quill.example', smtpHost: 'localhost', smtpPort: mailServer.smtpPort };
  texts.push(JSON.stringify([await app.api(sendEmail, mail), await app.api(testLogin, logins)]));
  expect(smtp.passwords.some((password) => password.includes('leaked-'))).toBe(true);
  texts.push(...app.lines, ...filesIn(app.dataDir));
  const told = texts.filter((text) => text.includes('leaked-'));
  expect(told.map((text) => text.slice(0, 200))).toEqual([]);
});
