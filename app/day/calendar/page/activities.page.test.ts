import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import type { CardContext } from '#core/page/sections.ts';
import { dueLabel } from '../shared/due.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { drawActivities } = await import('./activities/card.ts');
const { addActivityType, openActivityTypes } = await import('./activities/types-card.ts');

const dayIn = (days: number): string => localDay(new Date(inDays(days)));
const iso = (day: string, time: string): string => new Date(`${day}T${time}`).toISOString();
const meeting = {
  id: 'a2',
  activityType: 'meeting',
  subject: 'Demo',
  status: 'open',
  dueDate: dayIn(0),
  meetingTime: '14:00',
  meetingStart: iso(dayIn(0), '14:00'),
  meetingEnd: iso(dayIn(0), '14:45'),
};
const activities = [
  { id: 'a1', activityType: 'call', subject: 'Renewal', status: 'open', dueDate: dayIn(-2) },
  meeting,
  { id: 'a3', subject: 'Quote', status: 'done', date: '2025-01-01' },
  { id: 'a4', subject: 'Offer', status: 'in progress', dueDate: dayIn(2) },
];

const card = (): HTMLElement => document.querySelector<HTMLElement>('.card[data-edkey=activities]')!;
const field = (id: string): HTMLInputElement => document.querySelector<HTMLInputElement>(`#${id}`)!;
const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
const press = (label: string, within: ParentNode = card()): void =>
  [...within.querySelectorAll('button')].find((one) => one.textContent.trim() === label)?.click();
const sent = (): unknown[] => asked.flatMap(({ path, body }) => (path === '/api/activities' && body ? [body] : []));

beforeEach(async () => {
  for (const old of document.querySelectorAll('.toast, dialog')) old.remove();
  Object.assign(answers, {
    '/api/entity-layout': { ok: true, layout: [{ type: 'activities', enabled: true, x: 1, y: 1, w: 12, h: 6 }] },
    '/api/entity-signals': { ok: true },
    '/api/entity/company/co-1': { ok: true, record: { id: 'co-1', companyName: 'Marsvik' } },
    '/api/company-contacts': {
      ok: true,
      links: [
        { entityId: 'c1', name: 'Dana', record: { id: 'c1', email: 'dana@marsvik.example' } },
        { entityId: 'c2', name: 'Tomas W', record: { id: 'c2' } },
      ],
    },
    'GET /api/activities': { ok: true, activities },
    'POST /api/activities': (body: { activity?: object; updates?: object }) => ({
      ok: true,
      activity: { id: 'a2', ...body.activity, ...body.updates },
    }),
  });
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(card()?.textContent).toContain('Renewal'));
  card().querySelector<HTMLElement>('header [title^=Add]')?.click();
  asked.length = 0;
});

test('what is due is told from today', () => {
  const now = new Date(2026, 2, 30, 23);
  const days = ['2026-03-30T08:00', '2026-03-31', '2026-03-29', '2026-03-28', '2026-04-09', '', undefined];
  expect(days.map((day) => dueLabel(day, now))).toEqual(['Today', 'Tomorrow', 'Yesterday', '2d overdue', 'in 10d', '', '']);
  expect([...card().querySelectorAll('h3, .older > summary')].map(({ textContent }) => textContent)).toEqual([
    'Overdue (1)',
    'Today (1)',
    'Next (1)',
    'Done (1)',
  ]);
});

test('without a due date it is logged as done; a refused one stays in the form', async () => {
  press('Add');
  expect([toasts(), sent()]).toEqual([['Add a description or a due date'], []]);
  field('actNewSubject').value = 'Called Dana';
  for (const name of ['Tomas W', 'Dana']) press(name);
  const answer = answers['POST /api/activities'];
  answers['POST /api/activities'] = { ok: false, error: 'The disk is full.' };
  press('Add');
  await vi.waitFor(() => expect(toasts()).toContain('Could not add the activity'));
  expect(field('actNewSubject').value).toBe('Called Dana');
  answers['POST /api/activities'] = answer;
  press('Add');
  await vi.waitFor(() => expect(sent()).toHaveLength(2));
  expect(sent()[1]).toMatchObject({
    activity: { status: 'done', completedAt: expect.any(String), companyId: 'co-1', contactId: 'c1', contactIds: ['c1', 'c2'] },
  });
});

