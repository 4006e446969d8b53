import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { Member, MemberChange } from '../../shared/member-routes.ts';
import { choose, find, openCard, toast } from '../testing.ts';
import { drawMembers, membersHead } from './card.ts';

const person = (id: string, name: string): Member => ({ id, name, email: `${id}@quill.example`, jobTitle: 'Buyer', company: 'Quill' });
const members = [person('c1', 'Dana Castell')];
const wanted = [{ key: 'w1', name: 'Petra Lind' }];
const { answers, asked } = await openCard('list_members', {
  'GET /api/lists/members': () => ({ ok: true, members, wanted, events: [{ id: 'e1', name: 'Fair', entityType: 'event' }] }),
  'POST /api/lists/members': ({ add = [], removeWanted = [] }: MemberChange) => {
    members.push(...add.map((id) => person(id, `New ${id}`)));
    if (removeWanted.length) wanted.length = 0;
    return { ok: true };
  },
  '/api/events/linkable-search': {
    ok: true,
    results: [
      { kind: 'contact', id: 'c2', name: 'Tomas', sub: 'Plant', email: '' },
      { kind: 'partner', id: 'p1', name: 'Other', sub: '', email: '' },
    ],
  },
});
const sent = (): unknown => asked.findLast(({ path, body }) => path === '/api/lists/members' && body)?.body;
const words = (selector: string): string => find(selector).textContent.replace(/\s+/g, ' ').trim();

beforeEach(() => void vi.spyOn(on, 'showConfirm').mockResolvedValue(true));

test('a contact that was found is added, and the search stays as it was', async () => {
  expect(words('.card')).toContain('Dana Castell');
  find('#lmSearch').value = ' to ';
  find('#lmSearch').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(words('#lmSearchRs')).toBe('Tomas Plant+ Add'));
  find('#lmSearchRs button').click();
  await vi.waitFor(() => expect(words('#lmSearchRs')).toBe('Tomas Plant✓ Added'));
  expect([sent(), find('#lmSearch').value, words('.card')]).toEqual([
    { recordId: 'l1', add: ['c2'], remove: [] },
    'to',
    expect.stringContaining('New c2'),
  ]);
  // A mail comes in, and the page draws what shows contacts anew.
  await on._zvCardRefresh(['list_members']);
  expect([words('#lmSearchRs'), find('#lmSearch').value]).toEqual(['Tomas Plant✓ Added', 'to']);
});

test('who is on a list by its saved view can be written to, and not taken off by hand', () => {
  const context = { lmMembers: [{ ...person('c9', 'Vera Holm'), byView: true }] } as CardContext;
  const [head, body] = [membersHead(context).text, drawMembers(context).text];
  expect([head.includes('Email'), head.includes('Clear'), body.includes('by its saved view'), body.includes('Take Vera')]).toEqual([
    true,
    false,
    true,
    false,
  ]);
});

test('of thousands on a list only those in view are drawn', () => {
  const box = document.createElement('div');
  const lmMembers = Array.from({ length: 5000 }, (_, at) => person(`m${at}`, `Member ${at}`));
  box.innerHTML = drawMembers({ lmMembers } as CardContext).text;
  expect(box.querySelectorAll('.li').length).toBeLessThan(100);
});

test('who was added can be added again once the list was cleared', async () => {
  expect(words('#lmSearchRs')).toBe('Tomas Plant✓ Added');
  await on._lmClearAll(find<HTMLButtonElement>('header button'));
  expect(words('#lmSearchRs')).toBe('Tomas Plant+ Add');
});

test('who was added to one list can be added to the next', async () => {
  const open = on._entityDetailState!;
  Object.assign(open, { id: 'l2' });
  await on._zvCardRefresh(['list_members']);
  find('#lmSearch').value = 'to';
  await on._lmSearch();
  expect(words('#lmSearchRs')).toBe('Tomas Plant+ Add');
  Object.assign(open, { id: 'l1' });
  await on._zvCardRefresh(['list_members']);
});

