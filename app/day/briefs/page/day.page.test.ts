import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { workdays } from '#ai/agents/shared/days.ts';
import { headerSubject, emlName } from './drafts/eml.ts';

const engagement = { opens: 3, clicks: 1, replies: 0, sends: 4, lastOut: '', lastSubject: '', interest: 12 };
const hot = [
  { type: 'contact', id: 'p1', name: 'Dana <b>Cole</b>', company: 'Marsvik', why: 'Clicked', ...engagement },
  { type: 'contact', id: 'p2', name: 'Ben', company: '', why: 'Opened', ...engagement },
];
const task = {
  id: 't1',
  subject: 'Call',
  activityType: 'call',
  detail: '',
  who: '',
  linkedType: '',
  linkedId: '',
  linkedName: 'Dana',
  company: '',
  linkedVia: '',
  dueDate: '2026-03-01',
  overdue: true,
  meetingTime: '',
};
const draft = {
  type: 'draft',
  id: 'd1',
  contactId: 'p1',
  name: 'Dana',
  company: '',
  to: 'dana@x.example',
  subject: 'Hello',
  snippet: 'Hi',
  at: '',
};
const stalling = [{ id: 'o1', name: 'Truck sensors', companyId: 'c1', stage: 'Proposal', stalling: true, why: 'nothing for 20 days' }];
const brief = () => ({
  ok: true,
  summary: { hot: 2, today: 1 },
  meetings: [],
  today: [task],
  hot: structuredClone(hot),
  stalling,
  closing: [],
  bizIdeas: [],
  drafts: [draft],
  linkedin: [],
});
const quota = {
  won: 130,
  amount: 100,
  pct: 130,
  gap: 0,
  daysLeft: 1,
  perDayNeeded: 0,
  period: 'quarter',
  salary: 0,
  otc: 0,
  projectedPay: 0,
};
const closing = [-3, 0, 7].map((days) => ({
  id: `c${days}`,
  name: `Deal ${days}`,
  company: '',
  companyId: '',
  amount: 0,
  stage: 'Proposal',
  closeDate: '',
  days,
}));