test('a task, and a meeting with a time, is due today unless its day is taken away: it goes on the list, and is not logged as done', () => {
  const type = (id: string, value: string): void => {
    field(id).value = value;
    field(id).dispatchEvent(new Event('input', { bubbles: true }));
  };
  type('actNewSubject', 'Send the offer');
  expect(field('actNewDue').value).toBe(dayIn(0));
  type('actNewDue', '');
  type('actNewSubject', 'Sent the offer');
  expect(field('actNewDue').value).toBe('');
  type('actNewType', 'meeting');
  type('actNewSubject', 'Walked the hall');
  expect(field('actNewDue').value).toBe('');
  type('actNewTime', '10:00');
  expect(field('actNewDue').value).toBe(dayIn(0));
  press('Cancel');
});

test('a task that somebody began to write stands there when they come back, until it is given up', async () => {
  const comeBack = async (): Promise<void> => {
    await on._openEntityPage('contact', 'c1');
    await on._openEntityPage('company', 'co-1');
    await vi.waitFor(() => expect(card()?.textContent).toContain('Renewal'));
  };
  field('actNewSubject').value = 'Ask who signs';
  field('actNewDue').value = dayIn(3);
  field('actNewDue').dispatchEvent(new Event('input', { bubbles: true }));
  await comeBack();
  expect([field('actNewSubject').value, field('actNewDue').value]).toEqual(['Ask who signs', dayIn(3)]);
  expect(field('actNewSubject').checkVisibility()).toBe(true);
  press('Cancel');
  await comeBack();
  expect(field('actNewSubject').checkVisibility()).toBe(false);
});

test('a meeting’s time is looked up on the calendar and goes with it', async () => {
  const day = dayIn(3);
  const busy = (start: string, end: string, more: object = {}): object => ({
    summary: start,
    start: iso(day, start),
    end: iso(day, end),
    ...more,
  });
  const line = (): string => (field('actCalConflict').hidden ? '' : field('actCalConflict').textContent);
  Object.assign(field('actNewType'), { value: 'meeting' });
  field('actNewDue').value = day;
  field('actNewTime').value = '10:30';
  field('actNewDur').value = '';
  answers['/api/calendar/busy'] = { ok: true, configured: false, events: [], errors: [] };
  await on._actCalConflictCheck();
  expect(line()).toBe('');
  answers['/api/calendar/busy'] = { ok: true, configured: true, events: [], errors: ['Outlook: HTTP 503'] };
  await on._actCalConflictCheck();
  expect(line()).toContain('could not be read');
  answers['/api/calendar/busy'] = { ok: true, configured: false, events: [], errors: [] };
  const booked = { id: 'a9', subject: 'Elin', status: 'open', meetingStart: iso(day, '10:15'), meetingEnd: iso(day, '10:45') };
  answers['GET /api/activities'] = { ok: true, activities: [booked] };
  await on._actCalConflictCheck();
  expect(line()).toBe('⚠ Conflicts with Elin (10:15–10:45)');
  delete answers['GET /api/activities'];
  answers['/api/calendar/busy'] = {
    ok: true,
    configured: true,
    errors: [],
    events: [busy('10:00', '10:30'), busy('11:00', '12:00'), busy('00:00', '23:00', { allDay: true })],
  };
  await on._actCalConflictCheck();
  expect(line()).toBe('✓ No conflicts on your calendar');
  answers['/api/calendar/busy'] = {
    ok: true,
    configured: true,
    errors: [],
    events: [busy('10:00', '11:00'), busy('10:40', '10:50'), busy('10:55', '12:00')],
  };
  await on._actCalConflictCheck();
  expect(line()).toBe('⚠ Conflicts with 10:00 (10:00–11:00), 10:40 (10:40–10:50) +1 more');
  // A task takes no time.
  for (const [type, shown] of [
    ['task', ''],
    ['meeting', '⚠ Conflicts'],
  ] as const) {
    field('actNewType').value = type;
    on._actTypeChanged();
    await vi.waitFor(() => expect(line().slice(0, 11)).toBe(shown));
  }
  press('Add');
  await vi.waitFor(() => expect(sent()).toHaveLength(1));
  expect(sent()[0]).toMatchObject({
    activity: { status: 'open', meetingStart: iso(day, '10:30'), meetingEnd: iso(day, '11:00'), meetingTime: '10:30' },
  });
});

