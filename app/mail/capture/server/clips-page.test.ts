import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { clipperKey } from '../shared/capture.ts';
import { addClipPeople, applyClipFact, assignClipPerson, clipList, deleteClip, fileClip } from '../shared/clip-routes.ts';

let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example', companyPhone: '' });
  await app.store.put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Lee', companyId: 'harlow' });
});
afterEach(() => app.close());

async function clip(page: object, given?: string): Promise<Response> {
  const { key } = (await app.api(clipperKey, {})) as { key: string };
  return fetch(`http://127.0.0.1:${app.port}/api/clip/add?key=${given ?? key}`, {
    method: 'POST',
    body: JSON.stringify({ title: 'About us', text: 'We freeze fish.', ...page }),
    headers: { origin: 'https://harlow.example' },
  });
}
async function clips() {
  const answer = await app.api(clipList, {});
  if (!answer.ok) throw new Error(answer.error);
  return answer.clips;
}

test('whoever a clip names is in contacts where the account it is filed under has them, and it tells nothing new', async () => {
  const people = [{ name: 'DANA LEE' }, { name: 'Bo Orr' }, { name: 'Dana Lee', title: 'Buyer' }];
  await app.store.put('clip', { id: 'k', url: 'https://news.example/plant', people });
  await app.api(fileClip, { id: 'k', companyId: 'harlow' });
  expect((await clips())[0]?.people?.map(({ contactId }) => contactId)).toEqual(['dana', undefined, undefined]);
  const read = { summary: 'A plant opens.', people: [{ name: 'Dana Lee' }] };
  await scriptAi(app, { json: read });
  await clip({ url: 'https://harlow.example/plant' });
  await expect
    .poll(clips)
    .toContainEqual(expect.objectContaining({ summary: 'A plant opens.', people: [{ name: 'Dana Lee', contactId: 'dana' }] }));
});

test('a clip that no AI has read shows the first of its own words', async () => {
  await clip({ url: 'https://harlow.example/about' });
  await clip({ url: 'https://harlow.example/long', text: `We freeze fish. ${'All day and all night long. '.repeat(20)}` });
  const gists = (await clips()).flatMap(({ url, gist }) => (/about|long/.test(url) ? gist : []));
  expect(gists.toSorted((a, b) => a.length - b.length)).toEqual([
    'We freeze fish.',
    expect.stringMatching(/^We freeze fish\..{180,230}\w…$/),
  ]);
});

