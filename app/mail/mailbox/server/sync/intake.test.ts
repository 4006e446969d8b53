import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { mailReading } from '../door.ts';
import { makeIntake } from './intake.ts';
import type { Arrival } from './stored-mail.ts';

test('a mail that was emptied for an erased person stays empty when its mailbox gives it again', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const raw = ['Message-ID: <1@acme.com>', 'From: ann@acme.com', 'To: me@seller.com', 'Subject: The roof', '', 'Red tiles'].join('\r\n');
  const message = app.use(mailReading).parseMessage(Buffer.from(raw));
  const given = { account: 'me@seller.com', isUnread: true, isFlagged: false, receivedAt: new Date() };
  const arrival: Arrival = { message, direction: 'in', handle: { imapUid: '1' }, ...given };
  await makeIntake(app, {}).take(arrival);
  const [mail] = app.store.getAll('email');
  expect(mail).toMatchObject({ subject: 'The roof' });
  await app.store.put('email', { id: mail!.id, erased: true });
  await makeIntake(app, {}).take(arrival);
  expect(app.store.get('email', mail!.id)).not.toHaveProperty('body');
});
