import { cdp } from 'vitest/browser';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Activity } from '#book/notes/shared/activity.ts';

const ann = { entityType: 'contact', id: 'c1', name: 'Ann Lee', email: 'Ann@harlow.example' };
openFrame();
const served = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const byId = <Kind extends HTMLElement = HTMLInputElement>(id: string): Kind => document.getElementById(id) as Kind;
const sentTo = (path: string): unknown[] => served.asked.filter((one) => one.path === path && one.body).map(({ body }) => body);
const toasts = (): string => document.getElementById('toasts')?.textContent ?? '';

beforeEach(() => {
  for (const old of document.querySelectorAll('.toast')) old.remove();
  for (const old of document.querySelectorAll('dialog')) old.close();
  served.asked.length = 0;
  Object.assign(served.answers, {
    '/api/gcal/status': { ok: true, connected: false, invites: false, email: '' },
    '/api/email/send-ready': { ready: true, from: 'me@quill.example' },
    '/api/entity-search': { ok: true, results: [{ ...ann, entityType: 'company' }, ann] },
    '/api/activities': { ok: true, activity: { id: 'Act-1' } },
    'POST /api/calendar/ics': { ok: true, url: '/api/calendar/ics?file=f' },
    'GET /api/calendar/ics': new Response('BEGIN:VCALENDAR æ'),
    '/api/email/send': { ok: true },
  });
});

/** Deletes an activity, and says yes to the first question. */
async function deleted(id: string): Promise<void> {
  const deleting = on._activityDelete(id);
  await vi.waitFor(() => expect(byId('confirmMsg1').textContent).toContain('This cannot be undone.'));
  byId('confirmOkBtn').click();
  await deleting;
}

test('guests are typed or found, and the invitation is mailed with its calendar file; a second try stays one meeting', async () => {
  const { toLocaleString } = Date.prototype;
  const german = vi.spyOn(Date.prototype, 'toLocaleString').mockImplementation(function (this: Date, language, form) {
    return toLocaleString.call(this, language ?? 'de', form);
  });
  onTestFinished(() => german.mockRestore());
  await on._zvInviteNew({ subject: 'Prices' });
  await vi.waitFor(() => expect(byId('zvInvHow').textContent).toMatch(/^zovira emails the guests the invitation from me@quill\.example/));
  await on._zvInviteSend();
  expect(byId('zvInvError').textContent).toBe('Add at least one guest. For something only you attend, use + Add task.');

  byId('zvInvGuest').value = 'a@x.example, b@x.example;A@x.example nobody';
  await on._zvInviteSend();
  expect([byId('zvInvChips').childElementCount, byId('zvInvGuest').value]).toEqual([2, 'nobody']);
  expect(byId('zvInvError').textContent).toMatch(/^That is not an email address/);
  await on._zvInviteGuestType('an');
  await vi.waitFor(() => expect(byId('zvInvList').textContent).toContain('Ann Lee'));
  await on._zvInviteGuestPick(0);

  served.answers['POST /api/calendar/ics'] = { ok: false, error: 'Google is busy.' };
  await on._zvInviteSend();
  expect([byId('zvInvError').textContent, byId<HTMLButtonElement>('zvInvSend').disabled]).toEqual(['Google is busy.', false]);
  served.answers['POST /api/calendar/ics'] = { ok: true, url: '/api/calendar/ics?file=f' };
  await on._zvInviteSend();
  expect(sentTo('/api/activities')).toMatchObject([
    { action: 'create', activity: { activityType: 'meeting', meetingDurationMin: 30, contactIds: ['c1'] } },
    { action: 'update', activityId: 'Act-1' },
  ]);
  const [mail] = sentTo('/api/email/send') as { to: string[]; subject: string; attachments: { data: string }[] }[];
  expect(mail).toMatchObject({
    to: ['a@x.example', 'b@x.example', 'ann@harlow.example'],
    subject: /^Invitation: Prices \([A-Z][a-z]+day, /,
    track: false,
  });
  expect(new TextDecoder().decode(Uint8Array.from(atob(mail!.attachments[0]!.data), (one) => one.codePointAt(0)!))).toBe(
    'BEGIN:VCALENDAR æ',
  );
  expect(toasts()).toContain('zovira emailed 3 guests the invitation from me@quill.example.');
  await vi.waitFor(() => expect(document.getElementById('zvInviteWin')).toBeNull());
});

test('an invitation begins at the next full hour, also where the clocks stand half an hour off', async () => {
  const browser = cdp() as unknown as { send(command: string, what: object): Promise<void> };
  const setZone = (timezoneId: string): Promise<void> => browser.send('Emulation.setTimezoneOverride', { timezoneId });
  await setZone('Asia/Kolkata');
  onTestFinished(() => (vi.useRealTimers(), setZone('')));
  for (const [now, expected] of [
    ['2031-03-04T10:20', ['2031-03-04', '11:00']],
    ['2031-03-04T10:40', ['2031-03-04', '11:00']],
    ['2031-03-04T23:25', ['2031-03-05', '00:00']],
  ] as const) {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) });
    await on._zvInviteNew();
    expect([byId('zvInvDate').value, byId('zvInvTime').value], now).toEqual(expected);
  }
});

