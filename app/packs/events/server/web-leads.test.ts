import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { restoreFile, snapshotNow } from '#book/backup/shared/routes.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { recordSummary } from '#day/start/shared/records.ts';
import { features } from '#features.server.ts';
import { siteVisits } from '#insight/dashboards/shared/slots.ts';
import { queueWorker } from '#outreach/sequences/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { publishEvent, pullRegistrations } from '../shared/routes.ts';
import { makeKey, pullLeads, siteSnippets } from '../shared/web-routes.ts';
import { _iduzezirSweep, _webLeadQuality, _webLeadsImport } from './web-leads.ts';

test.each([
  ['Ann Lee', 'ann@marsvik.example', '', 'strong'],
  ['Ann Lee', 'ann@gmail.com', '', 'ok'],
  ['Ann Lee', 'ann@gmail.com', 'Marsvik', 'strong'],
  ['Ann', 'ann@marsvik.example', '', 'ok'],
  ['A Lee', 'ann@marsvik.example', '', 'ok'],
  ['A. Lee', 'ann@marsvik.example', '', 'strong'],
  ['Ann Lee', 'aaaa@marsvik.example', '', 'junk'],
  ['Ann Lee', 'aaa@marsvik.example', '', 'strong'],
  ['Ann Lee', 'ann@marsvik.example', '12345', 'junk'],
  ['Ann Lee', 'ann@mailinator.com', '', 'junk'],
])('%s, %s of “%s” is %s', (name, email, business, quality) => expect(_webLeadQuality({ name, email, business }).quality).toBe(quality));

test('a form on a web page makes one graded lead, stops once its key is rotated, and what was deleted stays away', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'fir', companyName: 'Fir & Sons' });
  await app.store.put('contact', { id: 'cy', firstName: 'Cy', lastName: 'Fir', email: 'cy@fir.example', companyId: 'fir' });
  const made = await app.api(makeKey.form, { rotate: false });
  const key = made.ok ? made.key : '';
  const submit = async (more: Record<string, string> = {}): Promise<number> => {
    const sent = {
      key,
      name: 'Cy Fir',
      email: 'Cy@fir.example',
      message: 'SITE FORM: home_valuation · What is it worth?\nAddress: Pier 3',
      ...more,
    };
    return (await fetch(`${world.cloud.address}/leads/submit`, { method: 'POST', body: new URLSearchParams(sent) })).status;
  };
  expect(await submit()).toBe(200);
  expect(await Promise.all([_webLeadsImport(app), _webLeadsImport(app)])).toContain(1);
  const [lead, ...others] = await app.store.find('lead');
  expect([lead, others]).toMatchObject([{ name: 'Cy Fir', email: 'cy@fir.example', quality: 'strong', source: 'home valuation' }, []]);

  expect(lead).toMatchObject({ contactId: 'cy', companyId: 'fir', company: 'Fir & Sons' });
  expect(app.store.getLinked('cy')).toContain(lead!.id);
  for (const [type, id] of [
    ['lead', lead!.id],
    ['contact', 'cy'],
  ] as const)
    expect(await app.api(recordSummary, { type, id })).toMatchObject({ done: [{ kind: 'Website form', title: 'Address: Pier 3' }] });
  await app.store.patch('lead', lead!.id, { converted: true });
  expect(await app.api(recordSummary, { type: 'contact', id: 'cy' })).toMatchObject({ done: [] });

  await submit({
    name: 'Dee Fir',
    email: 'dee@fir.example',
    phone: 'email me',
    message: 'Hello,\nplease remove me from your mailing list.',
  });
  await _webLeadsImport(app);
  expect(await app.store.find('lead', { email: 'dee@fir.example' })).toMatchObject([{ status: 'opt-out', phone: '' }]);

  await app.store.remove('lead', lead!.id);
  await expect.poll(() => app.store.count('lead_tombstone')).toBe(1);
  await app.saveConfig({ webLeadsCursor: 0 });
  expect(await _webLeadsImport(app)).toBe(0);
  expect(await app.api(makeKey.form, { rotate: true })).toMatchObject({ ok: true });
  expect(await submit()).toBe(403);

  expect(await app.api(siteVisits, {})).toMatchObject({ ok: false });
  const beacon = await app.api(makeKey.beacon, { rotate: false });
  await world.post('/leads/look', { key: beacon.ok && beacon.key, p: 'https://quill.example/offer', r: '' });
  expect(await app.api(siteVisits, {})).toMatchObject({ today: 1, topPages: [{ k: '/offer', n: 1 }] });
});