test('somebody who was to be found leaves that part of the list once they are', async () => {
  await on._lmWantedFind('w1', 'Petra Lind');
  on._lmAdded.delete('c2');
  on._lmRenderSearch();
  find('#lmSearchRs button').click();
  await vi.waitFor(() => expect(words('.card')).not.toContain('Petra'));
  expect([sent(), toast()]).toEqual([
    { recordId: 'l1', add: ['c2'], remove: [], removeWanted: ['w1'] },
    expect.stringContaining('The to-find row is cleared.'),
  ]);
});

test('a search around a place says what it lacks or found, and adds those that are ticked', async () => {
  answers['/api/lists/nearby'] = { ok: true, noGeo: true, contacts: [] };
  await on._lmNearby();
  expect(words('#lmNearRs')).toBe('Type a city/state above — a list has no location of its own.');
  find('#lmNear').value = 'Astoria, OR';
  answers['/api/lists/nearby'] = { ok: true, city: 'Astoria', state: 'OR', contacts: [] };
  await on._lmNearby();
  expect(words('#lmNearRs')).toBe('No un-listed contacts around Astoria, OR.');
  answers['/api/lists/nearby'] = {
    ok: true,
    city: 'Astoria',
    state: 'OR',
    contacts: [{ ...person('c7', 'Ruth'), city: 'Astoria', state: 'OR', src: 'contact', score: 1 }],
  };
  await on._lmNearby();
  const add = find<HTMLButtonElement>('#lmNearRs button');
  await on._lmAddNear(add);
  expect(toast()).toBe('Check contacts first');
  find('[name=lmNearPick]').checked = true;
  await on._lmAddNear(add);
  expect([toast(), sent()]).toMatchObject(['Added 1 to the list', { add: ['c7'] }]);
});

test('who was found around a place is not offered to the list that was opened meanwhile', async () => {
  const coming = Promise.withResolvers();
  answers['/api/lists/nearby'] = () => coming.promise;
  const searching = on._lmNearby();
  const open = on._entityDetailState!;
  Object.assign(open, { id: 'l2' });
  await on._zvCardRefresh(['list_members']);
  coming.resolve({ ok: true, city: 'Astoria', state: 'OR', contacts: [{ ...person('c8', 'Ole'), src: 'contact', score: 1 }] });
  await searching;
  expect(words('#lmNearRs')).toBe('');
  Object.assign(open, { id: 'l1' });
  await on._zvCardRefresh(['list_members']);
});

test('a refused change leaves the card as it was and says why', async () => {
  const accept = answers['POST /api/lists/members'];
  answers['POST /api/lists/members'] = { ok: false, error: '' };
  const clear = find<HTMLButtonElement>('header button');
  await on._lmClearAll(clear);
  expect([toast(), clear.disabled]).toEqual(['Clear failed save failed', false]);
  answers['POST /api/lists/members'] = accept;
});

test('an imported file says what was new', async () => {
  const input = find('#lmFile');
  answers['/api/lists/members-import'] = { ok: true, added: 1, wanted: 2, newContacts: 0, newCompanies: 0, skipped: 0 };
  choose(input, 'Name\nAna', 'people.csv');
  await on._lmFile(input);
  expect([toast(), asked.find(({ path }) => path === '/api/lists/members-import')?.body]).toEqual([
    'Added 1 member + 2 to find All were existing contacts.',
    { recordId: 'l1', base64: btoa('Name\nAna'), filename: 'people.csv' },
  ]);
  answers['/api/lists/members-import'] = { ok: false, error: 'This is no table.' };
  choose(input, 'x', 'x.csv');
  await on._lmFile(input);
  expect([toast(), input.value, input.disabled]).toEqual(['Import failed This is no table.', '', false]);
});

test('a mail to the list has its people in Bcc', async () => {
  const compose = vi.fn();
  expose({ _mailCompose: compose });
  answers['/api/lists/recipients'] = { ok: true, addresses: ['a@x.example', 'b@x.example'], leftOut: [{ name: 'Cem', why: 'opted out' }] };
  await on._lmEmail(find<HTMLButtonElement>('header button'));
  expect([compose.mock.calls[0]?.[0], toast()]).toMatchObject([{ bcc: 'a@x.example, b@x.example' }, '1 person left out Cem: opted out']);
});
