import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startGoogle } from '../../../../services/stand-ins/google.ts';
import { directory, refreshDirectory } from '../shared/routes.ts';
import { foundIn, refusalOf, rowOf } from './directory.ts';

const person = (value: string, displayName: string, title = '', department = ''): object => ({
  emailAddresses: [{ value }],
  names: [{ displayName }],
  organizations: [{ title, department }],
});

test('a person of the directory is known by their primary address, and one without any is left out', () => {
  const addresses = [{ value: 'old@quill.example' }, { value: 'Ann@Quill.example', metadata: { primary: true } }];
  const photos = [{ url: 'https://photos.example/ann', default: true }];
  expect(rowOf({ emailAddresses: addresses, photos })).toEqual({
    email: 'ann@quill.example',
    name: 'ann',
    title: '',
    department: '',
    photo: '',
  });
  expect(rowOf({ photos: [{ url: 'http://photos.example/ann' }], emailAddresses: [{ value: 'a@b' }] })).toBeUndefined();
  expect(refusalOf(403, 'People API has not been used in project 7')).toContain('not turned on');
  expect(refusalOf(403, 'forbidden')).toContain('would not share');
});

test('whoever is called so comes before those in whose title it stands', () => {
  const rows = ['Ada Berg', 'Björn Tomasson', 'Tom Ålund'].map((displayName, at) =>
    rowOf(person(`p${at}@x.example`, displayName, 'Customer care'))!,
  );
  expect(foundIn(rows, 'tom').map(({ name }) => name)).toEqual(['Björn Tomasson', 'Tom Ålund', 'Ada Berg']);
});

test('the company’s directory is read page by page once a day, and a refusal leaves what was read', async () => {
  const google = await startGoogle();
  Object.assign(google, {
    pageSize: 2,
    directory: [
      person('ann@quill.example', 'Ann Lee', 'Head of Field Sales', 'Revenue'),
      person('ben@quill.example', 'Ben Roth', 'Engineer'),
      person('', 'Nobody'),
      person('cy@quill.example', 'Cy Dahl', 'Sales lead'),
    ],
  });
  const app = await startTestApp(features);
  expect(await app.api(directory, {})).toMatchObject({ ok: true, on: false, rows: [] });
  const grant = { via: 'sso', directory: true, refreshToken: 'refresh', clientId: 'client', clientSecret: 'secret' };
  await app.saveConfig({ ...google.settings, googleOAuth: grant });
  const typed = await Promise.all(['revenue', 'revenue head'].map((q) => app.api(directory, { q })));
  for (const found of typed) expect(found).toMatchObject({ on: true, total: 3, rows: [{ name: 'Ann Lee' }] });
  expect(await app.api(directory, { q: 'sales', limit: 1 })).toMatchObject({ total: 3, rows: [{ name: 'Ann Lee' }] });
  google.directory = { status: 403, message: 'forbidden' };
  expect(await app.api(directory, { q: 'ben' })).toMatchObject({ note: '', rows: [{ name: 'Ben Roth' }] });
  expect(await app.api(refreshDirectory, {})).toMatchObject({ total: 3, note: expect.stringContaining('would not share') });
  await app.close();
  await google.close();
});
