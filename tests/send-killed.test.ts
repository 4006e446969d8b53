import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { startKillingSmtp } from './kit/killing-smtp.ts';

test('a mail that was leaving when the app was killed goes a second time only once its user knows', async () => {
  const smtp = await startKillingSmtp('elin@quill.example');
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', ...smtp.environment } });
  const post = async (path: string, body: object): Promise<object> =>
    (await (await app.request(path, { method: 'POST', body: JSON.stringify(body) })).json()) as object;
  await post('/api/config', smtp.settings);
  const draft = { to: 'ann@marsvik.example', subject: 'Our offer' };
  await post('/api/entity/email_send', { record: { id: 'Draft-1', kind: 'user_draft', status: 'pending', ...draft } });
  const send = (): Promise<object> => post('/api/email/send', { ...draft, text: 'It is 500.', draftId: 'Draft-1' });

  for (const moment of ['naming the recipient', 'after the last byte'] as const) {
    const killed = smtp.killAt(moment, () => app.server.process.kill('SIGKILL'));
    void send().catch(() => {});
    await killed;
    await app.restart();
  }
  expect(smtp.arrived).toHaveLength(1);
  expect(await send()).toMatchObject({ ok: false, error: expect.stringContaining('has probably arrived') });
  expect(smtp.arrived).toHaveLength(1);
  expect([await send(), smtp.arrived.length]).toMatchObject([{ ok: true }, 2]);
});
