import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { ProspectChange } from '../../shared/prospects.ts';

const prospect = (id: string, status = 'prospect') => ({ id, name: id, email: `${id}@fir.example`, company: 'Fir', jobTitle: '', status });
const answer = {
  ok: true,
  prospects: [prospect('ann'), prospect('bo', 'sent')],
  inviteSeqId: 'inv',
  uninvitedIds: ['ann'],
  wanted: [{ key: 'k', name: 'Cy Elm', jobTitle: 'Buyer', company: 'Elm', city: '', state: '', match: { id: 'cy', name: 'Cy Elm' } }],
  removedCount: 0,
  lists: [],
};
const served = serve({
  'GET /api/events/prospects': () => answer,
  'POST /api/events/prospects': ({ add = [] }: ProspectChange) => {
    answer.prospects.push(...add.map((id) => prospect(id)));
    return { ok: true, cancelledSends: 1 };
  },
  '/api/events/attending': { ok: true, companies: [] },
  '/api/lists/all': { ok: true, lists: [{ id: 'fair', name: 'Met at the fair', type: 'list' }] },
  '/api/events/linkable-search': {
    ok: true,
    results: [
      { kind: 'contact', id: 'dee', name: 'Dee', sub: 'Oak', email: '' },
      { kind: 'partner', id: 'p', name: 'Deeper', sub: '', email: '' },
    ],
  },
});
openFrame();
document.body.insertAdjacentHTML('beforeend', '<section class="card" data-edkey="event_invited"><header></header><div></div></section>');
expose({
  _entityDetailState: { type: 'marketing_event', id: 'e1', record: { id: 'e1' }, mountEl: document.body },
  _edCardHead: (card: Element, context: CardContext) =>
    (card.querySelector('header')!.innerHTML = String(SECTION_REGISTRY['event_invited']?.headerActions?.(context))),
});
await import('./section.ts');

function find<Kind extends HTMLElement = HTMLInputElement>(selector: string): Kind {
  const found = document.querySelector<Kind>(selector);
  if (!found) throw new Error(`nothing is ${selector}`);
  return found;
}
const words = (selector: string): string => find(selector).textContent.replace(/\s+/g, ' ').trim();
const toast = (): string | undefined => document.querySelector('#toasts > :last-child')?.textContent.replace(/\s+/g, ' ').trim();
const sent = (path: string): unknown => served.asked.findLast((one) => one.path === path && one.body)?.body;
const press = (label: string): void =>
  [...find('.card').querySelectorAll('button')].find(({ textContent }) => textContent.trim() === label)!.click();

beforeEach(async () => {
  vi.spyOn(on, 'showConfirm').mockResolvedValue(true);
  await on._zvCardRefresh(['event_invited']);
});

test('whoever is added from a search is marked there, and what was typed meanwhile stays', async () => {
  find('#epProsQ').value = ' de ';
  find('#epProsQ').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await vi.waitFor(() => expect(words('#epProsResults')).toBe('Dee Oak+ Add'));
  find('#epAttendText').value = 'Elm Works';
  find('#epAttendText').dispatchEvent(new Event('input', { bubbles: true }));
  press('+ Add');
  await vi.waitFor(() => expect(words('#epProsResults')).toBe('Dee Oak✓ Added'));
  expect([sent('/api/events/prospects'), find('#epProsQ').value, find('#epAttendText').value, words('.card')]).toEqual([
    { recordId: 'e1', add: ['dee'], remove: [] },
    'de',
    'Elm Works',
    expect.stringContaining('dee'),
  ]);
  await on._epProspectClearAll(find<HTMLButtonElement>('header button'));
  expect(words('#epProsResults')).toBe('Dee Oak+ Add');
});

test('the lists to choose from stay open while the card is drawn anew, until they are closed', async () => {
  press('Link a list');
  await vi.waitFor(() => expect(words('#epListPickBox')).toContain('Met at the fair'));
  await on._zvCardRefresh(['event_invited']);
  expect(words('#epListPickBox')).toContain('Met at the fair');
  press('Link a list');
  await on._zvCardRefresh(['event_invited']);
  expect(words('#epListPickBox')).toBe('');
});