openFrame();
const server = serve({
  '/api/config': {},
  '/api/morning-brief': brief,
  '/api/reply-triage': { ok: true, total: 0, summary: {}, items: [] },
  '/api/brief/extras': { ok: true, quota, closing, coverage: [] },
  '/api/brief/dismissals': { ok: true, dismissals: [] },
  '/api/room/list': { ok: true, rooms: [] },
  '/api/brief/draft': {
    ok: true,
    draft: { id: 'd1', to: 'dana@x.example', name: 'Dana', subject: 'Hello', bodyText: 'Hi Dana', extracted: true },
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
vi.stubGlobal('_qvlWaitingInto', vi.fn());

const body = (): string => document.getElementById('briefBody')!.textContent.replace(/\s+/g, ' ');
const press = (selector: string): void => document.querySelector<HTMLElement>(selector)!.click();
const sent = (path: string): unknown[] => server.asked.filter((one) => one.path === path && one.body !== undefined).map((one) => one.body);
const toast = (): string => document.querySelector('#toasts')?.lastElementChild?.textContent ?? '';

beforeEach(async () => {
  await on.goPanel('brief');
  server.asked.length = 0;
});

test('the brief shows each part, what was written as it was written, and a target that is met', () => {
  const words = ['Dana <b>Cole</b>', 'Deals that have gone quiet', 'Drafts ready to send', 'quota MET 1 day left', '130%'];
  const dates = ['close date passed 3d ago', 'closes TODAY', 'closes in 7d'];
  expect([...words, ...dates].filter((text) => !body().includes(text))).toEqual([]);
});

test('what a reader asks of the user stays new when the brief tells of their zone', async () => {
  const zone = { title: 'A zone', newCount: 1, unanswered: 0 };
  server.answers['/api/room/list'] = { ok: true, rooms: ['asks', 'reads'].map((id) => ({ id, ...zone })) };
  const acts = [
    { kind: 'request', roomId: 'asks' },
    { kind: 'click', roomId: 'reads' },
  ];
  server.answers['/api/room/inbox'] = { ok: true, items: acts.map((act) => ({ ...act, at: '2026-03-03', isNew: true })) };
  await on._briefRoomsLoad(document.getElementById('briefBody')!);
  expect(sent('/api/room/seen')).toEqual([{ id: 'reads' }]);
  server.answers['/api/room/list'] = { ok: true, rooms: [] };
});

test('a selection counts, and is acted on as a whole', async () => {
  const state = (): unknown[] => [
    document.getElementById('briefCnt_hot')?.textContent,
    document.querySelector<HTMLInputElement>('#briefAll_hot')?.checked,
  ];
  press('[data-zvbsec="hot"] [data-pick]');
  expect(state()).toEqual(['1 selected', false]);
  press('#briefAll_hot');
  expect(state()).toEqual(['2 selected', true]);
  server.answers['POST /api/brief/action'] = { ok: true, done: 2 };
  await on._briefBulk('hot', 'task');
  expect([sent('/api/brief/action'), toast()]).toMatchObject([
    [{ action: 'task', items: [{ type: 'contact', id: 'p1' }, { id: 'p2' }] }],
    expect.stringContaining('2 tasks created'),
  ]);
  await on._briefBulk('hot', 'task');
  expect(toast()).toContain('Select some items first');
});

test('what is ticked, typed and unfolded stays when news arrive', async () => {
  press('[data-zvbsec="hot"] [data-pick]');
  press('.zvStallPanel summary');
  document.querySelector<HTMLInputElement>('.zvStallNext')!.value = 'Send the quote';
  await on._briefRenderPage();
  expect([
    document.getElementById('briefCnt_hot')?.textContent,
    document.querySelector<HTMLInputElement>('[data-zvbsec="hot"] [data-pick]')?.checked,
    document.querySelector('.zvStallPanel')?.hasAttribute('open'),
    document.querySelector<HTMLInputElement>('.zvStallNext')?.value,
  ]).toEqual(['1 selected', true, true, 'Send the quote']);
  press('[data-zvbsec="hot"] [data-pick]');
});

test('whoever wrote and has no account is found in the inbox where their mail waits', async () => {
  const idea = { title: '4 companies wrote that you have no account for', detail: '', count: 4, people: [] };
  server.answers['/api/morning-brief'] = { ...brief(), bizIdeas: [idea] };
  await on._briefRenderPage();
  const shown = vi.fn();
  vi.stubGlobal('_zvInbAAcct', shown);
  press('[data-zvb="biz"] [onclick]');
  expect(shown).toHaveBeenCalledWith('__unmatched__');
  server.answers['/api/morning-brief'] = brief;
  await on._briefRenderPage();
});

test('who is behind a suggestion stands right below it', async () => {
  const people = [{ type: 'lead', id: 'l1', name: 'Ida Holm', company: 'Dairy', why: 'no first touch yet' }];
  const ideas = [
    { title: '1 lead never written to', detail: '', count: 1, people },
    { title: '4 companies wrote that you have no account for', detail: '', count: 4, people: [] },
  ];
  server.answers['/api/morning-brief'] = { ...brief(), bizIdeas: ideas };
  await on._briefRenderPage();
  press('[data-idea="0"] [onclick]');
  expect(document.querySelector('[data-idea="0"] + #briefBizPeople')?.textContent).toContain('Ida Holm');
  press('[data-idea="0"] [onclick]');
  server.answers['/api/morning-brief'] = brief;
  await on._briefRenderPage();
});

test('a refused tick comes back, and a task that is done leaves the empty note', async () => {
  server.answers['POST /api/activities'] = { ok: false, error: 'The disk is full.' };
  const box = document.querySelector<HTMLInputElement>('#btd_t1 input')!;
  box.checked = true;
  await on._briefTodayDone('t1', box);
  expect([box.checked, toast()]).toEqual([false, expect.stringContaining('The disk is full.')]);
  server.answers['POST /api/activities'] = { ok: true };
  await on._briefTodayDone('t1', box);
  await vi.waitFor(() => expect(document.getElementById('briefTodayEmpty')?.hidden).toBe(false));
});

test('a late task goes to the next working day unless another is chosen; a refused day keeps its window open', async () => {
  on._briefTaskOpen('t1');
  expect(document.querySelector<HTMLInputElement>('#briefTaskDue')?.value).toBe(workdays(1));
  server.answers['POST /api/activities'] = { ok: false, error: 'It was deleted.' };
  await on._briefTaskResched('t1', document.createElement('button'));
  expect([toast().includes('It was deleted.'), Boolean(document.querySelector('#briefTaskModal[open]'))]).toEqual([true, true]);
  on._briefTaskClose();
});

test('the drafts overnight are switched off without a change of their time, however late the settings come', async () => {
  const late = Promise.withResolvers<object>();
  Object.assign(server.answers, { 'GET /api/config': () => late.promise, 'POST /api/config': { ok: true } });
  const opening = on._briefSettingsOpen();
  const box = (): HTMLInputElement | null => document.querySelector('#briefAutoDraftChk');
  // Whoever is quick presses what stands there.
  box()?.click();
  late.resolve({ briefTime: '06:30' });
  await opening;
  if (box()?.checked) box()?.click();
  await vi.waitFor(() => expect(sent('/api/config')).not.toEqual([]));
  expect(sent('/api/config')).toEqual([{ briefAutoDraft: false }]);
  box()?.closest('dialog')?.close();
});

test('guidance for new drafts that was typed and not saved is asked about, and only then', async () => {
  Object.assign(server.answers, { 'GET /api/config': { followupGuidance: 'Short.' }, 'POST /api/config': { ok: true } });
  const escape = (): boolean =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  await on._briefSettingsOpen();
  const text = document.querySelector<HTMLTextAreaElement>('#briefGuidanceText')!;
  expect([text.value, escape()]).toEqual(['Short.', true]);
  text.value = 'Short. Offer a call on Thursdays.';
  expect([escape(), document.querySelector('#confirmTitle')?.textContent]).toEqual([false, 'Discard what you typed?']);
  document.querySelector<HTMLDialogElement>('#confirmModal')?.close();
  await on._briefSaveGuidance();
  expect(escape()).toBe(true);
  text.closest('dialog')?.close();
});

test('a new day for a task that was done takes it up again', async () => {
  const done = { ...task, id: 't9', status: 'done' };
  Object.assign(server.answers, { '/api/entity/activity/t9': { ok: true, record: done }, 'POST /api/activities': { ok: true } });
  await on._briefTaskOpenAny('t9');
  const before = sent('/api/activities').length;
  document.querySelector<HTMLButtonElement>('#briefTaskModal .primary')!.click();
  await vi.waitFor(() => expect(document.querySelector('#briefTaskModal[open]')).toBeNull());
  expect(sent('/api/activities').slice(before)).toMatchObject([
    { action: 'reopen' },
    { action: 'update', updates: { dueDate: '2026-03-01' } },
  ]);
});

test('a task names the person that it is about, and leads to the pages in its notes', async () => {
  const record = { ...task, id: 't8', entityType: 'contact', entityId: 'ivy', entityName: '', notes: 'Hi Ivy\nhttps://links.example/ivy' };
  const ivy = { id: 'ivy', firstName: 'Ivy', lastName: 'Ford' };
  Object.assign(server.answers, {
    '/api/entity/activity/t8': { ok: true, record },
    '/api/entity/contact/ivy': { ok: true, record: ivy },
  });
  await on._briefTaskOpenAny('t8');
  const shown = document.querySelector('#briefTaskModal')!;
  expect(shown.textContent).toContain('Ivy Ford');
  expect(shown.querySelector('a')?.href).toBe('https://links.example/ivy');
  on._briefTaskClose();
});

test('a draft is sent by the second press, as edited; after a refused save nothing is sent and the text stays', async () => {
  await on._briefPreviewDraft('d1');
  const text = (): HTMLTextAreaElement => document.querySelector('#briefDraftBody')!;
  const button = document.querySelector<HTMLButtonElement>('#briefDraftModal .primary')!;
  server.answers['POST /api/brief/draft'] = { ok: true };
  await on._briefDraftSave('d1');
  expect(sent('/api/brief/draft')).toEqual([{ id: 'd1', subject: 'Hello', before: { subject: 'Hello', body: 'Hi Dana' } }]);

  text().value = 'Hi Dana, Thursday?';
  text().dispatchEvent(new Event('input'));
  server.answers['POST /api/brief/draft'] = { ok: false, error: 'The disk is full.' };
  await on._briefDraftSaveSend('d1', button);
  expect([button.textContent, sent('/api/brief/send-draft')]).toEqual(['Click again to send', []]);
  await on._briefDraftSaveSend('d1', button);
  expect([toast().includes('The disk is full.'), sent('/api/brief/send-draft'), text().value]).toEqual([true, [], 'Hi Dana, Thursday?']);
  on._briefDraftClose();
  await on._briefPreviewDraft('d1');
  expect(text().value).toBe('Hi Dana, Thursday?');

  server.answers['POST /api/brief/draft'] = { ok: true };
  server.answers['POST /api/brief/send-draft'] = { ok: true };
  const again = document.querySelector<HTMLButtonElement>('#briefDraftModal .primary')!;
  await on._briefDraftSaveSend('d1', again);
  await on._briefDraftSaveSend('d1', again);
  expect([sent('/api/brief/draft').at(-1), sent('/api/brief/send-draft')]).toEqual([
    { id: 'd1', subject: 'Hello', body: 'Hi Dana, Thursday?', before: { subject: 'Hello', body: 'Hi Dana' } },
    [{ id: 'd1' }],
  ]);
});

test('a draft that is written after the user went on to another page is told of, and opens there on a press', async () => {
  const review = on._briefPreviewLater();
  await review('d1');
  const isOpen = (): boolean => document.querySelector('#briefDraftModal[open]') !== null;
  expect(isOpen()).toBe(true);
  on._briefDraftClose();
  on._navTrack({ kind: 'entity', type: 'company', id: 'c9' });
  await review('d1');
  expect([isOpen(), toast()]).toEqual([false, expect.stringContaining('The draft is written')]);
});

test('a new draft takes the place of the old, and stands below what was typed while it was written', async () => {
  await on._briefPreviewDraft('d1');
  const text = (): HTMLTextAreaElement => document.querySelector('#briefDraftBody')!;
  const button = document.createElement('button');
  server.answers['POST /api/brief/regenerate'] = { ok: true, draft: { subject: 'Hello', body: 'A new take' } };
  await on._briefRegenDraft('d1', button);
  expect(text().value).toBe('A new take');
  const writing = on._briefRegenDraft('d1', button);
  text().value = 'My own words';
  await writing;
  expect(sent('/api/brief/regenerate').at(-1)).toMatchObject({ id: 'd1', body: 'A new take' });
  expect([text().value, document.getElementById('briefVariantsPane')?.textContent]).toEqual([
    'My own words',
    expect.stringContaining('A new take'),
  ]);
  on._briefVariantUse(0);
  expect(text().value).toBe('A new take');
  on._briefDraftClose();
});

test('a stalling deal gets a next step with its task, or is lost with a reason', async () => {
  const button = document.createElement('button');
  await on._zvStallSaveLost('o1', button);
  expect([toast(), sent('/api/opportunities')]).toEqual([expect.stringContaining('Pick or type a reason'), []]);
  server.answers['POST /api/opportunities'] = { ok: true };
  server.answers['POST /api/activities'] = { ok: true };
  document.querySelector<HTMLInputElement>('.zvStallNext')!.value = ' Send the quote ';
  // What Enter in the field presses.
  press('.zvStallPanel form [type="submit"]');
  await vi.waitFor(() => expect(sent('/api/activities')).toHaveLength(1));
  expect([sent('/api/opportunities'), sent('/api/activities')]).toMatchObject([
    [{ oppId: 'o1', updates: { nextStep: 'Send the quote' } }],
    [{ activity: { subject: 'Next step: Send the quote (Truck sensors)', companyId: 'c1', opportunityId: 'o1' } }],
  ]);
  await vi.waitFor(() => expect(document.querySelector('.zvStallCard')).toBeNull());
});

test('a quiet deal is pushed out by a quarter, or its most senior person written to', async () => {
  const button = document.createElement('button');
  const compose = vi.fn();
  vi.stubGlobal('_mailCompose', compose);
  const people = [
    { email: 'ann@x.example', jobTitle: 'Assistant' },
    { email: 'bo@x.example', jobTitle: 'CFO', optOut: true },
    { email: 'cy@x.example', jobTitle: 'Head of IT' },
  ];
  server.answers['/api/company-contacts'] = { ok: true, links: people.map((one, at) => ({ record: { id: `p${at}`, ...one } })) };
  await on._zvStallWrite('o1', button);
  expect(compose).toHaveBeenCalledWith({ mode: 'new', to: 'cy@x.example', companyId: 'c1' });
  server.answers['POST /api/opportunities'] = { ok: true };
  await on._zvStallPushOut('o1', button);
  expect(sent('/api/opportunities')).toMatchObject([
    { oppId: 'o1', updates: { closeDate: expect.stringMatching(/-(?:03-31|06-30|09-30|12-31)$/) } },
  ]);
});

test('the way back from a record names the page of the day', async () => {
  vi.stubGlobal('_openEntityPage', vi.fn());
  const label = (hour: number): string | undefined => {
    vi.useFakeTimers({ now: new Date(2026, 2, 3, hour, hour === 11 ? 59 : 0), toFake: ['Date'] });
    on._briefGo('contact', 'p1');
    vi.useRealTimers();
    return on._pendingNavOrigin?.label;
  };
  expect([label(11), label(12)]).toEqual(['Morning Focus', 'Mid-Day Reset']);
  on._pendingNavOrigin = null;
});

test.each([
  [20_000, '1m ago'],
  [(23 * 60 + 40) * 60_000, '24h ago'],
  [(30 * 24 + 10) * 3_600_000, '30d ago'],
])('a reply from %d ms ago reads %s', (age, words) => expect(on._triageDateFmt(new Date(Date.now() - age).toISOString())).toBe(words));

test('a day is rated by what was done, and its line stays all day', () => {
  const rate = (tasksDone: number, emailsSent = 0): string => on._wrapRating({ tasksDone, emailsSent }).band;
  expect([rate(0), rate(2, 1), rate(3, 1), rate(8)]).toEqual(['zero', 'low', 'mid', 'high']);
  const line = (hour: number): string => on._wrapRating({ tasksDone: 8 }, new Date(2026, 2, 3, hour)).line;
  expect(line(1)).toBe(line(23));
});

test('a hand-over file has a subject that mail programs read, and a plain name', () => {
  expect([headerSubject('Hello'), headerSubject('Café')]).toEqual(['Hello', '=?UTF-8?B?Q2Fmw6k=?=']);
  expect([emlName("Dana O'Cole"), emlName('Ünö'), emlName('')]).toEqual([
    'Dana_OCole_followup.eml',
    'Ünö_followup.eml',
    'followup_followup.eml',
  ]);
});

test('what was due yesterday is late at the end of the day', () => {
  const yesterday = new Date();
  yesterday.setDate(yesterday.getDate() - 1);
  const lists = { done: [], ahead: [], zones: [], dealsMoved: [], open: [{ ...task, dueDate: yesterday.toLocaleDateString('sv') }] };
  const counts = { tasksDone: 0, tasksOpen: 1, tasksAhead: 0, emailsSent: 0, replies: 0 };
  const { text } = on._wrapHtml({ ok: true, suggestions: { draftsReady: 0, hot: 0 }, ...counts, ...lists } as never);
  expect(text).toMatch(/late[^>]*>Yesterday/);
});
