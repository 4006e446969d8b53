import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { openBoard, section } from '../testing.ts';

let served: Served;
const found = (): string[] =>
  [...document.querySelectorAll('#refPicker[open] .found > *')].map(({ textContent }) => textContent.trim().replace(/\s+/g, ' '));
const box = (): HTMLInputElement => document.querySelector<HTMLInputElement>('#refPicker[open] input')!;
const sent = (path: string): unknown[] => served.asked.filter((one) => one.path === path).map(({ body, query }) => body ?? query.get('q'));

beforeEach(async () => {
  section('hull');
  served = await openBoard([{ type: 'hull', enabled: true, x: 1, y: 1, w: 6, h: 1 }]);
  served.answers['/api/ref-search'] = { ok: true, results: [{ type: 'company', id: 'c1', name: 'Berg & Sons', sub: 'Astoria' }] };
  on._refClose();
});

test('a reference opens the record that it names', async () => {
  const opened = vi.spyOn(on, '_entityOpenLinked').mockResolvedValue(undefined);
  for (const reference of ['listing:l:1', 'contact:p1', 'company:c1', 'Ada']) await on._refOpen(reference);
  expect(opened.mock.calls).toEqual([
    ['listing', 'l:1'],
    ['contact', 'p1'],
    ['company', 'c1'],
  ]);
  opened.mockRestore();
});

test('a search waits for two letters and the end of the typing; Enter takes the first record found, new ones are offered last', async () => {
  on._refPick('boat', 'b-1', 'ownerName', 'ref:contact,company', 'B');
  expect([
    document.querySelector('#refPicker h2')?.textContent,
    document.querySelector('#refPicker .dialog-body p')?.textContent,
    sent('/api/ref-search'),
  ]).toEqual(['Owner name', 'Point this at a contact or company.', []]);
  on._refSearch('b');
  expect(found()).toEqual(['Type at least two letters.']);
  for (const text of ['be', 'ber', ' berg ']) on._refSearch(text);
  await vi.waitFor(() => expect(found()).toEqual(['Berg & SonsCompany Astoria', '+ New contact: berg', '+ New company: berg']));
  expect(sent('/api/ref-search')).toEqual(['berg']);

  served.answers['/api/entity/ref-set'] = { ok: true, record: { id: 'b-1' } };
  box().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  await expect.poll(() => sent('/api/entity/ref-set')).toMatchObject([{ refType: 'company', refId: 'c1' }]);
});

test('the picker stays open until the field was set; the last one that opened counts', async () => {
  on._refPick('boat', 'b-1', 'skipper', 'ref', '');
  on._refPick('boat', 'b-1', 'ownerName', 'ref', '');
  served.answers['/api/entity/ref-set'] = { ok: false, error: 'Locked by a colleague.' };
  await on._refSet('contact', 'p1', 'Ada');
  expect([box().isConnected, document.querySelector('.toast-msg')?.textContent]).toEqual([true, 'Locked by a colleague.']);
  served.answers['/api/entity/ref-set'] = { ok: true, record: { id: 'b-1', ownerName: 'Ada' } };
  await on._refSet('contact', 'p1', 'Ada');
  expect([on._REF_CTX, on._entityDetailState?.record['ownerName']]).toEqual([null, 'Ada']);
  expect(sent('/api/entity/ref-set').at(-1)).toEqual({
    entityType: 'boat',
    entityId: 'b-1',
    key: 'ownerName',
    refType: 'contact',
    refId: 'p1',
  });
  await on._refClear();
  expect(sent('/api/entity/ref-set')).toHaveLength(2);
});

test('the open form shows what came with the new name, and keeps what else was typed', async () => {
  const before = { id: 'b-1', skipper: 'Ada', mail: 'ada@x.example', phone: '1' };
  Object.assign(on._entityDetailState!, { record: before });
  const inputs = ['mail', 'phone', 'note'].map((name) => `<input name="${name}" value="${Object(before)[name] ?? ''}">`).join('');
  document.body.insertAdjacentHTML('beforeend', `<div class="form"><button data-ref="skipper">Ada</button>${inputs}</div>`);
  const form = document.querySelector<HTMLElement>('.form:has([data-ref=skipper])')!;
  const [mail, phone, note] = form.querySelectorAll('input');
  note!.value = 'Typed';
  phone!.value = '22';
  served.answers['/api/entity/ref-set'] = { ok: true, record: { ...before, skipper: 'Bo', mail: 'bo@x.example', phone: '' } };
  on._refPick('boat', 'b-1', 'skipper', 'ref', '');
  await on._refSet('contact', 'p2', 'Bo');
  expect([form.textContent.trim(), mail!.value, mail!.defaultValue, phone!.value, note!.value]).toEqual([
    'Bo',
    'bo@x.example',
    'bo@x.example',
    '22',
    'Typed',
  ]);
  form.remove();
});

test('a record that isn’t there yet is made; one that is on file already is taken', async () => {
  served.answers['/api/entity/ref-set'] = { ok: true, record: { id: 'b-1' } };
  served.answers['/api/entity/contact'] = { ok: false, error: 'On file already.', dupe: { id: 'p7', name: 'Ada Berg' } };
  on._refPick('boat', 'b-1', 'skipper', 'ref', 'Ada Berg');
  await on._refCreate('contact');
  expect([sent('/api/entity/contact'), sent('/api/entity/ref-set')]).toMatchObject([
    [{ record: { firstName: 'Ada', lastName: 'Berg' } }],
    [{ refType: 'contact', refId: 'p7' }],
  ]);
  on._refPick('boat', 'b-1', 'skipper', 'ref', 'Cy@Berg.example');
  await on._refCreate('contact');
  expect(sent('/api/entity/contact').at(-1)).toMatchObject({ record: { email: 'Cy@Berg.example' } });

  // A deal's new contact works for its account.
  served.answers['/api/entity/opportunity/o1'] = { ok: true, record: { id: 'o1', companyId: 'c1', company: 'Berg & Sons' } };
  on._refPick('opportunity', 'o1', 'contactName', 'ref:contact', 'Eva Berg');
  await on._refCreate('contact');
  expect(sent('/api/entity/contact').at(-1)).toMatchObject({ record: { firstName: 'Eva', companyId: 'c1', company: 'Berg & Sons' } });
});