test('only those who were not invited are enrolled, and it is told who was held back', async () => {
  served.answers['/api/sequence/enroll'] = { enrolled: 1, blocked: 2 };
  press('Enroll list');
  await vi.waitFor(() => expect(toast()).toContain('Invited 1 prospect Enrolled in the Invites sequence. 2 blocked'));
  expect(sent('/api/sequence/enroll')).toEqual({ contactIds: ['ann'], sequenceId: 'inv', force: true });
  await on._epProspectRemove('bo');
  expect(toast()).toContain('Their pending invite was cancelled too');
  [...document.querySelectorAll<HTMLElement>('.toast button')].findLast(({ textContent }) => textContent === 'Undo')!.click();
  await vi.waitFor(() => expect(sent('/api/sequence/enroll')).toEqual({ contactIds: ['bo'], sequenceId: 'inv', force: true }));
  expect(sent('/api/events/prospects')).toEqual({ recordId: 'e1', add: ['bo'], remove: [] });
  press('+ Add as prospect');
  await vi.waitFor(() => expect(sent('/api/events/prospects')).toEqual({ recordId: 'e1', add: ['cy'], remove: [], removeWanted: ['k'] }));
});

test('pasted companies are told in one line, the first six of those that are missing by name', async () => {
  find('#epAttendText').value = '';
  await on._epAttendAdd();
  expect([toast(), sent('/api/events/attending')]).toEqual(['Paste the names first', undefined]);
  const unmatched = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'];
  const counts = { matched: 2, created: 0, linked: 1, removed: 0 };
  served.answers['/api/events/attending'] = {
    ok: true,
    ...counts,
    unmatched,
    partners: ['Corvane'],
    partnerPeople: ['pia', 'olu'],
    companies: [],
    note: '',
  };
  find('#epAttendText').value = 'Fir\nElm';
  await on._epAttendAdd();
  expect(toast()).toBe(
    'Companies attending: 0 2 matched · 1 on the event · not on file: a, b, c, d, e, f … · left out, being partners: Corvane Add their 2 contacts',
  );
  expect([find('#epAttendText').value, sent('/api/events/attending')]).toEqual(['', { recordId: 'e1', text: 'Fir\nElm', create: false }]);
});

test('a list that holds partners alone leads to the invitation of their people', async () => {
  const counts = { matched: 0, created: 0, linked: 0, removed: 0, unmatched: [], companies: [], note: '' };
  Object.assign(served.answers, {
    '/api/entity/marketing_event': { ok: true },
    '/api/lists/members': { ok: true, members: [], wanted: [], events: [], others: 1, othersByView: 0 },
    '/api/entity-links/all': {
      ok: true,
      links: [
        { id: 'cor', entityType: 'partner' },
        { id: 'e1', entityType: 'marketing_event' },
      ],
      dangling: 0,
    },
    '/api/events/attending': { ok: true, ...counts, partners: ['Corvane'], partnerPeople: ['pia', 'olu'] },
  });
  const follow = async (label: string): Promise<void> =>
    vi.waitFor(() =>
      [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast(({ textContent }) => textContent.trim() === label)!.click(),
    );
  await on._epListLink('all', document.createElement('button'));
  await follow('Name them now');
  await vi.waitFor(() => expect(sent('/api/events/attending')).toEqual({ recordId: 'e1', ids: ['cor'] }));
  await follow('Add their 2 contacts');
  await vi.waitFor(() => expect(sent('/api/events/prospects')).toMatchObject({ add: ['pia', 'olu'] }));
});

test('people are looked up once at a time, for each search costs', async () => {
  const searches = (): number => served.asked.filter(({ path }) => path === '/api/events/attending-contacts').length;
  const { promise: found, resolve } = Promise.withResolvers<object>();
  served.answers['/api/events/attending-contacts'] = () => found;
  const first = on._epAttendContacts('apollo');
  const go = (): HTMLButtonElement | undefined =>
    [...document.querySelectorAll<HTMLButtonElement>('dialog button')].find(({ textContent }) => textContent.trim() === 'Search');
  await vi.waitFor(() => go()!.click());
  await vi.waitFor(() => expect(searches()).toBe(1));
  await on._epAttendContacts('apollo');
  resolve({ ok: true, prospectsAdded: 0 });
  await first;
  expect(searches()).toBe(1);
});
