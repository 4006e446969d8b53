import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const at = new Date().toISOString();
const partners = { id: 'Room-1', name: 'Marsvik', kind: 'partner', kindLabel: 'Partner', entityType: 'work_zone', live: true };
const home = {
  ok: true,
  needs: [],
  rows: [partners, { ...partners, id: 'Room-2' }],
  summary: { kinds: {}, total: 3, live: 2, people: 1, needs: 0 },
  looks: [],
};
const served = serve({
  '/api/zones-home': home,
  '/api/room/inbox': {
    ok: true,
    items: [{ kind: 'question', at, roomId: 'Room-1', variant: 'work', name: 'Ida', text: 'Who calls them?' }],
  },
  '/api/zones-board/companies': { ok: true, by: {} },
  '/api/zones-board/zone': { ok: true, sections: [], people: [] },
});
await import('#core/page/ground.ts');
expose({ _zvChatSnapshot: () => '' });
await import('../second-half.ts');
const { readHome } = await import('./home.ts');
const { _zvZbZone, readActs } = await import('./board.ts');

test('what was asked in a Partner Zone is not said to come from a Work Zone', async () => {
  const place = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'zvZonesBoard' }));
  await Promise.all([readHome(), readActs()]);
  await _zvZbZone('Room-1');
  expect(place.textContent).toContain('Who calls them?');
  expect(place.textContent).not.toContain('WORK ZONE');
});

test('a zone’s sections show also while the pointer rests on what was asked there', async () => {
  const sections = Promise.withResolvers<object>();
  served.answers['/api/zones-board/zone'] = () => sections.promise;
  const opened = _zvZbZone('Room-2');
  await userEvent.hover(document.querySelector('.zone-asked')!);
  sections.resolve({ ok: true, sections: ['Terms'], people: [] });
  await opened;
  expect(document.querySelector('#zvZonesBoard')?.textContent).toContain('Terms');
});

test('how long ago something happened goes by the calendar, and an earlier year is named', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2027-01-06T09:00') });
  const when = ['2027-01-05T20:00', '2027-01-05T08:00', '2027-01-04T22:00', '2026-12-30T22:00', '2026-12-20T10:00'].map((written) =>
    on._saRiWhen(new Date(written).toISOString()),
  );
  vi.useRealTimers();
  expect(when).toEqual(['13 h ago', 'yesterday', '2 days ago', 'Dec 30, 2026', 'Dec 20, 2026']);
});

test('a zone that has expired is not counted as live', async () => {
  served.answers['/api/zones-home'] = { ...home, rows: [partners, { ...partners, id: 'Room-2', expired: true }] };
  await readHome();
  await _zvZbZone('');
  expect(document.querySelector('#zvZonesBoard')?.textContent).toContain('2 zones, 1 live');
  served.answers['/api/zones-home'] = home;
});

test('the board says so when the latest visits could not be read', async () => {
  served.answers['/api/zones-home'] = { ...home, rows: [{ ...partners, syncError: 'The service is away.' }] };
  await readHome();
  await _zvZbZone('');
  expect(document.querySelector('#zvZonesBoard')?.textContent).toContain('Not up to date: The service is away.');
  served.answers['/api/zones-home'] = home;
});

test('the assistant is told the numbers of the Shares page, and no names', async () => {
  await readHome();
  expect(on._zvChatSnapshot('shared-accounts')).toBe('3 zones, 2 live, 1 reader, 0 things waiting for the user');
  expect(on._zvChatSnapshot('companies')).toBe('');
});

test('beside the archived zones stand the numbers of the archived ones', async () => {
  const place = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'zvZonesHome' }));
  const archived = { ...partners, id: 'Room-3', kind: 'customer', archived: true };
  const rows = [partners, { ...partners, id: 'Room-2' }].map((row) => ({ ...row, archived: false, lastActivityAt: '' }));
  served.answers['/api/zones-home'] = {
    ...home,
    rows: [...rows, archived],
    summary: { ...home.summary, kinds: { partner: 2 }, archived: 1 },
  };
  await readHome();
  on._zvZhShow('all', true);
  expect([...place.querySelectorAll('.zone-bar .chip')].map((chip) => chip.textContent?.replace(/\s+/g, ' ').trim())).toEqual([
    'All 1',
    'Customer 1',
    'Archived 1',
  ]);
  on._zvZhShow('all', false);
  served.answers['/api/zones-home'] = home;
});

test('a reply takes only its own note off the list of what waits', async () => {
  const place = document.querySelector('#zvZonesHome')!;
  const need = { roomId: 'Room-1', roomName: 'Marsvik', name: 'Ida', label: '', text: 'Is it quiet?' };
  const needs = [
    { ...need, type: 'note', at: '2' },
    { ...need, type: 'request', at: '1' },
  ];
  const rows = [{ ...partners, archived: false, lastActivityAt: '' }];
  Object.assign(served.answers, { '/api/room/reply': { ok: true, name: 'Ann' }, '/api/room/seen': { ok: true } });
  Object.assign(window, { _roomBadgeRefresh: () => {}, _zvSharesRefresh: () => {} });
  const seen = async (waiting: object[]): Promise<number> => {
    served.answers['/api/zones-home'] = { ...home, rows, needs: waiting };
    await readHome();
    on._zvZhShow('all', false);
    place.querySelector<HTMLInputElement>('#zhN0')!.value = 'Very.';
    served.asked.length = 0;
    await on._zvZhReply(0);
    return served.asked.filter(({ path }) => path === '/api/room/seen').length;
  };
  expect([await seen(needs), await seen(needs.slice(0, 1))]).toEqual([0, 1]);
  served.answers['/api/zones-home'] = home;
});

test('the link of a page that is down is not copied', async () => {
  const rows = [{ ...partners, archived: false, lastActivityAt: '', live: false, url: 'https://z.example/r/a' }];
  served.answers['/api/zones-home'] = { ...home, rows };
  await readHome();
  on._zvZhPick('Room-1', true);
  await on._zvZhLinks();
  expect(document.getElementById('toasts')?.textContent).toContain('None of the zones picked is published.');
  on._zvZhPick('Room-1', false);
  served.answers['/api/zones-home'] = home;
});

test('it is said why a look passed over a partner’s page', async () => {
  served.answers['/api/zones-home/bulk'] = {
    ok: true,
    done: 0,
    skipped: 1,
    failed: 0,
    results: [{ id: 'Room-1', ok: true, skipped: true }],
  };
  await readHome();
  on._zvZhPick('Room-1', true);
  on._zvZhLook('midnight');
  await on._zvZhBulk('look', document.createElement('button'));
  expect(document.getElementById('toasts')?.textContent).toContain('Work, Partner and Sales Zones follow your default look');
});
