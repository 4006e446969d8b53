import { expect, onTestFinished, test } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { startTestApp } from '#core/server/testing.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { publishZone, pullZone } from '#zones/hub/shared/zone.ts';
import { leadScoring, leadSignals, previewScoring, saveScoring } from '../shared/lead-score.ts';
import { _leadScoreDefaults } from '../shared/lead-scoring.ts';
import { leadScores } from './door.ts';

test('a lead scores by what it did; new numbers are previewed, clamped, stored on the leads, and taken back', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const ann = await app.store.put('lead', { id: 'ann', name: 'Ann', email: 'ann@harlow.example', source: 'Referral' });
  const bo = await app.store.put('lead', { id: 'bo', name: 'Bo', email: 'bo@gmail.com', source: 'cold list' });
  await app.store.put('email', { id: 'm', addr: 'ann@harlow.example', dir: 'in', date: new Date(app.now()).toISOString() });
  await app.store.put('email_track', { id: 't', toKey: 'bo@gmail.com', clickCount: 9, clickSuspect: true });
  for (const id of ['a1', 'a2', 'a3']) await app.store.put('activity', { id, entityId: 'bo', activityType: 'webinar', status: 'done' });
  await app.store.put('activity', { id: 'ahead', entityId: 'ann', activityType: 'webinar', status: 'open' });
  await app.use(leadScores)._attachLeadScores([ann, bo]);
  expect([ann, bo]).toMatchObject([
    { leadScore: 68, leadLetter: 'B' },
    { leadScore: 25, leadLetter: 'F' },
  ]);
  // A typed one would be gone with the next scoring.
  expect(await app.api(saveField, { entityType: 'lead', entityId: 'bo', field: 'leadScore', value: '90' })).toMatchObject({ ok: false });
  expect(await app.api(leadSignals, {})).toMatchObject({
    inventory: { activityTypes: expect.arrayContaining([{ key: 'webinar', label: 'Webinar', count: 4 }]) },
  });

  const webinar = { points: 10, repeat: true, cap: 2, when: { kind: 'activity', activityType: 'webinar' } };
  const scoring = { ..._leadScoreDefaults(), actions: [webinar] };
  // Who became a contact is scored no more.
  await app.store.put('lead', { id: 'cy', name: 'Cy', email: 'cy@gmail.com', converted: true });
  await app.store.put('activity', { id: 'a4', entityId: 'cy', activityType: 'webinar', status: 'done' });
  expect(await app.api(previewScoring, { scoring })).toMatchObject({
    total: 2,
    moved: 1,
    rows: [{ name: 'Bo', after: 45, afterLetter: 'D' }],
  });
  expect(await app.api(leadScoring, {})).toMatchObject({ configured: false });
  expect(await app.api(saveScoring, { scoring: { sources: [{ match: '(a+)+' }] } })).toMatchObject({ ok: false });
  const saved = await app.api(saveScoring, { scoring: { actions: [{ ...webinar, points: 500 }] }, origin: 'user' });
  expect([saved, app.store.get('lead', 'bo')]).toMatchObject([{ scoring: { actions: [{ points: 100 }] } }, { leadScore: 100 }]);
  const nameless = { label: 'Trade fair', match: '', score: 70 };
  expect(await app.api(saveScoring, { scoring: { sources: [nameless] } })).toMatchObject({
    error: expect.stringContaining('“Trade fair”'),
  });
  // Another window still shows the actions as they were before.
  const later = await app.api(saveScoring, { scoring: { sourceDefault: 30 }, origin: 'user' });
  expect(later).toMatchObject({ scoring: { sourceDefault: 30, actions: [{ points: 100 }] } });
  await app.api(saveScoring, { reset: true });
  expect([await app.api(leadScoring, {}), app.store.get('lead', 'bo')]).toMatchObject([{ configured: false }, { leadScore: 25 }]);
});

