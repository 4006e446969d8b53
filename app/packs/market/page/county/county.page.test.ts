import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const probe = {
  ok: true,
  url: 'https://gis.example/0',
  name: 'Linn',
  map: { owner: 'OWN', mail: ['M1', 'M2'] },
  roles: [
    { role: 'owner', label: 'Owner', needed: true },
    { role: 'mail', label: 'Post', needed: false },
  ],
  fields: ['OWN', 'M1', 'M2'].map((name) => ({ name, type: 'esriFieldTypeString' })),
  missing: [],
  dateText: {},
  can: { owner: true, sold: false },
  canFilterHomes: false,
  sample: [{ owner: 'OAK VI', name: 'Vi Oak', mail: '', address: '1 Elm', city: '', zip: '', deed: '', price: '' }],
};
const source = {
  id: 'S',
  county: 'S',
  name: 'Linn',
  can: { owner: true, sold: true },
  lastRunAt: '',
  last: { homes: 1, changedOwner: 0, absentee: 0 },
};
const status = { ok: true, running: false, county: '', log: [], report: null, failed: '', sources: [] as object[] };
const { answers, asked } = serve({
  '/api/county/options': { ok: true, known: [], near: '', sources: [], zips: [] },
  '/api/county/pull/status': status,
  '/api/county/search': { ok: true, candidates: [], note: '', probed: 1 },
  '/api/county/probe': probe,
  '/api/county/sources/save': { ok: true, id: 'S', sources: [source] },
});
expose({ _edtFollow: () => undefined });
await import('../second-half.ts');

const box = <Kind extends HTMLElement = HTMLInputElement>(id: string): Kind => document.getElementById(id) as Kind;
const sent = (path: string): unknown => asked.findLast((one) => one.path === path)?.body;

test('a county is found, checked field by field, and read with what it can do', async () => {
  await on._reCtyOpen();
  await on._reCtySearchGo();
  expect(sent('/api/county/search')).toBeUndefined();
  box('reCtyQ').value = 'Linn';
  await on._reCtySearchGo();
  expect(box('reCtyFound').textContent).toMatch(/Nothing usable found\..*1 candidate was read and turned down/s);

  const toast = vi.spyOn(on, 'showToast').mockImplementation(() => '');
  await on._reCtyGoRun();
  expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ msg: 'Find and check that county again first.' }));

  box('reCtyUrl').value = probe.url;
  await on._reCtyPasteGo();
  expect(box('reCtyFound').textContent).toMatch(/joined with M2/);
  await on._reCtyFieldSet('mail', '');
  expect(sent('/api/county/probe')).toEqual({ url: probe.url, map: { owner: 'OWN' } });
  answers['/api/county/probe'] = { ok: false, error: 'gone' };
  await on._reCtyFieldSet('owner', 'M1');
  expect(box('reCtyFound').textContent).toMatch(/read as Vi Oak/);

  // Who has checked a county and reads it means that one.
  const first = box<HTMLSelectElement>('reCtyPick').value;
  await on._reCtyGoRun();
  expect([first, sent('/api/county/sources/save')]).toMatchObject(['', { county: '__custom', name: 'Linn' }]);
  await expect.poll(() => box<HTMLButtonElement>('reCtyGo').disabled).toBe(false);
  on._reCtyUseThis();
  expect([box('reCtyHomes').disabled, box('reCtyHomes').checked, box('reCtyFinder').hidden]).toEqual([true, false, true]);
  box('reCtyDays').value = '';
  await on._reCtyGoRun();
  expect(sent('/api/county/sources/save')).toMatchObject({
    county: '__custom',
    name: 'Linn',
    nameOrder: 'last-first',
    days: 30,
    homesOnly: false,
  });
  await expect.poll(() => box<HTMLButtonElement>('reCtyGo').disabled).toBe(false);
  document.querySelector<HTMLDialogElement>('#reCtyModal')?.close();
});

