import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { readBookingLink } from '#zones/reader-page/shared/links.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { openBooking } = await import('./settings.ts');
const { slotLink } = await import('./offer.ts');

const hours = (dow: number): object => ({ dow, start: '09:00', end: '17:00' });
const slots = [10, 11, 34].map((hour) => ({
  s: new Date(2027, 0, 4, hour).toISOString(),
  e: new Date(2027, 0, 4, hour + 1).toISOString(),
}));
const page = { url: 'https://zovira.example/r/abc?utm=1', live: true, publishedAt: '' };
const config = { ok: true, booking: { windows: [hours(1), hours(2)], slotMin: 30 }, page, openSlots: 3, nextSlots: slots, sweep: null };
const byId = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;
const bodies = (path: string): unknown[] => asked.flatMap((one) => (one.path === path && one.body ? [one.body] : []));

beforeEach(async () => {
  asked.length = 0;
  Object.assign(answers, { 'GET /api/booking/config': config, 'POST /api/booking/config': { ok: true, republished: true } });
  const place = document.createElement('div');
  document.body.append(place);
  document.getElementById('bkSettings')?.remove();
  await openBooking(place);
});

test('new hours take the next weekday, and what was typed beside them stays', async () => {
  byId('bkLocation').value = 'Pier 3';
  byId('bkLead').value = '';
  await on._bkAddWin();
  expect([on._bkS.bk.windows.at(-1), byId('bkLocation').value]).toEqual([hours(3), 'Pier 3']);
  await on._bkSave(document.createElement('button'));
  expect(bodies('/api/booking/config')).toEqual([
    { booking: { enabled: true, location: 'Pier 3', windows: [hours(1), hours(2), hours(3)] } },
  ]);
});

test('settings that were refused are not published', async () => {
  answers['POST /api/booking/config'] = { ok: false, error: 'The disk is full.' };
  const pressed = document.createElement('button');
  await on._bkPublish(pressed, false);
  expect([byId('bookingStatus').textContent, pressed.disabled, bodies('/api/booking/publish')]).toEqual(['The disk is full.', false, []]);
});

test('taking the page down leaves what was typed and not saved', async () => {
  answers['POST /api/booking/publish'] = { ok: true };
  byId('bkLocation').value = 'Pier 3';
  await on._bkAddWin();
  await on._bkPublish(document.createElement('button'), true);
  expect([on._bkS.bk.windows.length, byId('bkLocation').value, bodies('/api/booking/config')]).toEqual([3, 'Pier 3', []]);
  await on._bkSave(document.createElement('button'));
  expect(bodies('/api/booking/config')).toMatchObject([{ booking: { location: 'Pier 3', windows: [{}, {}, hours(3)] } }]);
});

test('hours that end before they begin are named, and nothing is saved without them', async () => {
  on._bkS.bk.windows = [{ dow: 2, start: '14:00', end: '05:00' }];
  await on._bkSave(document.createElement('button'));
  expect(byId('bookingStatus').textContent).toBe('On Tuesday, the hours must end after they begin.');
  expect(bodies('/api/booking/config')).toEqual([]);
});

test('a mail offers times that book themselves for whom it is to', async () => {
  const to = 'Åse Moe <ase@marsvik.example>, ben@harlow.example';
  await on._mailCompose({ hash: '__compose__1', mode: 'new', to, subject: '', title: 'New' });
  await on._zvOfferTimes();
  await on._zvOfferInsert();
  const links = [...document.querySelectorAll<HTMLAnchorElement>('#inbCmpBody2 a')].map(({ href }) => new URL(href).searchParams);
  expect(links.map((link) => readBookingLink(link.get('bk') ?? ''))).toEqual([
    { ...slots[0], em: 'ase@marsvik.example', nm: 'Åse Moe', guests: ['ben@harlow.example'] },
    { ...slots[2], em: 'ase@marsvik.example', nm: 'Åse Moe', guests: ['ben@harlow.example'] },
    { s: '', e: '', em: 'ase@marsvik.example', nm: 'Åse Moe', guests: [] },
  ]);
  expect(document.querySelector('#inbCmpBody2 li')?.textContent).toMatch(/^Monday, January 4 at 10:00\sAM \S+$/);
  expect(slotLink('https://x.example/r/a', slots[0], [])).toBe(`https://x.example/r/a?pick=${encodeURIComponent(slots[0]!.s)}`);
});
