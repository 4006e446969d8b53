import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { trackingList, trackingSummary } from '../shared/tracking.ts';
import { features } from '#features.server.ts';

test('tracked mails are counted for a person, their account and the lead they came from, each once', async () => {
  const app = await startTestApp(features);
  const tracks = tableName('email_track');
  await app.store.put('contact', {
    id: 'ann',
    companyId: 'sea',
    email: 'Ann@sea.example',
    emailCandidates: [{ address: 'alee@sea.example' }],
  });
  await app.store.put('lead', { id: 'lead-1', contactId: 'ann' });
  const sentAt = '2026-09-01T10:00:00Z';
  await app.store.put(tracks, {
    id: 't1',
    contactId: 'ann',
    toKey: 'ann@sea.example',
    sentAt,
    openCount: 2,
    lastOpenAt: '2026-09-02T10:00:00Z',
    clickCount: 1,
  });
  await app.store.put(tracks, { id: 't2', toKey: 'alee@sea.example', sentAt, openCount: 1, lastOpenAt: '2026-09-01T10:00:02Z' });
  await app.store.put(tracks, { id: 't3', toKey: 'bo@sea.example', sentAt });
  const all = { ok: true, sends: 2, opens: 1, opensSuspect: 1, clicks: 1 };
  for (const [entityType, entityId] of [
    ['contact', 'ann'],
    ['company', 'sea'],
    ['lead', 'lead-1'],
  ] as const) {
    expect(await app.api(trackingSummary, { entityType, entityId })).toEqual(all);
  }
  // Also what went to an address before anybody knew whose it was.
  expect(await app.api(trackingList, { contactId: 'ann' })).toMatchObject({ rows: [{ id: 't1' }, { id: 't2' }] });
  expect(await app.api(trackingSummary, { entityType: 'contact', entityId: 'gone' })).toMatchObject({ ok: true, sends: 0 });
  await app.close();
});
