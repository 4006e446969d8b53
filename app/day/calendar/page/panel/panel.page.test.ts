import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const iso = (day: number, time: string): string => new Date(`2025-12-${day}T${time}`).toISOString();
const activities = [
  { id: 'fair', subject: 'Fair', meetingStart: iso(15, '09:00'), meetingEnd: iso(15, '10:30'), endDate: '2025-12-18' },
  ...['a', 'b', 'c'].map((id) => ({ id, subject: id, dueDate: '2025-12-15', status: id === 'c' ? 'done' : 'open' })),
  { id: 'eve', subject: 'Wrap', dueDate: '2025-12-24', status: 'open' },
];
const work = { id: 'f1', name: 'Work', color: '#0ea5e9', error: '' };
const holiday = {
  title: 'Holiday',
  start: '2025-12-24T00:00:00.000Z',
  end: '2025-12-26T00:00:00.000Z',
  allDay: true,
  feedId: 'f1',
  calName: 'Work',
};

const texts = (selector: string): string[] => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent.trim());
const chips = (day: number): string[] => texts(`[data-day="2025-12-${day}"] :is(.cal-chip, .cal-more)`);
const control = (selector: string): HTMLInputElement => document.querySelector<HTMLInputElement>(selector)!;
const sent = (): unknown[] => asked.flatMap(({ path, body }) => (path === '/api/activities' && body ? [body] : []));

beforeEach(async () => {
  for (const old of document.querySelectorAll('.toast')) old.remove();
  for (const old of document.querySelectorAll('dialog')) old.close();
  Object.assign(answers, {
    'GET /api/activities': { ok: true, activities },
    'POST /api/activities': { ok: true },
    'GET /api/calendar/feeds': { ok: true, feeds: [work], events: [holiday] },
  });
  Object.assign(on._actState, { view: 'month', cursor: new Date(2025, 11, 15), hidden: new Set(), openOnly: false });
  await showPanel('activities');
  asked.length = 0;
});

test('a month shows runs of days, three chips a day, and what the filters leave', () => {
  expect([15, 16, 18, 23].map(chips)).toEqual([['a', 'b', 'c', '+1 more'], ['… cont.'], ['… ends'], []]);
  // Its later days don't repeat the name.
  expect([24, 25, 26].map(chips)).toEqual([['Holiday', 'Wrap'], ['… ends'], []]);
  on._actToggleOpenOnly();
  on._actToggleSource('f1');
  expect([chips(15), chips(24), texts('#actLegend .num')]).toEqual([['a', 'b', '9:00 AM Fair'], ['Wrap'], ['4 events']]);
  control('[data-day="2025-12-17"] .cal-chip').click();
  expect(texts('dialog[open] h2')).toEqual(['Fair']);
  control('[data-day="2025-12-17"]').click();
  expect(control('dialog[open]').textContent).toMatch(/Wednesday, December 17.*Fair\s+All day/s);
  document.querySelector<HTMLDialogElement>('dialog[open]')?.close();
  control('[data-day="2025-12-31"] .cal-date').focus();
  const press = (key: string): unknown => document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  for (const key of ['ArrowRight', 'ArrowDown', 'ArrowDown']) press(key);
  expect([document.activeElement?.ariaLabel, texts('#actPeriodLabel')]).toEqual(['Thursday, January 15', ['January 2026']]);
  Object.assign(on._actState, { view: 'week', cursor: new Date(2025, 11, 30) });
  on._actRenderWeek();
  expect(texts('#actPeriodLabel')).toEqual(['Dec 28, 2025 – Jan 3, 2026']);
});

test('activities that could not be read are not counted as none, and the month keeps its name', async () => {
  answers['GET /api/activities'] = { ok: false, error: 'The database is locked.' };
  on._actStep(1);
  await vi.waitFor(() => expect(control('#actCalGrid').textContent).toContain('The database is locked.'));
  expect([texts('#actLegend .num'), texts('#actPeriodLabel')]).toEqual([[], ['January 2026']]);
});

test('synced calendars that could not be read keep their events, and are not called none', async () => {
  answers['GET /api/calendar/feeds'] = { ok: false, error: 'The database is locked.' };
  await on.loadActivitiesPanel();
  expect([control('#actLegend').textContent, chips(24)]).toEqual([
    expect.stringMatching(/Work.*Your calendars could not be read/),
    ['Holiday', 'Wrap'],
  ]);
  on._actState.feeds = [];
  on._actOpenFeeds();
  expect(control('dialog[open]').textContent).not.toContain('No calendar is synced yet');
});

