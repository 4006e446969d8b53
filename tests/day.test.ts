import { readdirSync, readFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

test('a day: the brief’s draft is edited and sent once, without a mailbox it becomes a file, and the wrap-up counts it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-day-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  const [smtp, ai] = [await startSmtp(), await startAi()];
  onTestFinished(async () => {
    await Promise.all([smtp.close(), ai.close()]);
    rmSync(folder, { recursive: true });
  });
  ai.say('Subject: The sensors\n\nHello Dana, shall we talk?');
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') } });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  await post('/api/config', { userName: 'Elin Hale', userEmail: 'me@quill.example', ...ai.config('openai') });
  await post('/api/entity/company', { record: { id: 'c1', companyName: 'Marsvik Seafood' } });
  const dana = { id: 'dana', firstName: 'Dana', lastName: 'Castell', email: 'dana@marsvik.example', companyId: 'c1', hot: true };
  await post('/api/entity/contact', { record: dana });

  const page = await app.open();
  await page.evaluate(`goPanel('brief')`);
  await button(page, 'Draft').click();
  const text = page.locator('#briefDraftBody');
  await text.fill('Hello Dana, is Thursday at ten good?');
  await button(page, 'Save & send').click();
  await button(page, 'Click again to send').click();
  await page.getByText('.eml draft saved').first().waitFor();
  const [file = ''] = readdirSync(join(app.dataDir, 'out')).filter((name) => name.endsWith('.eml'));
  const eml = readFileSync(join(app.dataDir, 'out', file), 'utf8');
  expect([file, eml.includes('X-Unsent: 1'), eml.includes('is Thursday at ten good?')]).toEqual(['Dana_Castell_followup.eml', true, true]);

  await post('/api/config', smtp.settings);
  await button(page, 'Draft').click();
  await text.fill('Hello Dana, is Friday better?');
  await button(page, 'Save & send').click();
  await button(page, 'Click again to send').dblclick();
  await expect.poll(() => smtp.deliveries.length).toBe(1);
  expect(String(smtp.deliveries[0]?.source)).toContain('is Friday better?');
  await text.waitFor({ state: 'detached' });

  await button(page, 'Wrap up').click();
  await page.getByRole('heading', { name: 'Session Wrap-up' }).waitFor();
  await page.locator('.wrap-counts', { hasText: /1 mail sent/ }).waitFor();
});

test('an account’s brief is written from its card; a fact that is obsolete stays away after a rebuild', async () => {
  const ai = await startAi();
  onTestFinished(() => ai.close());
  const fact = (text: string): object => ({ list: 'priorities', text, from: [1] });
  ai.say({ json: { summary: 'They sell fish.', facts: [fact('Cold chain: no loss'), fact('Ship to Ilwaco')] } });
  await using app = await startApp({ arranged: true });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  await post('/api/config', ai.config('openai'));
  await post('/api/entity/company', { record: { id: 'c1', companyName: 'Marsvik Seafood' } });
  const note = { text: 'They want no loss in the cold room.', entityType: 'company', entityId: 'c1', companyId: 'c1' };
  await post('/api/entity/note', { record: note });

  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await page.evaluate(`_briefRefresh('c1', true)`);
  await page.getByRole('tab', { name: 'Analysis' }).click();
  const card = page.locator('.account-brief', { hasText: 'They sell fish.' });
  const wrong = card.locator('li', { hasText: 'Ship to Ilwaco' });
  await wrong.hover();
  await wrong.getByRole('button').click();
  await button(page, 'Mark obsolete').click();
  await card.getByText('1 marked obsolete').waitFor();
  await button(page, 'Rebuild').click();
  await page.getByText('Read 1 item.').first().waitFor();
  await card.getByText('no loss').first().waitFor();
  expect(await card.locator('li', { hasText: 'Ship to Ilwaco' }).filter({ visible: true }).count()).toBe(0);
});
