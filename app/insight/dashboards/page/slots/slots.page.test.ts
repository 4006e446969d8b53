import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { SlotMap } from '../../shared/slots.ts';

let held: SlotMap = {};
openFrame();
const { asked, answers } = serve({
  '/api/config': {},
  'GET /api/dashboard/slots': () => ({ ok: true, slots: structuredClone(held), absent: ['bills'] }),
  'POST /api/dashboard/slots': ({ slots }: { slots: SlotMap }) => ({ ok: true, slots: (held = { ...held, ...slots }) }),
  '/api/brief/action': { ok: false, error: 'away' },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { updateOf } = await import('./edit.ts');
const { clockText } = await import('./small.ts');
await on.goPanel('summary');
// The home page reads its slots behind its frame, and puts the brief into the first.
await vi.waitFor(() => expect(held).toEqual({ 8: { type: 'brief' } }));
const slot = (index: number): HTMLElement => document.getElementById(`dashSlot${index}`)!;
const saved = (): unknown[] => asked.flatMap(({ path, body }) => (path === '/api/dashboard/slots' && body ? [body] : []));
const note = { type: 'note', text: 'Call' };

beforeEach(() => {
  localStorage.clear();
  asked.length = 0;
});

test('the brief gets the first free slot once, and a full page keeps its widgets', async () => {
  held = { 8: { ...note, title: 'Monday' }, 9: note, 0: note };
  await on._dashLoadSlots();
  expect(saved()).toEqual([{ slots: { 4: { type: 'brief' } } }]);
  await on._dashSlotClear(4);
  await on._dashLoadSlots();
  expect([held[4], slot(4).classList.contains('free'), slot(8).textContent]).toEqual([null, true, expect.stringMatching(/Monday[^]*Call/)]);
});

test('the brief’s widget counts the replies that wait, as its page does', async () => {
  localStorage.setItem('zovira_brief_slot_seeded', '1');
  held = { 1: { type: 'brief' } };
  answers['/api/morning-brief'] = { ok: true, summary: { meetings: 0, today: 0 } };
  answers['/api/reply-triage'] = { ok: true, total: 3, summary: {}, items: [] };
  await on._dashLoadSlots();
  await expect.poll(() => slot(1).textContent).toContain('Replies waiting on you3');
  answers['/api/reply-triage'] = { ok: true, total: 0, summary: {}, items: [] };
  await on._dashLoadSlots();
  await expect.poll(() => slot(1).textContent).toContain('Nothing waits this morning.');
  // Replies that can't be read hide nothing of the rest.
  answers['/api/morning-brief'] = { ok: true, summary: { meetings: 2 } };
  answers['/api/reply-triage'] = { ok: false, error: 'busy' };
  await on._dashLoadSlots();
  await expect.poll(() => slot(1).textContent).toContain('Meetings2');
});

test('a slot that can’t be stored keeps what it held, and only what was changed is sent', async () => {
  localStorage.setItem('zovira_brief_slot_seeded', '1');
  held = { 2: note };
  await on._dashLoadSlots();
  held[3] = { type: 'clock' };
  await on._zvWidgetAddToSlot(5, { label: 'Quote', slot: { kind: 'type', type: 'daily_quote' } });
  await on._zvWidgetAddToSlot(6, { label: 'Clock', slot: { kind: 'type', type: 'clock' } });
  expect(held).toMatchObject({ 2: note, 3: { type: 'clock' }, 5: { type: 'daily_quote' }, 6: { type: 'clock' } });
  const working = answers['POST /api/dashboard/slots'];
  answers['POST /api/dashboard/slots'] = { ok: false, error: 'The disk is full.' };
  await on._dashSlotClear(2);
  answers['POST /api/dashboard/slots'] = working;
  expect(slot(2).textContent).toContain('Call');
});

test('a widget that is added while the slots are being read anew stays, also when the next one is added', async () => {
  localStorage.setItem('zovira_brief_slot_seeded', '1');
  held = { 2: note };
  await on._dashLoadSlots();
  const [read, late] = [answers['GET /api/dashboard/slots'] as () => object, Promise.withResolvers<void>()];
  answers['GET /api/dashboard/slots'] = async () => {
    const then = read();
    await late.promise;
    return then;
  };
  asked.length = 0;
  const reading = on._dashLoadSlots();
  await expect.poll(() => asked.length).toBe(1);
  await on._zvWidgetAddToSlot(5, { label: 'Quote', slot: { kind: 'type', type: 'daily_quote' } });
  answers['GET /api/dashboard/slots'] = read;
  late.resolve();
  await reading;
  await on._zvWidgetAddToSlot(6, { label: 'Clock', slot: { kind: 'type', type: 'clock' } });
  expect(held).toMatchObject({ 2: note, 5: { type: 'daily_quote' }, 6: { type: 'clock' } });
  expect(slot(5).classList.contains('free')).toBe(false);
});

test('an emptied slot gets its note back, or another slot does where it was filled since', async () => {
  held = { 2: note };
  await on._dashLoadSlots();
  const undo = async (): Promise<void> => {
    await on._dashSlotClear(2);
    await on._zvWidgetAddToSlot(2, { label: 'Clock', slot: { kind: 'type', type: 'clock' } });
    document.querySelector<HTMLElement>('#slot-emptied-2 .acts button')!.click();
  };
  await undo();
  await expect.poll(() => held).toMatchObject({ 0: note, 2: { type: 'clock' } });
  for (const index of Array.from({ length: 12 }).keys()) held[index] ||= { type: 'clock' };
  held[2] = note;
  await on._dashLoadSlots();
  await undo();
  await expect.poll(() => document.getElementById('slot-emptied-2')?.textContent).toContain('Every slot is taken');
  expect(held[2]).toEqual({ type: 'clock' });
});

test('a widget whose address was typed without https:// can be changed', async () => {
  held = { 0: { type: 'feed', feedUrl: 'example.com/feed.rss', label: 'Feed' } };
  await on._dashLoadSlots();
  on._dashSlotEdit(0);
  document.querySelector<HTMLInputElement>('#dashSlotEditor [name=caption]')!.value = 'Fish news';
  document.querySelector<HTMLElement>('#dashSlotEditor [type=submit]')!.click();
  await expect.poll(() => held[0]).toMatchObject({ label: 'Fish news', feedUrl: 'example.com/feed.rss' });
});

test('a web page is found by an address as people type it', async () => {
  held = { 0: { type: 'iframe', iframeUrl: 'status.example.com/board' } };
  await on._dashLoadSlots();
  expect(slot(0).querySelector('iframe')?.src).toBe('https://status.example.com/board');
});

test('what another window writes shows in the widgets that tell of it', async () => {
  held = { 0: { type: 'forecast' }, 1: { type: 'stat_tile', query: 'opps_open' }, 2: { type: 'inboxed_today' } };
  answers['/api/slot/forecast'] = { ok: true, value: 500, open: 1 };
  await on._dashLoadSlots();
  asked.length = 0;
  on._zvDataApply(new Set(['opportunity']));
  await expect.poll(() => asked.map(({ path }) => path)).toEqual(expect.arrayContaining(['/api/slot/forecast']));
  expect(asked.filter(({ path }) => /slot-data|inbox\/today/.test(path)).map(({ path }) => path.split('?')[0])).toEqual(['/api/slot-data']);
  held = { 0: { type: 'brief' } };
  answers['/api/morning-brief'] = { ok: true, summary: { today: 6 } };
  await on._dashLoadSlots();
  await expect.poll(() => slot(0).textContent).toContain('Tasks6');
  answers['/api/morning-brief'] = { ok: true, summary: { today: 5 } };
  on._zvDataApply(new Set(['activity']));
  await expect.poll(() => slot(0).textContent).toContain('Tasks5');
});

test('a figure takes its query over a typed value; a note’s caption is its title too', () => {
  const typed = (given: object): Map<string, string> => new Map(Object.entries(given));
  expect(updateOf('stat_tile', typed({ value: '7', query: 'opps_open' }))).toEqual({ query: 'opps_open', value: null });
  expect(updateOf('stat_tile', typed({ value: ' 7 ', query: '' }))).toEqual({ query: null, value: '7' });
  expect(updateOf('note', typed({ caption: ' Plan ', value: ' a\n', textColor: '' }))).toEqual({
    title: 'Plan',
    label: 'Plan',
    text: ' a\n',
    textColor: null,
  });
});

test('the quote of the day is another one each day, and a typed quote takes the place of one from the chat', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 1, 3, 12) });
  onTestFinished(() => void vi.useRealTimers());
  held = { 0: { type: 'daily_quote' }, 1: { type: 'daily_quote', quote: 'Fish first.' } };
  const dayShown = (): unknown => JSON.parse(localStorage.getItem('dash_quote_slot_0') ?? '{}').day;
  await on._dashLoadSlots();
  vi.setSystemTime(new Date(2026, 1, 4, 9));
  expect(dayShown()).toBe('2026-02-03');
  await on._dashLoadSlots();
  expect(dayShown()).toBe('2026-02-04');

  on._dashSlotEdit(1);
  const typed = document.querySelector<HTMLInputElement>('#dashSlotEditor [name=value]')!;
  expect(typed.value).toBe('Fish first.');
  typed.value = 'Salt later.';
  document.querySelector<HTMLElement>('#dashSlotEditor [type=submit]')!.click();
  await expect.poll(() => slot(1).textContent).toContain('Salt later.');
});