test('while a slow calendar is read the others stay, and the page says so', async () => {
  const read = Promise.withResolvers<unknown>();
  const all = answers['GET /api/calendar/feeds'];
  answers['GET /api/calendar/feeds'] = () => read.promise;
  const loading = on.loadActivitiesPanel();
  await vi.waitFor(() => expect(control('#actLegend').textContent).toContain('Reading your calendars…'));
  expect(chips(24)).toEqual(['Holiday', 'Wrap']);
  read.resolve(all);
  await loading;
  expect(control('#actLegend').textContent).not.toContain('Reading');
});

test('the calendars that answer show before one that does not', async () => {
  const last = Promise.withResolvers<unknown>();
  const all = answers['GET /api/calendar/feeds'] as { feeds: object[]; events: object[] };
  const isFirst = (): boolean => asked.filter(({ path }) => path.startsWith('/api/calendar/feeds')).length === 1;
  answers['GET /api/calendar/feeds'] = () => (isFirst() ? { ...all, feeds: [{ ...work, isReading: true }] } : last.promise);
  const loading = on.loadActivitiesPanel();
  await vi.waitFor(() => expect(isFirst()).toBe(false));
  expect([control('#actLegend').textContent, chips(24)]).toEqual([expect.stringContaining('Reading your calendars…'), ['Holiday', 'Wrap']]);
  last.resolve({ ...all, events: [] });
  await loading;
  expect([control('#actLegend').textContent, chips(24)]).toEqual([expect.not.stringContaining('Reading'), ['Wrap']]);
});

test('a meeting that several calendars hold stands once, and what ends on a later day says when', async () => {
  const call = { title: 'Forecast', start: iso(16, '10:00'), end: iso(16, '10:30'), allDay: false, uid: 'forecast' };
  const night = { title: 'Night move', start: iso(16, '22:00'), end: iso(17, '06:00'), allDay: false, feedId: 'f1' };
  // Two who are busy from the same hour may have different meetings.
  const busy = { ...call, title: 'Busy', uid: '', start: iso(16, '11:00') };
  const events = [
    { ...call, feedId: 'f1' },
    { ...call, feedId: 'home' },
    { ...busy, end: iso(16, '12:00'), feedId: 'f1' },
    { ...busy, end: iso(16, '13:00'), feedId: 'home' },
    night,
  ];
  answers['GET /api/calendar/feeds'] = { ok: true, feeds: [work, { ...work, id: 'home', name: 'Home' }], events };
  await on.loadActivitiesPanel();
  on._actDayClick('2025-12-16');
  expect(texts('#actDayRows .two > :first-child')).toEqual(['Fair', 'Forecast', 'Busy', 'Busy', 'Night move']);
  on._actToggleSource('f1');
  expect(texts('#actDayRows .two > :first-child')).toEqual(['Fair', 'Forecast', 'Busy']);
  on._actToggleSource('f1');
  on._actDayClick('2025-12-17');
  expect(control('#actDayRows').textContent).toMatch(/Night move\s+Until 6:00/);
});

test('the window of a day that stands open follows what comes onto the calendar', async () => {
  on._actDayClick('2025-12-24');
  const whose = { contactId: 'dana', _contactName: 'Dana', _companyName: 'Marsvik', _companyId: 'c1' };
  const visit = { id: 'visit', subject: 'Visit', dueDate: '2025-12-24', status: 'open', ...whose };
  answers['GET /api/activities'] = { ok: true, activities: [visit, ...activities] };
  await on.loadActivitiesPanel();
  const rows = [...document.querySelectorAll<HTMLElement>('dialog[open] .li button, dialog[open] button.li')];
  expect(rows.map(({ textContent }) => textContent.trim().split(/\s/)[0])).toEqual(['Holiday', 'Visit', 'Wrap']);
  rows[2]?.click();
  expect(texts('dialog[open] h2')).toEqual(['Wrap']);

  // Whoever sees a visit there gets to the customer.
  on._actEventClick(on._actState.events.findIndex(({ title }) => title === 'Visit'));
  const opened = vi.spyOn(on, '_openEntityPage').mockResolvedValue();
  for (const link of document.querySelectorAll<HTMLElement>('dialog[open] button.link')) link.click();
  expect(opened.mock.calls).toEqual([
    ['contact', 'dana'],
    ['company', 'c1'],
  ]);
});

test('a calendar that was left at today shows the new day, and one that was left elsewhere stays there', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 11, 31, 12) });
  const openedOn = async (day: number): Promise<string[]> => {
    vi.setSystemTime(new Date(2026, 0, day, 9));
    await showPanel('activities');
    return texts('#actPeriodLabel');
  };
  await showPanel('activities');
  on._actToday();
  expect(await openedOn(1)).toEqual(['January 2026']);
  on._actStep(-1);
  expect(await openedOn(2)).toEqual(['December 2025']);
  vi.useRealTimers();
});