test('the window says when the time is taken already', async () => {
  served.answers['/api/calendar/busy'] = { ok: true, configured: false, events: [], errors: [] };
  await on._zvInviteNew({ subject: 'Prices', guests: ['a@x.example'] });
  const [start, end] = ['10:00', '11:00'].map((time) => new Date(`2031-03-04T${time}`).toISOString());
  served.answers['GET /api/activities'] = { ok: true, activities: [{ id: 'a9', subject: 'Elin', meetingStart: start, meetingEnd: end }] };
  byId('zvInvDate').value = '2031-03-04';
  byId('zvInvTime').value = '10:45';
  byId('zvInvTime').dispatchEvent(new Event('change', { bubbles: true }));
  await vi.waitFor(() => expect(byId('zvInvFree').textContent).toMatch(/^⚠ Conflicts with Elin/));
  expect(byId('zvInvFree').hidden).toBe(false);
  delete served.answers['GET /api/activities'];
});

test('a calendar that could not be asked is not called unconnected', async () => {
  const failed = { ok: false, error: 'The database is locked.' };
  Object.assign(served.answers, { '/api/gcal/status': failed, '/api/email/send-ready': failed });
  await on._zvInviteNew({ subject: 'Prices' });
  await vi.waitFor(() => expect(byId('zvInvHow').textContent).toMatch(/^What can send this could not be read\./));
});

test('beside an Outlook, Google sends no invitation: the mailbox does', async () => {
  served.answers['/api/gcal/status'] = { ok: true, connected: true, invites: false, email: 'me@gmail.com' };
  await on._zvInviteNew({ subject: 'Prices', guests: ['a@x.example'] });
  await vi.waitFor(() => expect(byId('zvInvHow').textContent).toMatch(/^zovira emails.*attached\.$/));
  await on._zvInviteSend();
  expect(sentTo('/api/email/send')).toMatchObject([{ to: ['a@x.example'] }]);
});

test('with Google the Meet link can be left out, and everybody on a conversation but the user is a guest', async () => {
  served.answers['/api/gcal/status'] = { ok: true, connected: true, invites: true, email: 'me@gmail.com' };
  served.answers['POST /api/calendar/ics'] = { ok: true, gcal: true };
  on._inboxMeEmails = ['Me@quill.example'];
  const msgs = [{ id: 'm', from: 'Ann <ann@harlow.example>', to: 'me@quill.example, ben@harlow.example', cc: 'ann@harlow.example' }];
  on._inboxThreadData['h'] = { key: 'k', title: 'RE: fw : Prices', msgs: msgs as never };
  await on._inboxCreateInvite('h');
  await vi.waitFor(() => expect(byId('zvInvHow').textContent).toContain('with a Meet link'));
  byId('zvInvMeet').click();
  expect(byId('zvInvHow').textContent).toBe(
    'Google Calendar (me@gmail.com) emails the guests the invitation and it goes on your calendar.',
  );
  await on._zvInviteSend();
  expect(sentTo('/api/calendar/ics')).toMatchObject([
    { subject: 'Prices', emails: ['ann@harlow.example', 'ben@harlow.example'], meet: false, activityId: 'Act-1' },
  ]);
  expect(toasts()).toContain('Google Calendar emailed 2 guests.');
});