test('a clipped page is read, filed by its site, and gives the account and the contacts what they lack', async () => {
  const ai = await scriptAi(app);
  ai.say({
    json: {
      summary: 'They open a second plant.',
      signals: ['New plant'],
      people: [{ name: 'Dana Lee', title: 'Buyer', email: 'dana@harlow.example' }, { name: 'Bo Orr' }, { title: 'nobody' }],
      company: { phone: '503 555 0148', city: 'Astoria' },
    },
  });
  expect((await clip({ url: 'https://harlow.example/about' }, 'guess')).status).toBe(403);
  expect(await (await clip({ url: 'https://harlow.example/about' })).json()).toMatchObject({ ok: true, company: 'Harlow' });
  await expect.poll(clips).toMatchObject([{ summary: 'They open a second plant.', company: 'Harlow', people: [{}, {}] }]);
  const [listed] = await clips();
  const { id, offers } = listed!;
  expect(offers.map(({ field }) => field)).toEqual(['companyCity', 'companyPhone']);
  expect(listed).not.toHaveProperty('text');

  await app.store.patch('company', 'harlow', { companyCity: 'Salem' });
  const late = await app.request('/api/clip/apply-fact', { method: 'POST', body: JSON.stringify({ clipId: id, field: 'companyCity' }) });
  expect(late.status).toBe(409);
  expect(await app.api(applyClipFact, { clipId: id, field: '__all' })).toMatchObject({ applied: ['Phone'] });
  expect(app.store.get('company', 'harlow')).toMatchObject({ companyCity: 'Salem', companyPhone: '(503) 555-0148' });

  expect(await app.api(assignClipPerson, { id, index: 0, contactId: 'dana' })).toMatchObject({
    name: 'Dana Lee',
    applied: ['address', 'title'],
  });
  expect(await app.api(addClipPeople, { id })).toMatchObject({ added: ['Bo Orr'] });
  expect(await app.api(addClipPeople, { id })).toMatchObject({ added: [] });
  expect(app.store.getAll('contact').map(({ firstName, companyId }) => [firstName, companyId])).toEqual([
    ['Dana', 'harlow'],
    ['Bo', 'harlow'],
  ]);

  // Whoever was deleted is offered again.
  const { id: boId } = app.store.getAll('contact').find(({ firstName }) => firstName === 'Bo')!;
  expect(await clips()).toMatchObject([{ people: [{}, { contactId: boId }] }]);
  await app.store.remove('contact', boId);
  expect((await clips())[0]?.people?.[1]).not.toHaveProperty('contactId');
  expect(await app.api(addClipPeople, { id })).toMatchObject({ added: ['Bo Orr'] });

  // The page read again still knows whom it led to.
  ai.say({
    json: {
      summary: 'The plant is open.',
      people: [
        { name: 'Bo Orr', title: 'Engineer' },
        { name: 'Dr. Ann Moe', title: 'Buyer' },
      ],
    },
  });
  await clip({ url: 'https://harlow.example/about' });
  await expect.poll(clips).toMatchObject([{ summary: 'The plant is open.', people: [{ contactId: expect.any(String) }, {}] }]);
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Moe', companyId: 'harlow' });
  // Who is on file already gets what the page tells of them.
  expect(await app.api(addClipPeople, { id })).toMatchObject({ added: [] });
  expect([app.store.count('contact'), app.store.get('contact', 'ann')?.jobTitle]).toEqual([3, 'Buyer']);
});

test('a company’s page on LinkedIn offers what its panel says', async () => {
  const text = 'Overview\nIndustry\nFood production\nCompany size\n51-200 employees\nHeadquarters\nAstoria, Oregon';
  await clip({ url: 'https://www.linkedin.com/company/harlow/about/', title: 'Harlow: About | LinkedIn', text });
  const offers = async (): Promise<unknown> => (await clips())[0]?.offers.map(({ label, value }) => `${label}: ${value}`);
  await expect
    .poll(offers)
    .toEqual([
      'City: Astoria',
      'State: Oregon',
      'Industry: Food production',
      'Employees: 51-200',
      'LinkedIn: https://www.linkedin.com/company/harlow/',
    ]);
});

test('without an AI a page of nobody’s waits to be filed, and a profile leaves its title on the contact', async () => {
  await clip({ url: 'https://news.example/a', text: 'Ann Orr\nBuyer\nann@orr.example' });
  await expect.poll(clips).toMatchObject([{ company: '', people: [{ name: 'Ann Orr' }] }]);
  const [{ id } = { id: '' }] = await clips();
  expect(await app.api(fileClip, { id, companyId: 'harlow' })).toMatchObject({ company: 'Harlow', isReadable: false });
  await app.store.put('partner', { id: 'orr', name: 'Orr Trading' });
  expect(await app.api(fileClip, { id, companyId: 'orr' })).toMatchObject({ company: 'Orr Trading' });
  await app.api(addClipPeople, { id });
  expect(await clips()).toMatchObject([{ company: 'Orr Trading', offers: [] }]);
  expect(await app.store.find('contact', { partnerId: 'orr' })).toMatchObject([{ firstName: 'Ann', company: 'Orr Trading' }]);
  expect(await app.api(deleteClip, { id })).toEqual({ ok: true });
  expect(await app.api(deleteClip, { id })).toMatchObject({ ok: false });

  await clip({ url: 'https://www.linkedin.com/in/dana-lee/', title: '(3) Dana Lee - Purchasing lead | LinkedIn' });
  await expect
    .poll(() => app.store.get('contact', 'dana'))
    .toMatchObject({ jobTitle: 'Purchasing lead', linkedIn: expect.stringContaining('dana-lee') });
});