test('an activity of which a history tells opens also where no card lists it', async () => {
  answers['/api/entity/activity/a9'] = { ok: true, record: { id: 'a9', subject: 'Rang Dana' } };
  await on._activityDetailModal('a9');
  expect(field('actEditSubject').value).toBe('Rang Dana');
});

test('"Mark as done" can not be pressed again until the answer is there', async () => {
  answers['POST /api/activities'] = { ok: false, error: 'Locked.' };
  await on._activityDetailModal('a1');
  const settle = [...document.querySelectorAll<HTMLButtonElement>('#activityDetail button')].find((one) =>
    one.textContent.includes('done'),
  )!;
  settle.click();
  expect(settle.disabled).toBe(true);
  await expect.poll(() => settle.disabled).toBe(false);
});

test('a task is given to a colleague by the whole name, which the form offers, and its line says whose it is', async () => {
  const people = [
    { name: 'Ben Roth', hasInstance: true },
    { name: 'Eva Long', hasInstance: false },
  ];
  answers['/api/org/roster'] = { ok: true, orgId: 'org', people };
  await on._activityDetailModal('a1');
  await expect.poll(() => Array.from(field('actEditAssignee').list?.options ?? [], (one) => one.value)).toEqual(['Ben Roth']);
  const activity = { id: 'a1', subject: 'Renewal', status: 'open', dueDate: dayIn(1), assignee: 'Ben Roth' };
  expect(drawActivities({ activities: [activity] } as unknown as CardContext).text).toContain('Activity · Ben Roth');
});

test('a moved meeting keeps its length; without a time it leaves the calendar', async () => {
  await on._activityDetailModal('a2');
  field('actEditTimeR').value = '15:00';
  await on._activityEditSave('a2');
  expect(sent()[0]).toMatchObject({ updates: { meetingStart: iso(dayIn(0), '15:00'), meetingEnd: iso(dayIn(0), '15:45') } });
  field('actEditTimeR').value = '';
  await on._activityEditSave('a2');
  expect(sent()[1]).toMatchObject({ updates: { meetingStart: '', meetingTime: '' } });
  // Whoever only renames it leaves the day to the calendar, which may have moved it.
  field('actEditSubject').value = 'The cold room';
  await on._activityEditSave('a2');
  expect(sent()[2]).toMatchObject({ updates: { subject: 'The cold room' } });
  expect(Object.keys((sent()[2] as { updates: object }).updates)).toEqual(['subject']);
  answers['POST /api/activities'] = { ok: false, error: 'Locked.' };
  await on._activityEditSave('a2');
  expect(field('actEditStatus').textContent).toBe('Locked.');
});

test('a meeting whose day is cleared leaves the calendar, too', async () => {
  await on._activityDetailModal('a2');
  field('actEditDue').value = '';
  await on._activityEditSave('a2');
  expect(sent()[0]).toMatchObject({ updates: { dueDate: '', meetingStart: '', meetingEnd: '', meetingTime: '' } });
});

test('a whole day that is given an hour takes no whole day any more', async () => {
  const wholeDay = { meetingStart: '2031-05-12T00:00:00.000Z', meetingEnd: '2031-05-13T00:00:00.000Z', allDay: true };
  answers['/api/entity/activity/a8'] = { ok: true, record: { id: 'a8', subject: 'Fair', dueDate: '2031-05-12', ...wholeDay } };
  await on._activityDetailModal('a8');
  field('actEditTimeR').value = '15:00';
  await on._activityEditSave('a8');
  expect(sent()[0]).toMatchObject({ updates: { meetingStart: iso('2031-05-12', '15:00'), meetingEnd: iso('2031-05-12', '15:30') } });
});