test('who corrects a form and sends it again stays one lead; who asks for something else is another', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const made = await app.api(makeKey.form, { rotate: false });
  const submit = async (more: Record<string, string>): Promise<void> => {
    const sent = { key: made.ok ? made.key : '', name: 'Cy Fir', email: 'cy@fir.example', p: 'https://quill.example/contact', ...more };
    await fetch(`${world.cloud.address}/leads/submit`, { method: 'POST', body: new URLSearchParams(sent) });
    await _webLeadsImport(app);
  };
  await submit({ email: 'cy@fri.example', phone: '+1 212 555 0142', message: 'Two trucks' });
  await submit({ message: 'Two trucks' });
  await submit({ message: 'Three trucks' });
  const [lead, ...others] = await app.store.find('lead');
  expect([lead, others]).toMatchObject([{ email: 'cy@fir.example', phone: expect.stringContaining('0142') }, []]);
  expect(lead?.notes).toMatch(/^Three trucks[^]+Sent before:\nTwo trucks/);

  await submit({ name: 'Dee Moe', email: 'dee@moe.example', message: 'Two trucks' });
  await submit({ name: 'Bo Moe', email: 'dee@moe.example', message: 'A van' });
  for (const home of ['Pier 3', 'Pier 4']) await submit({ message: `SITE FORM: home_valuation · Worth?\nAddress: ${home}\n\nSoon` });
  await app.saveConfig({ webLeadsCursor: 0 });
  expect(await _webLeadsImport(app)).toBe(0);
  expect((await app.store.find('lead')).map(({ name }) => name)).toEqual(['Cy Fir', 'Dee Moe', 'Bo Moe', 'Cy Fir', 'Cy Fir']);
});

test('what follows a new lead happens on one of its user’s two computers', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ann@quill.example']);
  const keys: unknown[] = [];
  for (const app of world.installs) {
    const made = await app.api(makeKey.form, { rotate: false });
    keys.push(made.ok && made.key);
  }
  const sent = { key: String(keys[0]), name: 'Cy Fir', email: 'cy@fir.example', message: 'Hello' };
  await fetch(`${world.cloud.address}/leads/submit`, { method: 'POST', body: new URLSearchParams(sent) });
  for (const app of world.installs) expect(await _webLeadsImport(app)).toBe(1);
  expect(world.installs.map((app) => app.store.getAll('lead')[0] as object)).toEqual([
    expect.not.objectContaining({ _autoCFired: ['*'] }),
    expect.objectContaining({ _autoCFired: ['*'] }),
  ]);

  const [first, second] = world.installs;
  const rotated = await first!.api(makeKey.form, { rotate: true });
  expect(await second!.api(siteSnippets, {})).toMatchObject({ form: expect.stringContaining(rotated.ok ? rotated.key : '?') as string });
});

