import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { readFact, sourceOf, type Provenance } from '../shared/account-brief.ts';

openFrame();
const events = (count: number, deal: string): object[] =>
  Array.from({ length: count }, (_, at) => ({ date: `2026-03-${String(at + 1).padStart(2, '0')}`, what: `Step ${at + 1}`, deal }));
const brief = {
  id: 'brief_co-1',
  priorities: ['Cold chain: no loss in summer [note]', 'Ship to Ilwaco'],
  signals: [{ asks: 'price' }],
  meta: { 'cold chain no loss in summer': { deal: 'd1', src: [{ k: 'note' }] } },
  milestones: [...events(9, 'd1'), ...events(8, 'd2')],
};
const deal = (id: string, record: object = {}): object => ({
  id,
  entityId: id,
  entityType: 'opportunity',
  name: id,
  record: { id, name: id, ...record },
});
const server = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/entity-layout': { ok: true, layout: [{ type: 'account_brief', enabled: true, x: 1, y: 1, w: 12, h: 6 }] },
  '/api/entity-signals': { ok: true },
  '/api/entity/company/co-1': { ok: true, record: { id: 'co-1', companyName: 'Marsvik' } },
  '/api/account/brief': { ok: true, brief },
  '/api/entity-opportunities/co-1': {
    ok: true,
    links: [deal('d1', { stage: 'Proposal', closeDate: '2026-05-01' }), deal('d2'), deal('d3'), deal('d4', { stage: 'Closed Won' })],
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

test('an account’s brief tells of each open deal by itself', async () => {
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(document.querySelectorAll('.account-brief .deal')).toHaveLength(3));
  const own = [...document.querySelectorAll('.account-brief > ul > li')].map(({ textContent }) => textContent);
  expect(own).toEqual(['Ship to Ilwaco', '{"asks":"price"}']);
  const [first, second, third] = [...document.querySelectorAll('.deal')].map((block) => block.textContent.replace(/\s+/g, ' '));
  expect(first).toMatch(/Proposal · close May 1.*Cold chain: no loss in summer.*What changed · 9 milestones.*Mar 9.* · Step 9.*All 9 ▾/);
  expect([second?.includes('milestones'), third?.includes('Nothing in the brief about this deal yet.')]).toEqual([false, true]);
});

test('a fact that is obsolete goes once the user says so', async () => {
  server.answers['/api/account/brief/prune'] = { ok: true };
  document.querySelector<HTMLElement>('.account-brief .prune')!.click();
  expect(document.querySelector('#confirmModal')?.textContent).toContain('Ship to Ilwaco');
  document.querySelector<HTMLElement>('#confirmOkBtn')!.click();
  await vi.waitFor(() => expect(document.querySelector('.toast')?.textContent).toContain('Marked obsolete'));
  expect(server.asked.findLast(({ path }) => path.endsWith('/prune'))?.body).toEqual({ companyId: 'co-1', fact: 'Ship to Ilwaco' });
});

const toast = (): string => document.querySelector('#toasts')?.lastElementChild?.textContent ?? '';
const footer = (): string => document.getElementById('footerStatus')?.textContent ?? '';

test('an update tells what was read and what is left, and a refusal why', async () => {
  const refresh = async (answer: object): Promise<[string, string]> => {
    server.answers['POST /api/account/brief/refresh'] = answer;
    await on._briefRefresh('co-1', false);
    return [toast(), footer()];
  };
  expect(await refresh({ ok: true, brief, folded: 1, remaining: 4 })).toEqual([
    expect.stringContaining('Folded 1 item. 4 more still to read — press Update again.'),
    '✓ Account Brief — Marsvik: updated (1 item folded)',
  ]);
  expect(server.asked.findLast(({ path }) => path.endsWith('/refresh'))?.body).toEqual({
    companyId: 'co-1',
    full: false,
    entityType: 'company',
  });
  expect(await refresh({ ok: true, brief, folded: 0, remaining: 0 })).toEqual([
    expect.stringContaining('nothing new'),
    expect.stringContaining('nothing new'),
  ]);
  expect(await refresh({ ok: true, brief: null })).toEqual([expect.any(String), 'Account Brief: nothing to build from yet.']);
  expect(await refresh({ ok: false, error: 'No AI provider configured' })).toEqual([
    expect.stringContaining('No AI provider configured'),
    '✗ Account Brief: No AI provider configured',
  ]);
});

test('a card that is drawn anew while its brief is read still says so', async () => {
  const reading = Promise.withResolvers<unknown>();
  server.answers['POST /api/account/brief/refresh'] = reading.promise;
  const status = (): string | undefined => document.querySelector('#briefStatus')?.textContent;
  const refreshed = on._briefRefresh('co-1', false);
  await on._zvCardRefresh(['account_brief']);
  expect(status()).toBe('Folding in new intel…');
  reading.resolve({ ok: true, brief, folded: 1, remaining: 2 });
  await refreshed;
  await on._zvCardRefresh(['account_brief']);
  expect(status()).toBe('2 more to read');
});

