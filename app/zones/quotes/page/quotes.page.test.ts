import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const deal = { id: 'd1', name: 'Loggers', open: true, version: 2, rows: [{ item: 'Logger', price: '$1,200', note: '' }] };
const asked = {
  roomId: "z'1",
  at: '2026-02-03T10:00:00Z',
  name: 'Elin Berg',
  email: '',
  account: 'Marsvik',
  title: 'Cold room',
  ago: '2 hours ago',
  fields: { Seats: '5' },
  opps: [{ ...deal, id: 'd0', open: false }, deal],
};
const served = serve({
  '/api/room/quote-requests': { ok: true, list: [asked] },
  '/api/room/quote-post': { ok: false, error: 'The page is down.' },
});
await import('#core/page/ground.ts');
const { poll } = await import('./alerts.ts');
await import('./second-half.ts');

const alerts = (): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>('.toast')].filter(({ textContent }) => textContent.includes('asked for pricing'));
const walk = (): string => document.querySelector('#quoteWizard')?.textContent ?? '';
const press = (name: string): void =>
  [...document.querySelectorAll('#quoteWizard button')]
    .find(({ textContent }) => textContent.trim() === name)
    ?.dispatchEvent(new MouseEvent('click', { bubbles: true })) as never;

test('a request rings once, until it is answered, and nothing but its own marks reaches the action', async () => {
  await vi.waitFor(() => expect(alerts()).toHaveLength(1));
  await poll();
  expect(alerts()).toHaveLength(1);
  expect(alerts()[0]?.querySelector('.acts button')?.getAttribute('onclick')).toBe('_quoteWizard("z1","2026-02-03T10:00:00Z")');

  served.answers['/api/room/quote-requests'] = { ok: true, list: [] };
  await poll();
  await vi.waitFor(() => expect(alerts()).toHaveLength(0));
  served.answers['/api/room/quote-requests'] = { ok: true, list: [asked] };
});

test('the walk prices the open deal, and a post that fails can be tried again', async () => {
  await on._quoteWizard("z'1", asked.at);
  await vi.waitFor(() => expect(walk()).toContain('Elin Berg'));
  for (const step of ['Version 2', '$1,200', 'nobody is written to']) {
    press('Next');
    expect(walk()).toContain(step);
  }
  press('Post the quote');
  await vi.waitFor(() => expect(document.querySelector('#toasts')?.textContent).toContain('The page is down.'));
  served.answers['/api/room/quote-post'] = { ok: true, v: 2 };
  press('Post the quote');
  await vi.waitFor(() => expect(walk()).toContain('Version 2 is on Elin Berg’s page.'));
  expect(served.asked.findLast(({ path }) => path === '/api/room/quote-post')?.body).toEqual({
    roomId: "z'1",
    at: asked.at,
    oppId: 'd1',
    email: false,
  });
  press('Close');
  served.answers['/api/room/quote-requests'] = { ok: true, list: [] };
  await on._quoteWizard("z'1", asked.at);
  await vi.waitFor(() => expect(walk()).toContain('That request has already been answered.'));
});

test('a request that is being answered does not ring any more', async () => {
  const other = { ...asked, at: '2026-02-04T10:00:00Z' };
  served.answers['/api/room/quote-requests'] = { ok: true, list: [other] };
  await on._quoteWizard("z'1", other.at);
  await poll();
  expect(alerts()).toEqual([]);
});

test('a row tells how many numbers are new, and folds a long list', () => {
  const fields = Object.fromEntries(Array.from({ length: 10 }, (_, at) => [`F${at}`, '1']));
  const shown = (more: object): string => {
    const place = document.createElement('div');
    place.innerHTML = on._quoteRowHtml({ at: asked.at, roomId: 'z', fields, ...more }).text;
    return place.textContent.replace(/\s+/g, ' ');
  };
  expect(shown({ requested: true, quoteOpen: true, changedKeys: ['F1', 'F2', 'F3'] })).toMatch(
    /Asked for pricing · 3 new or changed, 10 in all\s?Price it\s?Show all 10 numbers/,
  );
  expect(shown({ requested: true, answered: true, changedKeys: Object.keys(fields) })).toContain('· 10 numbers ✓ answered');
  // After a month it waits no longer, though nobody answered it.
  expect(shown({ requested: true })).not.toMatch(/answered|Price it/);
  expect(shown({ requested: false })).not.toMatch(/answered|Price it/);
});
