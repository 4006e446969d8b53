import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const read = {
  ok: true,
  meeting: { id: 'm1', subject: 'Demo', when: '2026-12-28T10:00:00Z', recorded: false, followedUp: '' },
  company: { id: 'c1', name: 'Harlow' },
  to: [],
  others: [],
  opps: [{ id: 'o1', name: 'Loggers', stage: 'Negotiation', amount: '', closeDate: '', nextStep: '' }],
  pricingDocs: [],
  noted: [],
  stages: ['Negotiation', 'Closed Won'],
  plan: {
    recap: 'They signed.',
    plan: [],
    theirSteps: [],
    ourSteps: [],
    pricing: { mentioned: false, what: '', send: false },
    opp: { stage: { to: 'Closed Won', why: 'They signed' } },
    email: { greeting: 'Hi,' },
    suggestions: [],
  },
  via: 'ai',
  at: '2026-12-28T11:00:00Z',
  email: null,
};
const prep = { subject: 'Demo', startsAt: '', meetingId: '', sections: [{ name: 'Meeting prep', text: '', error: 'No credit is left.' }] };
openFrame();
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  'GET /api/meetings/after/list': { ok: true, meetings: [] },
  'GET /api/meetings/after': read,
  'POST /api/meetings/after/apply': { ok: true, tasks: [], opp: { ok: true, fields: ['stage'] } },
  'POST /api/opportunities': { ok: true, opp: {} },
  'GET /api/meetings/prep-candidates': { ok: true, meetings: [], settings: {}, prompts: [], library: [], calendarSyncedAt: '' },
  'GET /api/meetings/prep': { ok: true, prep: null },
  'POST /api/meetings/prep': { ok: true, prep },
  'POST /api/start/meeting-prep/save': { ok: true, parts: [] },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const sentTo = (path: string): unknown[] => asked.flatMap((one) => (one.path === path && one.body ? [one.body] : []));
const dialog = (): HTMLDialogElement | null => document.querySelector('#oppReasonModal[open]');

test('a deal that a meeting has won is closed with its reason, and not before the user says so', async () => {
  await on._zvOpenAfterMeeting('m1');
  on._zvsAmStep(3);
  on._zvsAmSet('email', false);
  const first = on._zvsAmDo();
  await expect.poll(dialog).not.toBeNull();
  dialog()!.close();
  await first;
  expect(sentTo('/api/meetings/after/apply')).toEqual([]);

  const second = on._zvsAmDo();
  await expect.poll(dialog).not.toBeNull();
  dialog()!.querySelector('textarea')!.value = 'The best service';
  dialog()!.querySelector<HTMLElement>('[value=save]')!.click();
  await second;
  expect(sentTo('/api/meetings/after/apply')).toMatchObject([{ opp: { oppId: 'o1', updates: { stage: 'Closed Won' } } }]);
  expect(sentTo('/api/opportunities')).toMatchObject([{ oppId: 'o1', updates: { wonReason: 'The best service' } }]);
});

test('a prep that failed leaves nobody prepared, and no empty note behind', async () => {
  await on._zvOpenMeetingPrep({ type: 'company', id: 'c1', name: 'Harlow' });
  await on._zvsMpKeep();
  expect(document.querySelector('.wiz-error')?.textContent).toContain('no prep was written');
  on._zvsMpKeepSet('task', true);
  await on._zvsMpKeep();
  expect(sentTo('/api/start/meeting-prep/save')).toMatchObject([{ id: 'c1', prep: '' }]);
});

test('a task to prepare opens the prep of its own meeting, and not the newest of its account', async () => {
  const of = { companyId: 'c1', subject: 'Prep: Trade fair' };
  const asksFor = async (task: object): Promise<unknown> => {
    await on._zvOpenPrepTask({ ...of, ...task });
    return Object.fromEntries(asked.findLast(({ path, body }) => path === '/api/meetings/prep' && !body)?.query ?? []);
  };
  expect(await asksFor({ source: 'meeting_prep', sourceMeetingId: 'm2' })).toEqual({ meetingId: 'm2' });
  expect(await asksFor({ source: 'after_meeting', sourceMeetingId: 'm1' })).toEqual({ type: 'company', id: 'c1' });
});

test('a meeting names neither who declined it nor a prep that came to nothing', async () => {
  const people = [{ name: 'Ann Lee' }, { name: 'Bo Oak', declined: true }];
  const failed = { ok: false, error: 'No credit is left.', sections: prep.sections };
  const meeting = { id: 'm1', subject: 'Demo', startsAt: '2027-01-04T10:00:00Z', external: people, rec: null, prep: failed };
  answers['GET /api/meetings/prep-candidates'] = { ok: true, meetings: [meeting], settings: {}, prompts: [], library: [] };
  await on._zvOpenMeetingPrep({});
  expect(document.querySelector('#zvStartStage .wiz-tiles')!.textContent).toMatch(/^Demo Failed[^]*With Ann Lee$/);
});

test('where no Outlook can be read, the calendar’s link is asked for', async () => {
  const calendar = { ok: false, errors: [], newOutlook: false, noFeed: true, notRunning: false, unsupported: true };
  answers['POST /api/calendar/sync'] = { ok: true, calendar };
  await on._zvOpenMeetingPrep({});
  await on._zvsMpSync();
  expect(document.querySelector('#zvsMpFeed')).not.toBeNull();
});

test('Enter in the search for somebody else doesn’t lead back to the prep before', async () => {
  await on._zvOpenMeetingPrep({ type: 'company', id: 'c1', name: 'Harlow' });
  on._zvsMpStep(1);
  const search = document.querySelector<HTMLInputElement>('#zvsMpQ')!;
  search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  await new Promise((done) => setTimeout(done, 20));
  expect(document.querySelector('#zvsMpQ')).not.toBeNull();
});

test('a meeting of which nothing was written offers a note, and shows it without an AI', async () => {
  const blank = { ...read, via: 'transcript', aiError: '', plan: { ...read.plan, recap: '' } };
  answers['GET /api/meetings/after'] = blank;
  await on._zvOpenAfterMeeting('m1');
  await expect.poll(() => document.body.textContent).toContain('Nothing was written about this meeting.');
  expect(document.querySelector('#zvStartStage')!.textContent).not.toMatch(/read .* from|Nothing said/);
  answers['GET /api/meetings/after'] = { ...blank, noted: ['They like it.'] };
  await on._zvOpenAfterMeeting('m1');
  await expect.poll(() => document.body.textContent).toContain('They like it.');
  expect(document.body.textContent).not.toContain('Nothing was written about this meeting.');
  answers['GET /api/meetings/after'] = read;
  await on._zvOpenAfterMeeting('m1');
  await expect.poll(() => document.body.textContent).not.toContain('Nothing was written about this meeting.');
});
