import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { captureExtract, captureSave, captureStaged, clipperKey, type Kept } from '../shared/capture.ts';
import { recordClips, type Clip } from '../shared/clip.ts';
import { _clipFieldSuggestions } from '../shared/clip-fields.ts';
import { discovery } from './door.ts';
import { makeResolveCo } from './resolve-company.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'elin@ourfirm.example' });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harlow, Inc.', companyUrl: 'https://harlow.example' });
});
afterAll(() => app.close());

test('a pass over mail finds the domains of businesses and proposes those that are not on file', async () => {
  const scan = await app.use(discovery).scan();
  const passed = [
    'news.orme.example',
    'www.orme.example',
    'gmail.com',
    'mail.ourfirm.example',
    'eur01.safelinks.protection.outlook.com',
    'www.linkedin.com',
    'teams.microsoft.com',
    'localhost',
    '.example',
  ];
  for (const domain of [...passed, 'microsoft.com', 'x.company.example']) scan.pushDS(domain);
  expect([...scan.domains]).toEqual(['orme.example', 'microsoft.com', 'company.example']);

  for (const name of ['Harlow Ltd', 'Al', 'x'.repeat(81), 'Marsh  Foods.,', 'MARSH foods GmbH']) scan._pushNew(name, '', 'text');
  scan._pushNew('Harlow Marine', 'harlow.example', 'mail');
  expect(scan.suggestions()).toEqual([{ name: 'Marsh Foods', domain: '', url: '', via: 'text' }]);
});

test('whoever captures a mail to themselves is none of its people', async () => {
  const text = 'From: Ann Lee <ann@orme.example>\nTo: Elin Hale <elin@ourfirm.example>\n\nHi Elin, twelve loggers it is.';
  expect(await app.api(captureExtract, { text })).toMatchObject({
    companies: [{ domain: 'orme.example' }],
    contacts: [{ name: 'Ann Lee', email: 'ann@orme.example' }],
  });
});

test('a captured person belongs where their mail is, before any name', () => {
  const [one, two] = [
    { id: '1', name: 'Harlow Marine', domain: '' },
    { id: '2', name: 'Orme Ltd', domain: 'https://www.orme.example' },
  ];
  const resolveCo = makeResolveCo([], [one, two]);
  expect(resolveCo({ name: 'Ann', email: 'ann@mail.orme.example', company: 'Harlow Marine' })).toBe(two);
  expect(resolveCo({ name: 'Ann', email: 'ann@gmail.com', company: 'harlow' })).toBe(one);
  expect(resolveCo({ name: 'Ann', company: 'Marin' })).toBeNull();
  expect(makeResolveCo([one], [two])({ name: 'Ann', email: 'ann@orme.example' })).toBe(one);
});

test('a clipped page fills what the company lacks', () => {
  const text = `${'x '.repeat(20)} 12 Main St., Coeur d'Alene, ID 83814-0001 · call +1 (208) 555-0142.`;
  const fields = _clipFieldSuggestions({ text, companyFacts: { website: ' https://a.example ' } }, { id: 'a', companyCity: 'Boise' });
  expect(fields.map(({ label, value }) => `${label}: ${value}`)).toEqual([
    'Address: 12 Main St.',
    'State: ID',
    'Zip: 83814-0001',
    'Phone: +1 (208) 555-0142',
    'Website: https://a.example',
  ]);
  expect(_clipFieldSuggestions(null, { id: 'a' })).toEqual([]);
  // A person's own number is not the company's.
  const numbers = { text: 'Ann Moe 208-555-0142, reception 208-555-0100', people: [{ phone: '(208) 555-0142' }] };
  expect(_clipFieldSuggestions(numbers, { id: 'a' })).toMatchObject([{ value: '208-555-0100' }]);
  const [name, phone] = ['info@moe.example', '208-555-0100'];
  const desk = { text: `Call ${phone} or write to ${name}`, people: [{ name, email: name, phone }] };
  expect(_clipFieldSuggestions(desk, { id: 'a' })).toMatchObject([{ value: phone }]);
  const imprint = { text: 'Impressum\nMoe & Söhne GmbH\nHauptstraße 5\n80331 München' };
  expect(_clipFieldSuggestions(imprint, { id: 'a' }).map(({ value }) => value)).toEqual(['Hauptstraße 5', 'München', '80331']);
  const abroad = { text: 'Telefon: +49 40 1234567\nTelefax: +49 40 1234568\nUSt-IdNr.: DE123456789' };
  expect(_clipFieldSuggestions(abroad, { id: 'a' })).toMatchObject([{ value: '+49 40 1234567' }]);
  const fax = { text: 'Fax: 208-555-0177\nT 208-555-0100' };
  expect(_clipFieldSuggestions(fax, { id: 'a' })).toMatchObject([{ value: '208-555-0100' }]);
  expect(_clipFieldSuggestions({ text: 'Fax: 208-555-0177' }, { id: 'a' })).toEqual([]);
});