test('an edited meeting keeps its time and its length, and those who were mailed its invitation can be told', async () => {
  const guests = { inviteSequence: 0, attendees: [{ email: 'dana@marsvik.example' }], meetingStart: '2999-12-16T09:00:00.000Z' };
  answers['POST /api/activities'] = { ok: true, activity: { id: 'fair', ...guests } };
  await on._actEditTask('fair');
  control('#actEditDue').value = '2025-12-16';
  await on._actEditTaskSave('fair');
  expect(sent()).toMatchObject([{ updates: { meetingStart: iso(16, '09:00'), meetingEnd: iso(16, '10:30'), meetingTime: '09:00' } }]);
  expect(texts('.toast').join()).toMatch(/1 guest still has the old time.*Send the new time/s);
});

test('a meeting that was moved since the calendar was read is edited as it stands now', async () => {
  answers['/api/entity/activity/fair'] = {
    ok: true,
    record: { ...activities[0], meetingStart: iso(15, '14:00'), meetingEnd: iso(15, '15:00') },
  };
  answers['POST /api/activities'] = { ok: true, activity: { id: 'fair' } };
  await on._actEditTask('fair');
  expect(control('#actEditTime').value).toBe('14:00');
  control('#actEditDue').value = '2025-12-17';
  await on._actEditTaskSave('fair');
  expect(sent()).toMatchObject([{ updates: { meetingStart: iso(17, '14:00'), meetingEnd: iso(17, '15:00') } }]);
  delete answers['/api/entity/activity/fair'];
});

test('a new task is for whoever was picked; a refused one stays in its form', async () => {
  answers['/api/entity-search'] = { ok: true, results: [{ id: 'co', entityType: 'company', name: 'Marsvik' }] };
  on._actAddTask('2025-12-20');
  control('#actTaskFor').value = 'ma';
  await on._actAddTaskSave();
  expect(sent()).toEqual([]);
  on._actTaskForSearch('ma');
  await vi.waitFor(() => control('#actTaskForList button').click());
  on._actTaskForPick('contact', 'dana', 'Dana');
  control('#actTaskTime').value = '09:45';
  control('#actTaskEnd').value = '2025-12-19';
  answers['POST /api/activities'] = { ok: false, error: 'The disk is full.' };
  await on._actAddTaskSave();
  answers['POST /api/activities'] = { ok: true };
  await on._actAddTaskSave();
  expect(sent()[1]).toMatchObject({ activity: { companyId: 'co', contactId: 'dana', status: 'open', meetingEnd: iso(20, '10:15') } });
  expect(sent()[1]).not.toHaveProperty('activity.endDate');
  expect(on._actTaskCtx).toEqual({});

  // Without another day a task is for today; whoever takes that away tells of something that is done.
  on._actAddTask();
  const before = sent().length;
  await on._actAddTaskSave();
  expect([control('#actTaskDue').value, sent().length]).toEqual([localDay(new Date()), before]);
  control('#actTaskDue').value = '';
  control('#actTaskSubj').value = 'Rang them';
  await on._actAddTaskSave();
  expect(texts('.toast').join()).toContain('It has no day, so it counts as done.');

  answers['POST /api/activities'] = { ok: true, activity: { id: 'fair', subject: 'Cold chain fair' }, foldedInto: 'fair' };
  on._actAddTask();
  control('#actTaskSubj').value = 'They want the quote';
  await on._actAddTaskSave();
  expect(texts('.toast').join()).toContain('Your note is on “Cold chain fair”');
});

test('deleting several says how many failed', async () => {
  on._actSetView('list');
  for (const id of ['a', 'b', 'c']) control(`[data-actsel=${id}]`).click();
  expect(texts('#actSelN')).toEqual(['3 selected']);
  answers['POST /api/activities'] = ({ activityId }: { activityId: string }) => ({ ok: activityId !== 'b', error: 'Locked.' });
  const deleting = on._actDeleteSelected();
  await vi.waitFor(() => control('#confirmModal [value=ok]').click());
  await deleting;
  expect(texts('.toast-title')).toContain('2 deleted, 1 failed');
});

test('a refused calendar leaves its window ready for another try', async () => {
  answers['POST /api/calendar/feeds'] = { ok: false, error: 'HTTP 404' };
  on._actOpenFeeds();
  control('#actFeedUrl').value = 'https://cal.example/a.ics';
  await on._actFeedAdd();
  expect(control('dialog[open] #actFeedAddBtn')).toMatchObject({ disabled: false, textContent: 'Add calendar' });
  expect(texts('.toast-title')).toContain('Could not add');
});
