import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { teammates } from '#team/sync/server/door.ts';
import { readParty } from '../shared/party.ts';
import { readPrefill } from '../shared/routes.ts';

test('a zone is offered the account’s partners with what is on file of them, and no task that is kept to the team', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('company', { id: 'sea', companyName: 'Marsvik' });
  await store.put('partner', { id: 'cor', name: 'Corvane', companyDescription: 'Builds cold rooms.' });
  await store.put('contact', { id: 'pia', firstName: 'Pia', partnerId: 'cor' });
  await store.put('opportunity', { id: 'deal', companyId: 'sea', name: 'Cold room', partnerId: 'cor', partnerName: 'Corvane' });
  const task = { companyId: 'sea', status: 'open', dueDate: '2026-03-04' };
  await store.put('activity', { id: 'told', ...task, subject: 'Send the plan' });
  await store.put('activity', { id: 'marked', ...task, subject: 'Agree on our floor price', internal: true });
  await store.put('note', { id: 'kept', companyId: 'sea', text: 'Follow up', scopeOverride: 'internal' });
  await store.put('activity', { id: 'Act-kept', ...task, subject: 'Ask Ben about the margin', source: 'note' });
  for (const source of ['automation', 'work_zone_request'])
    await store.put('activity', { id: source, ...task, subject: 'Follow up: Pia, who read the pricing', source });

  const found = await app.api(readPrefill, { entityId: 'sea' });
  if (!found.ok) throw new Error(found.error);
  expect(found.openTasks).toEqual([{ label: 'Send the plan', due: '2026-03-04' }]);
  expect(found.partnerRoster).toMatchObject([{ id: 'pia', org: 'Corvane', orgId: 'cor' }]);
  const party = found.partnerRoster[0]!.orgId;
  expect(await app.api(readParty, { entityId: 'sea', party })).toMatchObject({ name: 'Corvane', blurb: 'Builds cold rooms.' });
});

test('a step is offered for the day on which it is due here, also late in the afternoon', async () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  const due = { companyId: 'sea', status: 'open', dueDate: '2052-03-05T01:00:00.000Z' };
  await app.store.put('activity', { id: 'told', ...due, subject: 'Send the plan' });
  expect(await app.api(readPrefill, { entityId: 'sea' })).toMatchObject({ openTasks: [{ due: '2052-03-04' }] });
});

test('customers read what a colleague does, nothing where nobody said it, and of nobody who left', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'ann@quill.example', userTitle: 'Customer success' });
  const accountTeam = [
    { id: 'a', name: 'Ann', role: 'Team', email: 'Ann@quill.example' },
    { id: 'b', name: 'Ben', role: 'Team', email: 'ben@quill.example' },
    { id: 'c', name: 'Cleo', role: 'Field engineer' },
  ];
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik', accountTeam });
  const found = await app.api(readPrefill, { entityId: 'sea' });
  expect(found.ok && found.roster.map(({ role }) => role)).toEqual(['Customer success', '', 'Field engineer']);
  vi.spyOn(app.use(teammates), 'hasLeft').mockImplementation((address) => address === 'ben@quill.example');
  const later = await app.api(readPrefill, { entityId: 'sea' });
  expect(later.ok && later.roster.map(({ name }) => name)).toEqual(['Ann', 'Cleo']);
});