test('what the user chose is filed once, people under their company', async () => {
  const text = 'We met at the fair and they want a quote.\n\nAnn Lee\nBuyer\nann@harlow.example';
  const found = await app.api(captureExtract, { text });
  if (!found.ok) throw new Error(found.error);
  const { ok: _, ...chosen } = found;
  const kept = (await app.api(captureSave, { ...chosen, sourceTitle: 'The fair', sourceUrl: 'https://news.harlow.example/fair' })) as Kept;
  expect(kept).toMatchObject({
    saved: { companies: 0, contacts: 1, notes: 1, events: 0 },
    known: 1,
    first: { type: 'company', id: 'Comp-1' },
  });
  const ann = { firstName: 'Ann', lastName: 'Lee', companyId: 'Comp-1', company: 'Harlow, Inc.', source: 'Quick capture' };
  expect(app.store.getAll('contact')).toMatchObject([ann]);
  expect(app.store.getAll('note')).toMatchObject([{ entityId: 'Comp-1', title: 'The fair' }]);
  await app.api(captureSave, { ...chosen, notes: [] });
  expect([app.store.count('contact'), app.store.count('company')]).toEqual([1, 1]);
  expect(await app.api(captureExtract, { text: 'harlow.example' })).toMatchObject({ ok: false });
});

test('notes that name an account on file are filed with it', async () => {
  const found = await app.api(captureExtract, { text: 'Talked about the renewal: Harlow wants twelve more loggers by March' });
  expect(found).toMatchObject({ companies: [{ name: 'Harlow, Inc.', domain: 'harlow.example' }], notes: [{}] });
  if (!found.ok) throw new Error(found.error);
  const { ok: _, ...chosen } = found;
  expect(await app.api(captureSave, chosen)).toMatchObject({ saved: { companies: 0, notes: 1 }, first: { type: 'company', id: 'Comp-1' } });
});

test('a note that hangs on no record can be opened, and is called after its first line', async () => {
  const chosen = { companies: [], contacts: [], notes: [{ text: 'Bring the price list\nand the badge' }], events: [] };
  const { first } = (await app.api(captureSave, chosen)) as Kept;
  expect(first?.type).toBe('note');
  expect(app.store.get('note', first?.id ?? '')).toMatchObject({ title: 'Bring the price list' });
});

test('people of a company that was left out are not filed with the one that was kept', async () => {
  const contacts = [
    { name: 'Ida Voss', email: 'ida@vossberg.example', company: 'Vossberg' },
    { name: 'Ole Lund', email: 'ole@lundqvist.example', company: 'Lundqvist' },
  ];
  const chosen = { companies: [{ name: 'Vossberg', domain: 'vossberg.example' }], contacts, notes: [], events: [], namesOthers: true };
  await app.api(captureSave, chosen);
  const [ida, ole] = await Promise.all(contacts.map(async ({ email }) => (await app.store.find('contact', { email }))[0]));
  expect([ida?.company, ole?.company]).toEqual(['Vossberg', 'Lundqvist']);
  expect(ida?.companyId).toBeTruthy();
  expect(ole?.companyId).not.toBe(ida?.companyId);
});

