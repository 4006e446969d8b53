import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import * as routes from '../shared/routes.ts';
import { _emailSendsToNotes, getSeqGroup, shownUnder } from '#book/notes/shared/notes-and-sends.ts';
import { mailProgram } from './door.ts';

async function start(opened: string[] = []): Promise<TestApp> {
  const app = await startTestApp([
    ...features,
    { services: [provide(mailProgram, () => ({ open: (path: string) => opened.push(path) > 0 }))] },
  ]);
  onTestFinished(() => app.close());
  writeFileSync(join(app.dataDir, 'secret.eml'), 'Subject: Secret\r\n\r\nNo');
  return app;
}

test('a template is made, listed, rewritten and read as it was typed, and never outside its folder', async () => {
  const app = await start();
  const made = { name: 'first', folder: '../Followups', subject: 'Hej', htmlBody: '<p>Hi {{FirstName}}</p>' };
  expect(await app.api(routes.newTemplate, made)).toEqual({ ok: true, rel: 'Followups/first.eml' });
  expect(await app.api(routes.newTemplate, made)).toMatchObject({ ok: false });
  const typed = { subject: 'Grüße', htmlBody: `<p>${'Kühlraum = kalt. '.repeat(400)}</p>`, plainBody: `${'lang '.repeat(1000)}\nzwei` };
  await app.api(routes.writeTemplate, { rel: 'Followups/first.eml', ...typed });
  expect(await app.api(routes.readTemplate, { rel: 'Followups/first.eml' })).toEqual({ ok: true, ...typed });

  writeFileSync(join(app.dataDir, 'Emails/notes.txt'), '');
  expect(await app.api(routes.templateFiles, {})).toMatchObject({ templates: [{ name: 'first.eml', rel: 'Followups/first.eml' }] });
  symlinkSync(join(app.dataDir, 'secret.eml'), join(app.dataDir, 'Emails/link.eml'));
  for (const rel of ['../secret.eml', join(app.dataDir, 'secret.eml'), 'link.eml', 'notes.txt']) {
    expect(await app.api(routes.readTemplate, { rel })).toMatchObject({ ok: false });
    expect(await app.api(routes.writeTemplate, { rel, ...typed })).toMatchObject({ ok: false });
  }
});

test('a stored message is previewed decoded, and only such a file is opened', async () => {
  const opened: string[] = [];
  const app = await start(opened);
  mkdirSync(join(app.dataDir, 'out'), { recursive: true });
  const body = Buffer.from('<p>Grüße</p><script>1</script>').toString('base64');
  writeFileSync(
    join(app.dataDir, 'out/a.eml'),
    `Subject: =?utf-8?Q?caf=C3=A9?=\r\nContent-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n${body}`,
  );
  writeFileSync(join(app.dataDir, 'out/run.sh'), '');
  expect(await app.api(routes.readEml, { path: 'out/a.eml' })).toMatchObject({ preview: { subject: 'café', html: '<p>Grüße</p>' } });
  for (const path of ['../secret.eml', 'run.sh', 'a.eml']) await app.api(routes.openEml, { path });
  expect(opened).toEqual([realpathSync(join(app.dataDir, 'out/a.eml'))]);
});

test('a mail to several people stands among the sends of each', async () => {
  const app = await start();
  for (const id of ['ann', 'bo']) await app.store.put('contact', { id, firstName: id, email: `${id}@harlow.example` });
  const to = 'ann@harlow.example, bo@harlow.example';
  const sent = {
    contactId: 'ann',
    email: 'ann@harlow.example',
    to,
    subject: 'For both',
    status: 'sent',
    sentAt: '2026-03-01T09:00:00.000Z',
  };
  await app.store.put('email_send', { id: 'e1', kind: 'oneoff', ...sent });
  for (const contactId of ['ann', 'bo'])
    expect(await app.api(routes.sendsForContact, { contactId })).toMatchObject({ sends: [{ id: 'e1', subject: 'For both' }] });
});

test('sends stand among the notes by their date, and are no events', async () => {
  const app = await start();
  await app.store.put('sequence', { id: 's1', name: 'Spring' });
  const own = { contactId: 'p1', status: 'sent', subject: 'Hello' };
  await app.store.put('email_send', { id: 'e1', ...own, kind: 'sequence', sequenceId: 's1', sentAt: '2026-03-01' });
  await app.store.put('email_send', { id: 'e2', ...own, kind: 'reply', sequenceId: 'gone', sentAt: '2026-01-01' });
  await app.store.put('email_send', { id: 'e3', ...own, status: 'draft' });
  const answer = await app.api(routes.sendsForContact, { contactId: 'p1' });
  const entries = [
    ...(answer.ok ? _emailSendsToNotes(answer.sends, answer.sequenceNames) : []),
    { id: 'n1', text: 'Audit @ noon', system: true, createdAt: '2026-02-01' },
  ];
  expect(shownUnder('all', entries)).toMatchObject([
    { text: 'Sequence: Hello', emailMeta: { sequenceName: 'Spring' } },
    { id: 'n1' },
    { text: 'reply: Hello', kind: 'email_send', emailMeta: { sequenceName: 'gone' } },
  ]);
  expect(
    (['system', 'mentions', 'sequence', 'user'] as const).map((filter) =>
      shownUnder(filter, entries)
        .map(({ id }) => id)
        .join(),
    ),
  ).toEqual(['n1', 'n1', 'e1', '']);
  expect(['', 'oneoff_3', 'Initial', 'followup12', 'intro_a', 'custom'].map(getSeqGroup)).toEqual([
    'one-off',
    'one-off',
    'lighthouse',
    'followup',
    'intro',
    'custom',
  ]);
});