test('the people tagged on a meeting are invited to it by the mailbox, where Google sends nothing', async () => {
  Object.assign(answers, {
    '/api/email/send-ready': { ready: true, from: 'me@quill.example' },
    'POST /api/calendar/ics': { ok: true, url: '/api/calendar/ics?file=f' },
    'GET /api/calendar/ics': new Response('BEGIN:VCALENDAR'),
    '/api/email/send': { ok: true },
  });
  for (const [id, value] of Object.entries({ actNewType: 'meeting', actNewDue: dayIn(1), actNewTime: '10:00' })) field(id).value = value;
  press('Dana');
  press('Tomas W');
  field('actNewVideo').checked = true;
  await on._activityInvite(card().querySelector('#actInviteBtn')!);
  const bodyOf = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;
  expect(bodyOf('/api/calendar/ics')).toMatchObject({ activityId: 'a2', emails: ['dana@marsvik.example'], video: 'teams' });
  expect(bodyOf('/api/email/send')).toMatchObject({ to: ['dana@marsvik.example'], attachments: [{ name: 'invite.ics' }] });
  expect(document.body.textContent).toContain('No email address is on file for Tomas W.');
  // Somebody who booked it knows it by the title of their own invitation.
  const booked = { id: 'a2', subject: 'Meeting with Dana', invitation: { subject: 'Ann and Dana', location: 'Quay 4' } };
  await on._zvInviteFor(booked, [{ email: 'dana@marsvik.example' }]);
  expect(bodyOf('/api/calendar/ics')).toMatchObject({ subject: 'Ann and Dana', location: 'Quay 4' });
  // On a person's own page there is nobody to tag.
  answers['/api/entity/contact/c1'] = { ok: true, record: { id: 'c1', name: 'Dana', email: 'dana@marsvik.example' } };
  await on._openEntityPage('contact', 'c1');
  await vi.waitFor(() => expect(document.querySelector('#actInviteBtn[data-etype=contact]')).not.toBeNull());
  for (const [id, value] of Object.entries({ actNewType: 'meeting', actNewDue: dayIn(2), actNewTime: '11:00' })) field(id).value = value;
  await on._activityInvite(card().querySelector('#actInviteBtn')!);
  expect(bodyOf('/api/calendar/ics')).toMatchObject({ start: iso(dayIn(2), '11:00'), emails: ['dana@marsvik.example'] });
});

test('a task to prepare for a meeting leads to its prep, and one to prepare a quote does not', async () => {
  const subjects = ['Prep: Demo', 'Prepare for the demo', 'Prepare the quote', 'Preparation'];
  const tasks = subjects.map((subject, at) => ({ id: `p${at}`, activityType: 'task', subject, status: 'open', dueDate: dayIn(at + 1) }));
  answers['GET /api/activities'] = { ok: true, activities: tasks };
  await on._openEntityPage('company', 'co-1');
  await vi.waitFor(() => expect(card().textContent).toContain('Preparation'));
  const leads = [...card().querySelectorAll('button')].filter(({ textContent }) => textContent.trim() === 'Prepare');
  const taskOf = (button: Element): string => button.closest('.li')?.textContent ?? '';
  expect(leads.map((button) => subjects.find((subject) => taskOf(button).includes(subject)))).toEqual(subjects.slice(0, 2));
});

test('a task from a note says its sentence once', () => {
  const task = { activityType: 'task', subject: 'I promised Dana a credit note', status: 'open' };
  const told = ['I promised Dana a credit note.', 'I promised Dana a credit note, and she wants it by mail.'];
  const place = document.createElement('div');
  place.innerHTML = drawActivities({ activities: told.map((notes, at) => ({ ...task, id: `n${at}`, notes })) } as CardContext).text;
  expect([...place.querySelectorAll('.li')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim())).toEqual([
    `${task.subject} Task`,
    `${task.subject} ${told[1]}`,
  ]);
});

test('a kind of activity that somebody types stays in its box while the list is still being read', async () => {
  const late = Promise.withResolvers<object>();
  answers['/api/config'] = () => late.promise;
  const place = document.body.appendChild(document.createElement('div'));
  const opened = openActivityTypes(place);
  addActivityType();
  const box = place.querySelector('input')!;
  box.value = 'Demo day';
  late.resolve({});
  await opened;
  expect([document.activeElement === box, place.querySelectorAll('.activity-type').length > 2]).toEqual([true, true]);
  place.remove();
});