test('what is told of a partner is filed with the partner', async () => {
  await app.store.put('partner', { id: 'orr', name: 'Orr Trading', url: 'orr-trading.example' });
  const people = [{ name: 'Bo Orr', email: 'bo@orr-trading.example', company: 'Orr Trading' }];
  const chosen = {
    companies: [{ name: 'Orr Trading', phone: '(503) 555-0142' }],
    contacts: people,
    notes: [{ text: 'They deliver' }],
    events: [],
  };
  expect(await app.api(captureSave, chosen)).toMatchObject({ saved: { companies: 0 }, first: { type: 'partner', id: 'orr' } });
  expect(app.store.get('partner', 'orr')?.phone).toBe('(503) 555-0142');
  expect(await app.store.find('contact', { email: 'bo@orr-trading.example' })).toMatchObject([{ partnerId: 'orr' }]);
  expect(await app.store.find('note', { entityId: 'orr' })).toMatchObject([{ entityType: 'partner' }]);
  // Also where nobody ticked the firm itself.
  for (const email of ['ida@mail.orr-trading.example', 'ida@gmail.com']) {
    const contacts = [{ name: 'Ida Berg', email, ...(email.endsWith('gmail.com') && { company: 'Orr Trading Ltd' }) }];
    await app.api(captureSave, { companies: [], contacts, notes: [], events: [] });
    expect(await app.store.find('contact', { email }), email).toMatchObject([{ partnerId: 'orr' }]);
  }
});

test('a clipped page stands with the account whose site it is and the people it names', async () => {
  const [ann] = app.store.getAll('contact');
  await app.store.put('clip', { id: 'c2', url: 'https://www.linkedin.com/in/ann-lee/', capturedAt: '2020-01-01' });
  await app.store.patch('contact', ann!.id, { linkedIn: 'LinkedIn.com/in/ann-lee' });
  const titles = async (type: string, id: string): Promise<unknown> =>
    ((await app.api(recordClips, { type, id })) as { clips: Clip[] }).clips.map(({ url }) => url);
  expect(await titles('company', 'Comp-1')).toEqual(['https://news.harlow.example/fair']);
  expect(await titles('contact', ann!.id)).toEqual(['https://news.harlow.example/fair', 'https://www.linkedin.com/in/ann-lee/']);
  // Whatever hangs on the name, on the page or on file.
  await app.store.put('contact', { id: 'eva', firstName: 'Eva', lastName: 'Holm, MBA' });
  for (const [at, name] of ['Eva Holm, MBA', 'Eva Holm'].entries())
    await app.store.put('clip', { id: `eva${at}`, url: `https://eva.example/${at}`, people: [{ name }] });
  expect(await titles('contact', 'eva')).toHaveLength(2);
});

test('a web page hands over a clip with the clipper’s key alone, and one window takes it', async () => {
  const clip = { text: 'Harlow', sourceUrl: 'https://a.example', sourceTitle: 'A' };
  const stage = (key: string): Promise<Response> =>
    fetch(`http://127.0.0.1:${app.port}/api/capture-stage?key=${key}`, {
      method: 'POST',
      body: JSON.stringify(clip),
      headers: { origin: 'https://a.example' },
    });
  expect((await stage('guess')).status).toBe(403);
  const { key } = (await app.api(clipperKey, {})) as { key: string };
  const { token, taken } = (await (await stage(key)).json()) as { token: string; taken: boolean };
  expect(taken).toBe(false);
  expect(await app.api(captureStaged, { token })).toEqual({ ok: true, ...clip });
  expect(await app.api(captureStaged, { token })).toMatchObject({ ok: false });
});