test('an invitation from a mail begins when the mail asks to meet', async () => {
  const at = new Date();
  const tomorrow = new Date(at.getFullYear(), at.getMonth(), at.getDate() + 1).toLocaleDateString('sv');
  const asked = { id: 'm', dir: 'in', at: at.toISOString(), from: 'ann@harlow.example', body: 'Können wir morgen um 14 Uhr telefonieren?' };
  const answer = { id: 'n', dir: 'out', at: at.toISOString(), from: 'me@quill.example', body: 'Ja, um 9.' };
  on._inboxThreadData['asked'] = { key: 'k', title: 'Preise', msgs: [asked, answer] as never };
  await on._inboxCreateInvite('asked');
  expect([byId('zvInvDate').value, byId('zvInvTime').value]).toEqual([tomorrow, '14:00']);

  // Whoever asked for a time waits for no other answer.
  served.answers['POST /api/calendar/ics'] = { ok: true, gcal: true };
  const settled = vi.spyOn(on, '_zvNeedsReplyMark').mockResolvedValue();
  await on._zvInviteSend();
  expect(settled).not.toHaveBeenCalled();
  on._inboxThreadData['asked'] = { key: 'k', title: 'Preise', msgs: [asked] as never };
  await on._inboxCreateInvite('asked');
  await on._zvInviteSend();
  expect(settled).toHaveBeenCalledWith('asked', true);
});

test('Google’s copy of a meeting made here gives way to the meeting, which takes its guests', () => {
  const entry = {
    _i: 0,
    dateKey: '',
    endKey: '',
    startMs: 0,
    endMs: 0,
    allDay: false,
    title: 'Review',
    color: '',
    done: false,
    sub: '',
    source: 'google-api',
  };
  const ref: Activity = { id: 'a', gcalEventId: 'g1' };
  const guests = Array.from({ length: 31 }, (_, at) => ({ email: `${at}@x.example`, name: '', response: 'accepted' }));
  const entries = on._zvCalMerge([
    { ...entry, kind: 'activity', ref },
    { ...entry, kind: 'feed', gid: 'g1', meetUrl: 'https://meet.google.com/x', guests },
    { ...entry, kind: 'feed', gid: 'g2', uid: 'weekly', meetUrl: 'javascript:alert(1)' },
    // The invitation was put on the calendar from its mail, for one date of the series.
    { ...entry, kind: 'activity', dateKey: '2026-03-04', ref: { id: 'b', icsUid: 'ics:weekly:2026-03-04T09:00:00.000Z' } },
    { ...entry, kind: 'feed', gid: 'g3', uid: 'weekly', dateKey: '2026-03-04' },
  ]);
  expect(entries.map(({ gid, ref: meeting }) => gid ?? meeting?.id)).toEqual(['a', 'g2', 'b']);
  const shown = document.createElement('div');
  shown.innerHTML = html`${on._zvCalDetailHtml(entries[0]!)}`.text;
  expect([shown.textContent?.includes('Google Meet'), shown.querySelectorAll('.li').length]).toEqual([true, 30]);
  expect(on._zvCalDetailHtml(entries[1]!)).toBe('');
});

const invite = {
  ok: true,
  id: 'Act-2',
  subject: 'Prices',
  organizer: '',
  guests: [{ email: 'elin@x.example', name: 'Elin' }],
  can: true,
  answer: '',
  canMail: true,
};

