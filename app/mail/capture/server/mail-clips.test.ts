import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ai } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { addPhone, contactLookup, fetchPicture, leadFromMail, readLead, resolvePlace, saveLead } from '../shared/mail-clips.ts';

let app: TestApp;
let said = '{}';
beforeEach(async () => {
  const model = provide(ai, () => ({ _aiReady: () => true, _aiGen: async () => ({ ok: true, text: said }) as never }));
  app = await startTestApp([...features, { services: [model] }]);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow Marine', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'ann', name: 'Ann Lee', email: 'ann@harlow.example', phone: '(503) 555-0148', companyId: 'harlow' });
});
afterEach(() => app.close());

test('a number is added beside the others, once; a line with an extension is another', async () => {
  expect(await app.api(contactLookup, { email: 'Ann <ANN@harlow.example>' })).toEqual({
    ok: true,
    matches: [{ id: 'ann', name: 'Ann Lee', via: 'email' }],
  });
  const add = (phone: string, entityId = 'ann'): Promise<unknown> => app.api(addPhone, { entityType: 'contact', entityId, phone });
  expect(await add('+1 503.555.0148')).toMatchObject({ ok: true, already: true });
  expect(await add('503-555-0148 x22')).toMatchObject({ phone: '(503) 555-0148, (503) 555-0148 x22' });
  expect(await add('+49 (0)89 1234567')).toMatchObject({ phone: expect.stringMatching(/x22, \+49 \(0\)89 1234567$/) });
  expect(await add('+49 89 123 45 67')).toMatchObject({ already: true });
  await app.store.patch('contact', 'ann', { directPhone: '503-555-0177' });
  expect(await add('(503) 555-0177')).toMatchObject({ already: true });
  for (const [written, marked] of [
    ['089 1234567', '+49 89 1234567'],
    ['+49 171/1234567', '+49 171 1234567'],
    ['503-555-0148, ext. 22', '(503) 555-0148 x22'],
  ] as const) {
    await app.store.patch('contact', 'ann', { phone: written });
    expect(await add(marked), written).toMatchObject({ already: true });
  }
  expect([await add('555'), await add('503-555-0199', 'nobody')]).toMatchObject([{ ok: false }, { ok: false }]);
  expect(await app.api(addPhone, { entityType: 'company', entityId: 'harlow', phone: '503-555-0100' })).toMatchObject({ ok: true });
  expect(app.store.get('company', 'harlow')?.companyPhone).toMatch(/555/);
});

test('what a partner’s mail holds goes onto the partner, though a mail names every account as a company', async () => {
  await app.store.put('partner', { id: 'fitter', name: 'Fitter' });
  const place = { entityType: tableName('company'), entityId: 'fitter' };
  expect(await app.api(addPhone, { entityType: 'company', entityId: 'fitter', phone: '503-555-0100' })).toMatchObject({ ok: true });
  expect(await app.api(saveFieldValue, { ...place, key: 'description', value: 'Fits ice' })).toMatchObject({ ok: true });
  expect(app.store.get('partner', 'fitter')).toMatchObject({ phone: '(503) 555-0100', description: 'Fits ice' });
});

test('no mail can have a picture fetched from the user’s own network', async () => {
  const inside = createServer((_, answer) => answer.writeHead(200, { 'content-type': 'image/png' }).end('secret')).listen(0, '127.0.0.1');
  await new Promise((ready) => inside.once('listening', ready));
  const { port } = inside.address() as AddressInfo;
  for (const url of [`http://127.0.0.1:${port}/a.png`, `http://localhost:${port}/a.png`, 'file:///etc/passwd'])
    expect(await app.api(fetchPicture, { url }), url).toMatchObject({ ok: false });
  inside.close();
});

