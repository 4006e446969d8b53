import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { rememberTyped } from '#core/page/typed-lines.ts';
import type { ComposeOptions } from '#mail/composer/shared/compose.ts';
import type { SellerDocument } from '../../shared/seller-page.ts';

openFrame();
const toasts: string[] = [];
const mails: ComposeOptions[] = [];
const page = { record: {} as object };
expose({
  _mailCompose: async (mail: ComposeOptions) => void mails.push(mail),
  _entityDetailState: page,
});
vi.spyOn(on, 'showToast').mockImplementation((said) => {
  if (typeof said !== 'string') toasts.push(`${said.title}: ${String(said.msg)}`);
  return '';
});
const { answers, asked } = serve({ '/api/seller-zone/docs': { ok: true, rows: [] } });
const { readCard, cardHtml, _szState } = await import('./index.ts');

const box = <Kind extends HTMLElement = HTMLInputElement>(id: string): Kind => document.getElementById(id) as Kind;
const place = document.createElement('div');
place.id = 'sz_L';
document.body.append(place);
async function open(record: object = {}): Promise<void> {
  _szState['L'] = await readCard('L', { id: 'L', ...record });
  place.innerHTML = cardHtml('L').text;
}
const room = { url: 'https://z.example/r/1?a=1&b=2', publishedAt: '2026-01-02T10:00:00Z', activity: 3 };

test('a card whose page can’t be read keeps the record’s own settings, and offers no second page', async () => {
  answers['/api/seller-zone/status'] = { ok: false, error: 'Busy.' };
  await open({ sellerCanAnswer: true, sellerPagePassword: 'juniper' });
  expect(box('szCode_L').value).toBe('juniper');
  expect(place.querySelector<HTMLInputElement>('[role=switch]')?.checked).toBe(true);
  expect(place.textContent).toMatch(/Busy\./);
  expect(place.textContent).not.toContain('Publish');
});

test('what fails leaves the page and what was typed as they are', async () => {
  answers['/api/seller-zone/status'] = { ok: true, room, settings: { canAnswer: false, password: '' }, thread: [] };
  await open();
  box('szNote_L').value = 'Two showings';
  on._szTyped('L', 'note', 'Two showings');
  await on._szNote('L', document.createElement('button'));
  expect([toasts.at(-1), box('szNote_L').value, _szState['L']?.thread]).toEqual(['Could not send: not here', 'Two showings', []]);
  answers['/api/seller-zone/update-note'] = { ok: true, live: true, thread: [{ from: 'agent', text: 'Two showings', at: '' }] };
  await on._szNote('L', document.createElement('button'));
  expect([toasts.at(-1), box('szNote_L').value]).toEqual(['Sent: It’s on their page now.', '']);
  // The listing's page is drawn anew as a note is stored, which is before the answer comes.
  box('szNote_L').value = 'An offer came';
  on._szTyped('L', 'note', 'An offer came');
  const typeAgain = rememberTyped(document.body);
  await on._szNote('L', document.createElement('button'));
  typeAgain();
  expect(box('szNote_L').value).toBe('');
  const before = asked.length;
  await on._szNote('L', document.createElement('button'));
  expect(asked.length).toBe(before);

  const unpublished = on._szUnpublish('L');
  box('confirmOkBtn').click();
  await unpublished;
  expect([toasts.at(-1), _szState['L']?.room?.url]).toEqual(['Not taken down: not here', room.url]);
});

test('a long exchange with the seller can be read from its start', async () => {
  const thread = Array.from({ length: 8 }, (_, at) => ({ from: 'seller', text: `Note ${at + 1}`, at: `2026-01-0${at + 1}T10:00:00Z` }));
  answers['/api/seller-zone/status'] = { ok: true, room, settings: { canAnswer: false, password: '' }, thread };
  await open();
  expect([...place.querySelectorAll('.seller-said')].map(({ lastChild }) => lastChild?.textContent)).toEqual(
    thread.map(({ text }) => text),
  );
  expect(place.querySelector('details summary')?.textContent).toBe('2 earlier');
});

test('documents say how many reached the page', async () => {
  const rows = ['a', 'b', 'c'].map((id) => ({ id, name: id, ok: true, shared: false, from: 'home' }) as SellerDocument);
  answers['/api/seller-zone/docs'] = { ok: true, rows };
  await open();
  for (const tick of place.querySelectorAll<HTMLInputElement>('.szDoc_L')) tick.checked = true;
  on._szTicked('L');
  on._szPaint('L');
  for (const [answer, said] of [
    [{ live: true, picked: 3, shared: 2 }, 'Documents: 2 of 3 made it onto the page — the rest could not be uploaded yet.'],
    [{ live: false, picked: 3, shared: 0 }, 'Documents: They go on the page when it is published.'],
  ] as const) {
    answers['POST /api/seller-zone/docs'] = { ok: true, rows: rows.map((row) => ({ ...row, shared: true })), ...answer };
    await on._szDocs('L');
    expect([toasts.at(-1), asked.at(-1)?.body]).toEqual([said, { listingId: 'L', ids: ['a', 'b', 'c'] }]);
  }
});

test.each([
  [{}, 'your home — where you stand', '<p>Hi,</p>'],
  [{ property: '4 <Elm> — Listing', seller: ' Ana & Bo ' }, '4 <Elm> — where you stand', '<p>Hi Ana &amp; Bo,</p>'],
  [{ property: '4 <Elm> — Listing', seller: 'Mrs. Whitfield' }, '4 <Elm> — where you stand', '<p>Hi Mrs. Whitfield,</p>'],
])('the mail to the seller of %o', async (record, subject, greeting) => {
  page.record = record;
  await on._szEmail('L');
  expect(mails.at(-1)).toMatchObject({ subject, to: '', kind: 'oneoff', source: 'seller-zone', mode: 'new' });
  expect(mails.at(-1)?.bodyHtml?.startsWith(greeting)).toBe(true);
  expect(mails.at(-1)?.bodyHtml).toContain('<a href="https://z.example/r/1?a=1&amp;b=2">');
  expect(mails.at(-1)?.bodyHtml).not.toContain('<Elm>');
});

test('whoever is mailed a page that asks for a code is told the code', async () => {
  const card = _szState['L']!;
  await on._szEmail('L');
  expect(mails.at(-1)?.bodyHtml).not.toContain('access code');
  _szState['L'] = { ...card, settings: { ...card.settings, password: 'Elm<4' } };
  await on._szEmail('L');
  expect(mails.at(-1)?.bodyHtml).toContain('<p>The access code is Elm&lt;4.</p>');
});