test('an invitation whose sender was not kept is answered once one is named', async () => {
  served.answers['GET /api/meeting/rsvp'] = invite;
  served.answers['POST /api/meeting/rsvp'] = { ok: true, via: 'email', answer: 'accept' };
  served.answers['/api/meeting/rsvp/list'] = { ok: true, meetings: [{ id: 'Act-2', subject: 'Prices', answer: 'accept' }] };
  await on._zvRsvpOpen('Act-2');
  await on._zvRsvpGo('accept');
  expect(byId('zvRsvpBox').textContent).toContain('Choose who sent the invite, or type their email.');
  byId('zvRsvpOrg').value = 'elin@x.example';
  byId('zvRsvpOrgT').value = 'Jon@x.example';
  await on._zvRsvpGo('accept');
  expect(sentTo('/api/meeting/rsvp')).toEqual([{ activityId: 'Act-2', answer: 'accept', organizer: 'Jon@x.example' }]);
  expect(byId('zvRsvpBox').textContent).toMatch(/From jon@x\.example.*Your answer: Accepted · sent by email/s);

  // The meeting is deleted a moment later: its organizer is told first.
  document.querySelector('dialog')?.close();
  served.asked.length = 0;
  const deleting = deleted('Act-2');
  await vi.waitFor(() => expect(byId('confirmMsg1').textContent).toBe('You accepted "Prices".'));
  byId('confirmOkBtn').click();
  await deleting;
  expect(served.asked.filter(({ body }) => body).map(({ path }) => path)).toEqual(['/api/meeting/rsvp', '/api/activities']);
  expect(toasts()).toContain('Declined with the organizer');
});

test('whoever opens the invitation of somebody else reads whom it names', async () => {
  const theirs = { ...invite, organizer: 'ines@port.example', guests: [{ email: 'priya@quill.example', name: 'Priya Raman' }] };
  for (const onInvite of [false, true]) {
    served.answers['GET /api/meeting/rsvp'] = { ...theirs, onInvite, invitedAs: 'grace@quill.example' };
    await on._zvRsvpOpen('Act-2');
    expect(byId('zvRsvpBox').textContent?.includes('names Priya Raman, not grace@quill.example')).toBe(!onInvite);
  }
});

test('a meeting that was accepted in another window asks all the same, and once', async () => {
  served.answers['/api/meeting/rsvp/list'] = { ok: true, meetings: [{ id: 'Act-3', subject: 'Tasting', answer: 'tentative' }] };
  served.answers['POST /api/activities'] = { ok: false, error: 'The disk is full.' };
  const deleting = deleted('Act-3');
  await vi.waitFor(() => expect(byId('confirmMsg1').textContent).toBe('You tentatively accepted "Tasting".'));
  byId<HTMLDialogElement>('confirmModal').close('');
  await deleting;
  await deleted('Act-3');
  expect(sentTo('/api/activities')).toHaveLength(2);
});

test('where Google could not take the answer and the sender was not kept, the user can name them', async () => {
  served.answers['GET /api/meeting/rsvp'] = { ...invite, google: true };
  const error = 'Choose the organizer, then answer again.';
  served.answers['POST /api/meeting/rsvp'] = { ok: false, needOrganizer: true, error, answer: '' };
  await on._zvRsvpOpen('Act-2');
  expect(byId('zvRsvpOrg')).toBeNull();
  await on._zvRsvpGo('accept');
  expect([byId('zvRsvpBox').textContent?.includes(error), byId('zvRsvpOrg') !== null]).toEqual([true, true]);
});

test('the guests of a deleted meeting are told only after a yes', async () => {
  served.answers['/api/calendar/ics/guests'] = { ok: true, subject: 'Tasting', guests: 2 };
  served.answers['/api/calendar/ics/call-off'] = { ok: true, told: 2 };
  const answer = async (how: 'ok' | ''): Promise<unknown> => {
    served.asked.length = 0;
    const deleting = deleted('Act-7');
    await vi.waitFor(() => expect(byId('confirmMsg1').textContent).toBe('"Tasting" is on their calendars.'));
    byId<HTMLDialogElement>('confirmModal').close(how);
    await deleting;
    return served.asked.filter(({ body }) => body).map(({ path }) => path);
  };
  expect(await answer('')).toEqual(['/api/activities']);
  expect(await answer('ok')).toEqual(['/api/calendar/ics/call-off', '/api/activities']);
  expect(toasts()).toContain('2 guests told');
  // Without a network the meeting stays: once it is gone, nobody could tell them any more.
  served.answers['/api/calendar/ics/call-off'] = { ok: false, error: 'No connection' };
  expect(await answer('ok')).toEqual(['/api/calendar/ics/call-off']);
  expect(toasts()).toContain('The guests could not be told, so the meeting stays. No connection');
});