test('who is met at a capture point becomes a contact at their company, with what was noted', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const events = tableName('marketing_event');
  await app.store.put(events, { id: 'any', name: 'zaz uz iduzezir 2024' });
  await app.store.put(events, { id: 'other', name: 'Please zaz uz iduzezir' });
  const person = { name: 'Cy Fir', company: 'Fir Works', email: 'cy@fir.example' };
  await app.store.put('lead', { id: 'met', eventId: 'any', ...person });
  await app.store.put('lead', { id: 'colleagues', eventId: 'any', name: 'Flo', email: 'flo@fir.example', syncedFromInstall: 'bens' });
  await app.store.put('lead', { id: 'nowhere', eventId: 'any', name: 'Dee', email: '@fir.example' });
  await app.store.put('lead', { id: 'guest', eventId: 'other', name: 'Eli', email: 'eli@fir.example' });
  await app.store.put('note', { id: 'n1', entityType: 'lead', entityId: 'met', text: 'Wants loggers' });
  await app.store.put('email', { id: 'theirs', addr: person.email, contactId: 'somebody' });
  await app.store.put('email', { id: 'own', addr: person.email });
  await Promise.all([_iduzezirSweep(app), _iduzezirSweep(app)]);
  const [contact, ...others] = await app.store.find('contact');
  expect([contact, others]).toMatchObject([{ firstName: 'Cy', lastName: 'Fir', leadId: 'met' }, []]);
  expect(await app.store.find('company')).toMatchObject([{ id: contact?.companyId, companyName: 'Fir Works', accountOwner: 'Ann' }]);
  expect(app.store.get('lead', 'met')).toMatchObject({ converted: true, contactId: contact?.id });
  expect(app.store.get('note', 'n1')).toMatchObject({ entityType: 'contact', entityId: contact?.id });
  expect([app.store.get('email', 'theirs'), app.store.get('email', 'own')]).toMatchObject([
    { contactId: 'somebody' },
    { contactId: contact?.id },
  ]);
  expect(app.store.getLinked(contact!.id)).toEqual(expect.arrayContaining(['any', 'met']));
});

test('who wrote by a form or registered since the backup is on file again once that was put back, and is mailed no second time', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'put-back-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  await using world = await startWorld(features, ['ann@quill.example'], { install: { dataDir } });
  const [app] = world.installs;
  const made = await app.api(makeKey.form, { rotate: false });
  const day = new Date(Date.now() + 20 * 86_400_000).toISOString().slice(0, 10);
  await app.store.put(tableName('marketing_event'), { id: 'dinner', name: 'Harbor dinner', date: day, time: '5:00 PM' });
  const published = await app.api(publishEvent, { recordId: 'dinner' });
  const eventToken = published.ok ? published.room.token : '';
  const register = (name: string): Promise<object> =>
    world.post('/events/register', { eventToken, name, email: `${name}@fir.example`, company: '', answers: {}, ref: '' });
  await register('bo');
  await app.api(pullRegistrations, {});
  const written = await app.api(snapshotNow, { dest: 'folder' });

  await register('cy');
  const sent = { key: made.ok ? made.key : '', name: 'Dee Fir', email: 'dee@fir.example', message: 'Two trucks' };
  await fetch(`${world.cloud.address}/leads/submit`, { method: 'POST', body: new URLSearchParams(sent) });
  const pull = async ({ api }: typeof app): Promise<unknown> => [await api(pullRegistrations, {}), await api(pullLeads, {})];
  await pull(app);
  await app.use(queueWorker).processScheduledEmails();
  const before = world.smtp.deliveries.length;
  expect(await app.api(restoreFile, { name: written.ok ? basename(written.path) : '', includeConfig: false })).toMatchObject({ ok: true });
  await app.close();

  const restored = await startTestApp(features, { dataDir, cloud: world.cloud.address });
  Object.assign(world.installs, { 0: restored });
  const emails = async (): Promise<string[]> => (await restored.store.find('lead')).map(({ email }) => String(email)).toSorted();
  expect(await emails()).toEqual(['bo@fir.example']);
  await expect.poll(() => restored.loadConfig().cursorsOf).toBe(restored.store.restoredAt);
  await pull(restored);
  expect(await emails()).toEqual(['bo@fir.example', 'cy@fir.example', 'dee@fir.example']);
  await restored.use(queueWorker).processScheduledEmails();
  expect(world.smtp.deliveries.slice(before).map(({ source }) => String(source).slice(0, 600))).toEqual([]);
});
