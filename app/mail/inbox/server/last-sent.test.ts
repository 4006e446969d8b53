import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { listMessages } from '../shared/routes.ts';

test('a list tells when the user last wrote to each sender, in copy too, by no draft and by no step of a sequence', async () => {
  const app = await startTestApp(features);
  const sent = { dir: 'out' as const, subject: 'Hello', status: 'sent' };
  await app.store.put('email', {
    id: 'in',
    dir: 'in',
    from: 'Dana <dana@marsvik.example>',
    date: '2026-03-01T10:00:00.000Z',
    subject: 'Sensors',
  });
  const lastSent = async (): Promise<unknown> => {
    const answer = await app.api(listMessages, { companyId: '__all__' });
    return answer.ok && answer.lastSent;
  };
  expect(await lastSent()).toEqual({});
  await app.store.put('email_send', {
    ...sent,
    id: 's1',
    to: 'tom@x.example',
    cc: 'Dana <dana@marsvik.example>',
    sentAt: '2026-03-02T10:00:00.000Z',
  });
  await app.store.put('email_send', { ...sent, id: 's2', status: 'draft', to: 'dana@marsvik.example', sentAt: '2026-03-05T10:00:00.000Z' });
  expect(await lastSent()).toEqual({ 'dana@marsvik.example': '2026-03-02T10:00:00.000Z' });
  await app.store.put('email_send', {
    ...sent,
    id: 's3',
    sequenceId: 'intro',
    to: 'dana@marsvik.example',
    sentAt: '2026-03-06T10:00:00.000Z',
  });
  expect(await lastSent()).toEqual({ 'dana@marsvik.example': '2026-03-02T10:00:00.000Z' });
  await app.store.remove('email_send', 's1');
  expect(await lastSent()).toEqual({});
  await app.close();
});
