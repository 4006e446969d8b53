import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
const opened = vi.spyOn(window, 'open').mockReturnValue(null);
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { showFound } = await import('./in-mail.ts');

const byId = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;
const bodies = (path: string): unknown[] => asked.flatMap((one) => (one.path === path && one.body ? [one.body] : []));
const toasts = (): string => document.getElementById('toasts')?.textContent ?? '';
const press = (words: string, within: ParentNode = document): void =>
  [...within.querySelectorAll('button')].find(({ textContent }) => textContent.includes(words))?.click();

beforeEach(() => {
  asked.length = 0;
  for (const old of document.querySelectorAll('.toast')) old.remove();
  for (const old of document.querySelectorAll('dialog')) old.close();
  Object.assign(answers, {
    'POST /api/events': { ok: true, id: 'e1', meeting: { companyName: 'Marsvik', linked: true } },
    'POST /api/events/mark-insert': { ok: true },
    'POST /api/activities': { ok: true, activity: { id: 'a' } },
    'POST /api/meetings/ack': { ok: true },
  });
});

test('a marked text is saved as an event, chosen where it tells of several', async () => {
  const fair = { name: 'Fair', date: '2027-03-04', timeStart: '13:00', timeEnd: '', venue: 'Pier 3' };
  answers['POST /api/events/parse'] = { ok: true, candidate: fair, candidates: [fair, { ...fair, name: 'Dinner' }, { name: '' }] };
  expect(on._evtCtxFromSelection('7 chars', 10, 10, 'mail-1')).toBe(false);
  expect(on._evtCtxFromSelection('Fair on March 4, dinner after', 10, 10, 'mail-1')).toBe(true);
  press('Save selection as event', byId('zvCtxMenu'));
  await vi.waitFor(() => expect(byId('zvEvtPickPop').textContent).toContain('2 events detected — pick one to save'));
  expect(byId('zvEvtPickPop').textContent).toContain('2027-03-04 · 1:00 PM · Pier 3');
  await on._evtPick(1);
  byId('evtFName').value = '';
  const save = document.createElement('button');
  await on._evtSaveDo(save);
  expect(byId('evtFStatus').textContent).toBe('Name required');
  byId('evtFName').value = 'Dinner';
  await on._evtSaveDo(save);
  expect(bodies('/api/events')).toMatchObject([
    { event: { name: 'Dinner', startsAt: '2027-03-04T13:00', endsAt: '', sourceEmailId: 'mail-1' } },
  ]);
  expect(toasts()).toContain('Dinner · already a meeting on Marsvik');
});

test('a text that can’t be read is named by its first line', async () => {
  answers['POST /api/events/parse'] = { ok: false, error: 'busy' };
  on._evtCtxFromSelection('  The fair \nin spring', 10, 10, '');
  await on._evtCtxSave();
  expect(byId('evtFName').value).toBe('The fair');
});

test('the meeting of a mail goes onto the calendar at the moment that its zone means, on the open account', async () => {
  const invite = { icsUid: 'ics:u:2027', icsOrganizer: 'elin@x.example', icsSequence: 0, attendees: [] };
  const meeting = {
    subject: 'Prices',
    kind: 'Teams meeting',
    startsAt: '2027-03-04T10:00',
    endsAt: '',
    url: 'https://x',
    when: 'W',
    timezone: 'Asia/Tokyo',
    invite,
    later: [{ icsUid: 'ics:u:2028', icsSequence: 0, startsAt: '2027-03-11T01:00:00.000Z', endsAt: '' }],
  };
  answers['GET /api/events/in-mail'] = { ok: true, meeting, events: [] };
  Object.assign(on, { _inboxOpenMsgId: 'm1', _inboxOpenAccount: () => 'Comp-1' });
  document.body.insertAdjacentHTML('beforeend', '<div id="inbReadPane"><div class="reader-found"></div></div>');
  await showFound();
  expect(on._inboxMeetCand).toEqual(meeting);
  const here = new Date('2027-03-04T01:00:00Z').toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' });
  expect(document.querySelector('.reader-found')?.textContent).toContain(here.replace(/\s/, ' '));
  await on._meetAddToActivities();
  on._inboxOpenAccount = () => '';
  await on._meetAddToActivities();
  const sent = bodies('/api/activities') as { activity: object }[];
  expect(sent[0]).toMatchObject({
    activity: {
      meetingStart: '2027-03-04T01:00:00.000Z',
      companyId: 'Comp-1',
      icsUid: 'ics:u:2027',
      description: 'Teams meeting\nW\nJoin: https://x',
    },
  });
  expect(sent[1]).toMatchObject({
    activity: { meetingStart: '2027-03-11T01:00:00.000Z', companyId: 'Comp-1', icsUid: 'ics:u:2028', icsOrganizer: 'elin@x.example' },
  });
  expect(sent[2]?.activity).not.toHaveProperty('companyId');
  on._inboxOpenMsgObj = { id: 'm1', companyId: 'Comp-2' } as typeof on._inboxOpenMsgObj;
  await on._meetAddToActivities();
  expect(bodies('/api/activities').at(-1)).toMatchObject({ activity: { companyId: 'Comp-2' } });
  expect(toasts()).toContain('and 1 later date — zovira will remind you 15 minutes before it starts.');
});