test('rates are asked for once, a rise is amber and a missing rate is told', async () => {
  answers['/api/rates'] = { ok: true, rates: { asOf: '2026-02-05', thirty: { rate: 6.85, prev: 6.89 }, arm5: { apr: 6.1, aprPrev: 6 } } };
  const [rates] = await Promise.all([on._ratesGet(), on._ratesGet(), on._ratesGet()]);
  await on._ratesGet();
  expect(asked.filter(({ path }) => path === '/api/rates')).toHaveLength(1);
  expect(on._ratesHtml(rates).text).toMatch(/done">▼0\.04[^]*n\/a[^]*soon">▲0\.10/);
  expect(on._ratesArrow(6.0005, 6).text).toContain('—');
});

test('a dismissal that the server does not take mutes the person here', async () => {
  await on._zvSuggestDismiss('lead', 'Lead-1', 'Dana');
  expect(JSON.parse(localStorage.getItem('zvSuggestDismissed')!)).toHaveProperty('lead:Lead-1');
  expect(document.getElementById('toasts')?.textContent).toContain('Muted here only');
});

test('midnight and noon are twelve, and the catalogue leaves out what has no source', () => {
  expect([clockText(new Date(2026, 1, 3, 0, 5, 9)), clockText(new Date(2026, 1, 3, 13, 5, 9))]).toEqual(['12:05:09 AM', '01:05:09 PM']);
  expect(on._zvWidgetCatalog().some((entry) => entry.slot?.type === 'bills')).toBe(false);
});