test('the sender of a passage becomes a lead once; later passages add to it, and nothing it says is replaced', async () => {
  const passage = 'Regards\nBo Kay\nPurchasing manager\nHarlow Marine LLC\nbo@harlow.example\n503-555-0111';
  const envelope = { text: passage, fromEmail: 'bo@harlow.example', fromName: 'Bo Kay', subject: 'Ice', at: '2026-03-05T10:00:00Z' };
  const draft = await app.api(leadFromMail, envelope);
  expect(draft).toMatchObject({
    name: 'Bo Kay',
    email: 'bo@harlow.example',
    title: 'Purchasing manager',
    phone: expect.stringContaining('0111'),
  });
  expect(draft).not.toHaveProperty('existingLead');
  said = 'Sure: {"name":"Bo Kay","company":"Harlow Marine","title":4,"intent":"wants ice"}';
  expect(await app.api(readLead, { text: passage })).toMatchObject({ found: { name: 'Bo Kay', title: '', intent: 'wants ice' } });

  const lead = {
    name: 'Bo Kay',
    email: 'bo@harlow.example',
    company: '',
    title: 'Buyer',
    phone: '',
    notes: 'Ice',
    source: 'email' as const,
  };
  const saved = await app.api(saveLead, lead);
  const id = 'id' in saved ? (saved.id ?? '') : '';
  expect(app.store.get('lead', id)).toMatchObject({ jobTitle: 'Buyer', source: 'email' });
  expect(await app.api(leadFromMail, envelope)).toMatchObject({ existingLead: { id, name: 'Bo Kay' } });
  await app.api(saveLead, { ...lead, title: 'Boss', company: 'Harlow', notes: 'Boats', appendToLeadId: id });
  expect(app.store.get('lead', id)).toMatchObject({ jobTitle: 'Buyer', company: 'Harlow', notes: 'Ice\n\nBoats' });
  for (const phone of ['503-555-0111', '503-555-0122', '(503) 555-0111']) await app.api(saveLead, { ...lead, phone, appendToLeadId: id });
  expect(app.store.get('lead', id)?.phone).toBe('(503) 555-0111, (503) 555-0122');
  expect(await app.api(saveLead, { ...lead, noteOnContactId: 'ann' })).toEqual({ ok: true, notedOnContact: true });
  expect((await app.store.find('note', { entityId: 'ann' }))[0]).toMatchObject({
    companyId: 'harlow',
    text: expect.stringContaining('Title: Buyer'),
  });
  expect(await app.api(saveLead, { ...lead, email: '@harlow.example' })).toMatchObject({ ok: false });
});

test('whom a portal or a form writes for becomes the lead, and not the portal', async () => {
  const portal = { fromName: 'Homes Portal', subject: 'New lead', at: '' };
  const dana = { name: 'Dana Cole', email: 'dana@cole.example', phone: '(503) 555-0161', company: 'Cole' };
  const letter = 'Dana Cole\n(503) 555-0161\ndana@cole.example\n"I would like to see 12 Fern Street."';
  expect(await app.api(leadFromMail, { ...portal, text: letter, fromEmail: 'leads@homes.example' })).toMatchObject(dana);
  const form = 'First Name: Dana\nLast Name: Cole\nEmail: dana@cole.example\nPhone: (503) 555-0161\nComments: Call me.';
  expect(await app.api(leadFromMail, { ...portal, text: form, fromEmail: 'noreply@homes.example' })).toMatchObject(dana);
});

test('whose mail a colleague sends on becomes the lead, and not the colleague', async () => {
  await app.saveConfig({ userEmail: 'elin@quill.example' });
  const sent = { fromEmail: 'tom@quill.example', fromName: 'Tom Baker', subject: 'Fwd: Cold room', at: '' };
  const signature = 'Dana Cole\nBuyer\n503-555-0161';
  const forwarded = `Can you take this?\nFrom: Dana Cole <dana@cole.example>\nTo: Tom Baker <tom@quill.example>\n\nWe need a cold room.\n${signature}`;
  const dana = { name: 'Dana Cole', title: 'Buyer', phone: '503-555-0161' };
  expect(await app.api(leadFromMail, { ...sent, text: forwarded })).toMatchObject({ ...dana, email: 'dana@cole.example' });
  expect(await app.api(leadFromMail, { ...sent, text: signature })).toMatchObject({ ...dana, email: '' });
  expect(await app.api(leadFromMail, { ...sent, text: 'We need a cold room.' })).toMatchObject({ name: 'Tom Baker' });
});

test('an address finds the records at it, however it is spelled', async () => {
  await app.store.put('company', { id: 'pier', name: '1180 Pier St., Astoria, OR' });
  const text = 'We moved to 1180 Pier Street, Astoria, OR 97103';
  expect(await app.api(resolvePlace, { text, types: ['company', 'no; drop'] })).toMatchObject({
    addr: { line: '1180 Pier Street, Astoria, OR 97103' },
    matches: [{ type: 'company', id: 'pier' }],
  });
  expect(await app.api(resolvePlace, { text: 'Hello there', types: [] })).toMatchObject({ ok: false });
});