test('a source is found by the words that were typed for it, whatever stands around them', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const sources = [{ label: 'Met', match: 'Web | Messe (Köln) |', score: 100 }];
  const saved = await app.api(saveScoring, { scoring: { sources }, origin: 'user' });
  expect(saved).toMatchObject({ scoring: { sources: [{ match: 'Web|Messe (Köln)' }] } });
  const scoreFrom = (source: string) => app.use(leadScores).scoreOf({ id: 'ann', source });
  const [other, ...met] = await Promise.all(['Kaltakquise', 'Website', 'messe (köln) 2026'].map(scoreFrom));
  expect(met.map((score) => score - other!)).toEqual([22, 22]);
  expect(await app.api(saveScoring, { scoring: { sources: [{ label: 'Fair', match: ' | ', score: 70 }] } })).toMatchObject({ ok: false });
});

test('what a lead writes to the private mailbox, or has a machine answer, says nothing of the work', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({
    gmailEmail: 'me@quill.example',
    extraInboxes: [{ email: 'me@home.example' }],
    modeAccounts: { 'me@home.example': 'life' },
  });
  const scoreAfter = async (accountEmail: string, more: object = {}): Promise<number> => {
    const ann = await app.store.put('lead', { id: 'ann', email: 'ann@harlow.example' });
    const date = new Date(app.now()).toISOString();
    await app.store.put('email', { id: 'm', addr: ann.email, accountEmail, subject: 'Prices', dir: 'in', date, ...more });
    await app.use(leadScores)._attachLeadScores([ann]);
    return ann.leadScore ?? 0;
  };
  const [atHome, atWork] = [await scoreAfter('me@home.example'), await scoreAfter('me@quill.example')];
  expect(atWork - atHome).toBeGreaterThan(10);
  for (const unwritten of [{ subject: 'Automatic reply: Prices' }, { subject: 'Harlow in June', mailClass: 'bulk' }])
    expect(await scoreAfter('me@quill.example', unwritten)).toBe(atHome);
});

test('a star on a page that two share scores the one who gave it; a request on a zone is no wish to see a home', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const ann = await app.store.put('lead', { id: 'ann', name: 'Ann' });
  const bo = await app.store.put('lead', { id: 'bo', name: 'Bo' });
  await app.store.put('buyer_zone', { id: 'page', name: 'Ann and Bo' });
  for (const { id } of [ann, bo]) await app.store.link(id, 'page');
  const at = new Date(app.now()).toISOString();
  const content = { viewers: { a: { id: 'ann', name: 'Ann' }, b: { id: 'bo', name: 'Bo' } } };
  const activity = [
    { kind: 'star', ref: 'a', done: true, at },
    { kind: 'request', ref: 'b', at },
  ];
  await app.store.put('prospect_room', { id: 'z', entityType: 'buyer_zone', entityId: 'page', content, activity });
  const rule = (signal: string): object => ({ points: 50, when: { kind: 'zone', signal } });
  await app.api(saveScoring, { scoring: { actions: [rule('favorited'), rule('asked_to_see')] } });
  const scoreOf = (id: string): number => app.store.get('lead', id)?.leadScore ?? 0;
  expect(scoreOf('ann') - scoreOf('bo')).toBe(50);
});

test('what a lead does on the page of their account scores, and what a colleague does there does not', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('lead', { id: 'elin', name: 'Elin', email: 'Elin@marsvik.example', companyId: 'Comp-1' });
  await app.store.put('lead', { id: 'odd', name: 'Odd', email: 'odd@marsvik.example', companyId: 'Comp-1' });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.api(publishZone, { entityId: 'Comp-1', contacts: [{ id: 'Cont-1', name: 'Elin', email: 'elin@marsvik.example' }] });
  const [{ id, roomToken: room, content } = { id: '' }] = app.store.getAll('prospect_room');
  const reader = { op: 'roomDelta', room, ref: Object.keys(content?.viewers ?? {})[0] };
  await world.post('/transport', { ...reader, kind: 'doc', label: 'Data sheet' });
  await world.post('/transport', { ...reader, kind: 'quote', fields: { Rooms: '3' } });
  await app.api(pullZone, { id });
  const rule = (roomKind: string, points: number): object => ({ points, when: { kind: 'room', roomKind } });
  await app.api(saveScoring, { scoring: { actions: [rule('doc', 30), rule('quote', 10)] } });
  const scoreOf = (lead: string): number => app.store.get('lead', lead)?.leadScore ?? 0;
  expect(scoreOf('elin') - scoreOf('odd')).toBe(30);
});