test('an event goes into a mail as a plain block, and counts its use', async () => {
  await on._mailCompose({ hash: '__compose__1', mode: 'new', to: '', subject: '', title: 'New' });
  const event = { id: 'e1', name: '<b>Fair</b>', startsAt: '2027-03-04T13:00', endsAt: '' };
  on._evtCache = { e1: { ...event, description: '', venue: '', url: 'fair.example/join', notes: '', sourceEmailId: '' } };
  on._evtTargetRte = '';
  await on._evtInsertEvent('gone');
  await on._evtInsertEvent('e1');
  expect(document.querySelector('#inbCmpBody2 [data-zvevent="e1"]')?.textContent).toMatch(
    /^<b>Fair<\/b>When: Thu.* · 1:00 PMRegister here$/,
  );
  expect(document.querySelector('#inbCmpBody2 [data-zvevent] a')?.getAttribute('href')).toBe('https://fair.example/join');
  expect(bodies('/api/events/mark-insert')).toEqual([{ id: 'e1' }]);

  const body = byId('inbCmpBody2');
  const places = [() => [body.firstChild, 8], () => [body, 1]] as const;
  for (const place of places) {
    body.textContent = 'Join us:';
    const [node, offset] = place() as [Node, number];
    getSelection()?.setPosition(node, offset);
    on._evtSaveCaret();
    await on._evtInsertEvent('e1');
    expect(body.querySelector('[data-zvevent="e1"]')?.textContent).toMatch(/^<b>Fair/);
  }
});

test('a fair of three days takes all three on the calendar', async () => {
  answers['POST /api/calendar/ics'] = { ok: true };
  await on._evtAddToCal({ name: 'Fair', startsAt: '2027-03-04', endsAt: '2027-03-06' });
  await on._evtAddToCal({ name: 'Talk', startsAt: '2027-03-04' });
  expect(bodies('/api/calendar/ics')).toMatchObject([{ end: '2027-03-07' }, { end: '2027-03-05' }]);
});

test('a meeting that is due is shown once, with the way to join', async () => {
  const due = {
    id: 'm1',
    subject: 'Prices',
    kind: 'Teams meeting',
    when: '',
    url: 'https://teams.example/x',
    minutesToStart: 7,
    needRemind: true,
  };
  answers['GET /api/meetings/upcoming'] = { ok: true, meetings: [{ ...due, id: 'm0', needRemind: false }, due] };
  await on._zvMeetRemindPoll();
  await on._zvMeetRemindPoll();
  expect(toasts()).toContain('Teams meeting in 7 min');
  expect(bodies('/api/meetings/ack')).toEqual([{ id: 'm1', action: 'reminded' }]);
  press('In 5 minutes', byId('zvMeetRemind'));
  await vi.waitFor(() => expect(bodies('/api/meetings/ack').at(-1)).toEqual({ id: 'm1', action: 'snoozed' }));
  expect(opened).not.toHaveBeenCalled();
});

test('a reminder that was left open says how long it still is, gives way to the next, and goes with its meeting', async () => {
  const meeting = (id: string, minutesToStart: number, needRemind = false): object => {
    return { id, subject: id, kind: 'Call', when: '', url: '', minutesToStart, needRemind };
  };
  const poll = async (...meetings: object[]): Promise<string | undefined> => {
    answers['GET /api/meetings/upcoming'] = { ok: true, meetings };
    await on._zvMeetRemindPoll();
    const open = document.querySelector('#zvMeetRemind:not(.out)');
    return open?.querySelector('.toast-title')?.textContent + ': ' + open?.querySelector('.toast-msg')?.textContent;
  };
  expect(await poll(meeting('Prices', 14, true))).toBe('Call in 14 min: Prices');
  expect(await poll(meeting('Prices', 3), meeting('Tour', 13, true))).toBe('Call in 3 min: Prices');
  expect(await poll(meeting('Prices', -2), meeting('Tour', 8, true))).toBe('Call in 8 min: Tour');
  await poll();
  expect(document.querySelector('#zvMeetRemind:not(.out)')).toBeNull();
  expect(bodies('/api/meetings/ack')).toEqual(['Prices', 'Tour'].map((id) => ({ id, action: 'reminded' })));
});