test('Update that is pressed twice tells once what it did', async () => {
  server.answers['POST /api/account/brief/refresh'] = { ok: true, brief, folded: 7, remaining: 0 };
  await Promise.all([on._briefRefresh('co-1', false), on._briefRefresh('co-1', false)]);
  const told = [...document.querySelectorAll('.toast')].filter(({ textContent }) => textContent.includes('Folded 7 items.'));
  expect(told).toHaveLength(1);
});

test.each([
  [{ running: false, done: 3, total: 3, remaining: 0 }, 'Read 3 items.', '✓ Account Brief — Marsvik: rebuilt — read 3 items'],
  [
    { running: false, done: 1, total: 3, error: 'The AI is out of credit.' },
    'out of credit',
    '✗ Account Brief — Marsvik: The AI is out of credit.',
  ],
  [null, 'started again', expect.stringContaining('started again')],
])('a background job that ended as %j says so', async (job, words, line) => {
  server.answers['POST /api/account/brief/refresh'] = { ok: true, started: true, total: 3 };
  server.answers['/api/account/brief/status'] = { ok: true, job };
  const watching = on._briefRefresh('co-1', true);
  await vi.waitFor(() => expect(footer()).toBe('Account Brief — Marsvik: reading… 0 / 3 items'));
  await watching;
  expect([toast().includes(words), footer()]).toEqual([true, line]);
});

test('a document that no AI has read can be kept out of Work Zones, too', () => {
  const scan = { id: 'd', name: 'Contract.pdf', ext: 'PDF', at: '', digest: null, readable: false, stale: false, hidden: true };
  const drawn = document.createElement('div');
  drawn.innerHTML = String(on._zvDocDigestHtml([scan], false));
  expect(drawn.querySelector<HTMLInputElement>('.tick input')?.checked).toBe(true);
});

test('the documents of an account show in its brief, whatever other account’s brief was left in the window', async () => {
  const file = { id: 'd', name: 'Plan.pdf', ext: 'PDF', at: '', digest: null, readable: true, stale: false, hidden: false };
  server.answers['/api/doc-digest/list'] = { ok: true, ai: true, docs: [file] };
  const left = document.createElement('div');
  left.hidden = true;
  const shown = document.createElement('div');
  document.body.prepend(left, shown);
  left.innerHTML = String(on._zvDocDigestSlot('co-8'));
  shown.innerHTML = String(on._zvDocDigestSlot('co-9'));
  await vi.waitFor(() => expect(shown.textContent).toContain('Plan.pdf'));
  server.answers['/api/doc-digest/build'] = { ok: true, read: 1, left: 0, failed: 0 };
  shown.querySelector<HTMLElement>('#zvDocDgBtn')!.click();
  await vi.waitFor(() => expect(shown.textContent).toContain('1 read'));
  expect(server.asked.findLast(({ path }) => path === '/api/doc-digest/build')?.body).toMatchObject({ companyId: 'co-9' });
  left.remove();
  shown.remove();
});

test('what is read for one record is not told on the card of another; a person has no such card', async () => {
  server.answers['POST /api/account/brief/refresh'] = { ok: true, started: true, total: 3 };
  server.answers['/api/account/brief/status'] = { ok: true, job: { running: false, done: 3, total: 3, remaining: 2 } };
  const status = (): string | undefined => document.querySelector('#briefStatus')?.textContent;
  const watching = on._briefRefresh('co-2', true);
  await vi.waitFor(() => expect(footer()).toContain('0 / 3 items'));
  expect(status()).toBe('');
  await watching;
  expect(status()).toBe('');
  expect(['company', 'contact', 'partner'].map((type) => on._cardFitsType('account_brief', type))).toEqual([true, false, true]);
});

test('the age of a brief is told in words', () => {
  const ago = (ms: number): string => on._briefAgo(new Date(Date.now() - ms).toISOString());
  const hour = 3_600_000;
  expect([ago(-30_000), ago(61 * 60_000), ago(30 * hour), ago(72 * hour), on._briefAgo('soon')]).toEqual([
    'just now',
    '1h ago',
    'yesterday',
    '3d ago',
    '',
  ]);
  expect(String(on._briefStampHtml({ updatedAt: new Date().toISOString() }))).not.toContain('·');
});

test.each([
  ['Budget: set in May [email]', 'Budget:', ' set in May'],
  ['https://marsvik.example', '', 'https://marsvik.example'],
  [': odd', '', ': odd'],
  ['Wants calls before 10:30 only', '', 'Wants calls before 10:30 only'],
  [`${'x'.repeat(61)}: late`, '', `${'x'.repeat(61)}: late`],
])('“%s” leads with “%s”', (text, lead, rest) => expect(readFact(text)).toEqual({ lead, rest }));

test.each<[Provenance, string]>([
  [{ legacy: true }, 'From before facts were dated'],
  [{}, 'From a source'],
  [
    { src: [{ k: 'note' }, { k: 'email' }, { k: 'note' }], at: '2026-03-01T10:00', by: ['Elin', 'Idris'], shared: true },
    'From note, email, 2026-03-01, by Elin, Idris (shared by a teammate)',
  ],
])('%j reads: %s', (from, text) => expect(sourceOf(from)).toBe(text));