test('a read that is watched no more leaves its button free, and a look for owners goes on in a dialog that is opened anew', async () => {
  answers['/api/county/options'] = { ok: true, known: [], near: '', sources: [source], zips: [] };
  answers['/api/county/pull/status'] = { ...status, running: true, county: 'Linn' };
  answers['/api/county/owners/status'] = { ok: true, running: true, log: ['1 Elm: Vi Oak'], report: null, error: '' };
  answers['/api/county/owners/fill'] = { ok: true };
  await on._reCtyOpen();
  const go = (): boolean => box<HTMLButtonElement>('reCtyGo').disabled;
  expect(go()).toBe(true);
  const [look] = [...document.querySelectorAll<HTMLButtonElement>('#reCtySources button')].filter(({ textContent }) =>
    /owners/.test(textContent),
  );
  await on._reCtyOwnersFill('S', look!);
  expect([go(), look!.disabled]).toEqual([false, true]);
  answers['/api/county/owners/status'] = { ok: true, running: false, log: [], report: null, error: '' };
  await expect.poll(() => look!.disabled).toBe(false);
  answers['/api/county/owners/status'] = { ok: true, running: true, log: ['1 Elm: Vi Oak'], report: null, error: '' };
  await on._reCtyOwnersFill('S', look!);
  expect(look!.disabled).toBe(true);
  document.querySelector<HTMLDialogElement>('#reCtyModal')?.close();

  answers['/api/county/pull/status'] = status;
  await on._reCtyOpen();
  await expect.poll(() => box('reCtyLog').textContent).toContain('1 Elm');
  document.querySelector<HTMLDialogElement>('#reCtyModal')?.close();
});

test('the line on the page of zones tells of the read, the first county or none', async () => {
  document.body.insertAdjacentHTML('beforeend', '<p id="reCtyLine"></p>');
  const line = async (now: object): Promise<string> => {
    answers['/api/county/pull/status'] = { ...status, ...now };
    await on._reCtyLine();
    return box('reCtyLine').textContent ?? '';
  };
  expect(await line({})).toMatch(/^Homes change hands near yours .*watch a county/);
  expect(await line({ running: true, county: 'Linn County' })).toMatch(/^Reading Linn County now… watch$/);
  expect(await line({ sources: [source] })).toMatch(
    /^Linn not read yet — 1 home changed hands, 0 of them yours already, 0 whose mail goes elsewhere · open$/,
  );
  expect(await line({ ok: false, error: 'off' })).toBe('');
});

test('a county that is watched already shows its own patch, so that reading it again keeps that', async () => {
  const known = ['wake-nc', 'maricopa-az'].map((id) => ({ id, name: id, state: 'NC', covers: '', note: '', canFilterHomes: true }));
  const watched = {
    ...source,
    county: 'wake-nc',
    zips: ['27601'],
    cities: ['Cary', 'Apex'],
    days: 90,
    homesOnly: false,
    auto: false,
    failed: 'HTTP 404',
  };
  answers['/api/county/options'] = { ok: true, known, near: 'wake-nc', sources: [watched], zips: [{ zip: '97103', n: 3 }] };
  answers['/api/county/pull/status'] = status;
  await on._reCtyOpen();
  expect(box('reCtySources').textContent).toContain('the last try failed: HTTP 404');
  await on._reCtyGoRun();
  const patch = { county: 'wake-nc', zips: '27601', cities: 'Cary, Apex', days: 90, homesOnly: false, auto: false };
  expect(sent('/api/county/sources/save')).toMatchObject(patch);

  // What was typed stays, whichever county is picked after it.
  box('reCtyCities').value = 'Mesa';
  box('reCtyPick').value = 'maricopa-az';
  on._reCtyPicked();
  expect(['reCtyZips', 'reCtyCities', 'reCtyDays'].map((id) => box(id).value)).toEqual(['97103', 'Mesa', '30']);
  expect([box('reCtyHomes').checked, box('reCtyAuto').checked]).toEqual([true, true]);
  document.querySelector<HTMLDialogElement>('#reCtyModal')?.close();
});
