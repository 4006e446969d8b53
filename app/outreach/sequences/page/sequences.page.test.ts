import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { panel, showPanel } from '#core/page/panels.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const steps = [
  { stepNum: 1, followupId: 'a' },
  { stepNum: 2, followupId: 'gone' },
];
const row = { id: 'r1', contactId: 'c', status: 'pending', dueAt: '2030-01-02T10:00:00.000Z', inlineSubject: 'Hi', inlineBody: 'One\ntwo' };
const followups = [{ id: 'a', name: '<Hello>', subject: 'Hi {{FirstName}}', body: 'Hello' }];
const served = serve({
  '/api/sequences': { ok: true, sequences: [{ id: 's', name: 'Cold rooms', delayDays: 3, fromAccount: 'old@x.io', steps }] },
  '/api/followup-templates': { ok: true, followups },
  '/api/scheduled-emails': { ok: true, scheduled: [row], names: { c: 'Ann' }, leads: [] },
  '/api/sequence': { ok: true },
  '/api/sequence/reflow': { ok: true, people: 12, moved: 9, added: 0, cancelled: 3, cut: 0 },
  '/api/config': {},
});
const nothing = async (): Promise<string> => '';
Object.assign(window, { _mailSignatureHtml: nothing, _zvLoadTplStats: nothing, _zvStatStrip: () => '', newFollowupTemplate: nothing });
const editor = html`<div id="scheduleEditRte"></div><textarea id="scheduleEditBody"></textarea>`;
Object.assign(window, { _rteEditorHtml: () => editor, _rteSanitizeHtml: (body: string) => body });
await import('./second-half.ts');

const control = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;
const sentTo = (path: string): unknown[] => served.asked.filter((one) => one.path === path).map(({ body }) => body);

beforeEach(() => {
  openFrame();
  served.asked.length = 0;
});

test('a refused save posts nothing; a new wait re-plans the queue, and a new name does not', async () => {
  await showPanel('sequences');
  expect(control('sequencesList').textContent).toMatch(/<Hello> — Hi.*This template is archived or gone/s);
  await on.editSequence('s');
  expect(control('seqFromAccount').textContent).toContain('old@x.io (no longer linked)');
  control('seqName').value = 'Renamed';
  await on.saveSequence();
  // Another window may have changed the steps meanwhile.
  expect([sentTo('/api/sequence'), sentTo('/api/sequence/reflow')]).toEqual([[{ id: 's', name: 'Renamed' }], []]);

  await on.editSequence('s');
  on._seqStepKind(0, 'text');
  await on.saveSequence();
  expect([control('seqError').textContent, sentTo('/api/sequence').length]).toEqual(['Every text step needs a message', 1]);
  on._seqStepSet(0, 'textBody', 'Hi');
  // "14" is taken out of the box from its end.
  for (const typed of ['14', '1', '']) on._zvSwWait(1, typed);
  expect(control('seqWaitWords_1').textContent).toBe('days after step 1 (the sequence’s default)');
  for (const typed of ['150', 'x']) on._zvSwWait(1, typed);
  await on.saveSequence();
  expect(sentTo('/api/sequence')[1]).toEqual({
    id: 's',
    name: 'Cold rooms',
    steps: [expect.objectContaining({ channel: 'text', followupId: '' }), expect.objectContaining({ waitDays: 90 })],
  });
  expect(control('toasts').textContent).toContain('12 people in the sequence — 9 re-dated, 3 cancelled. What they already received stays.');
});

test('a card tells how long the steps really wait', async () => {
  const { sequences } = served.answers['/api/sequences'] as { sequences: { steps: object[] }[] };
  const paced = async (...later: object[]): Promise<string | undefined> => {
    sequences[0]!.steps = [steps[0]!, ...later.map((step, at) => ({ stepNum: at + 2, followupId: 'a', ...step }))];
    await on.loadSequencesPanel();
    return /steps · ([^·]*apart)/.exec(control('sequencesList').textContent)?.[1];
  };
  await showPanel('sequences');
  expect([await paced({}), await paced({}, { waitDays: 7 }), await paced({ waitDays: 1 }), await paced({ anchor: 'before7' })]).toEqual([
    '3 days apart',
    '3 to 7 days apart',
    '1 day apart',
    undefined,
  ]);
  sequences[0]!.steps = steps;
});

test('whoever waits only for a step that is taken out is told of before the save', async () => {
  await showPanel('sequences');
  await on.editSequence('s');
  const queue = served.answers['/api/scheduled-emails'];
  served.answers['/api/scheduled-emails'] = {
    ok: true,
    scheduled: [
      { id: '1', contactId: 'a', sequenceId: 's', stepNum: 2 },
      { id: '2', contactId: 'b', sequenceId: 's', stepNum: 1 },
      { id: '3', contactId: 'b', sequenceId: 's', stepNum: 2 },
    ],
    names: {},
    leads: [],
  };
  on._seqStepRemove(1);
  const saving = on.saveSequence();
  await expect.poll(() => document.body.textContent).toContain('1 person waits for a step that you took out');
  [...document.querySelectorAll<HTMLButtonElement>('dialog button')].findLast(({ textContent }) => textContent === 'Cancel')?.click();
  await saving;
  served.answers['/api/scheduled-emails'] = queue;
  expect(sentTo('/api/sequence')).toEqual([]);
});

test('a step is moved on and on by one key, which stays with it and says where it is', async () => {
  await showPanel('sequences');
  await on.editSequence('s');
  on._seqStepAdd();
  on._seqStepKind(0, 'text');
  const press = (): string | null => {
    (document.activeElement as HTMLElement).click();
    return document.activeElement!.getAttribute('aria-label');
  };
  document.querySelector<HTMLElement>('[aria-label="Move down: step 1"]')!.focus();
  expect([press(), press()]).toEqual(['Move down: step 2', 'Move up: step 3']);
  expect(control('seqKind_2').value).toBe('text');
});

test('a step that was taken out comes back in its place', async () => {
  await showPanel('sequences');
  await on.editSequence('s');
  on._seqStepKind(0, 'text');
  on._seqStepSet(0, 'textBody', 'See you at the pier');
  on._seqStepRemove(0);
  [...document.querySelectorAll<HTMLElement>('#toasts button')].find(({ textContent }) => textContent === 'Undo')?.click();
  expect([control('seqKind_0').value, control('seqText_0').value]).toEqual(['text', 'See you at the pier']);
});

test('a template that is made from a step lands on that step', async () => {
  await showPanel('sequences');
  await on.editSequence('s');
  on._seqStepNewTemplate(1);
  followups.push({ id: 'new', name: 'New', subject: '', body: '' });
  await on._seqTemplatesChanged();
  expect(control('seqTemplate_1').value).toBe('new');
});

test('bulk actions need pending rows, and a failed edit keeps what was typed', async () => {
  await showPanel('scheduled');
  document.querySelector<HTMLElement>('#schedTable .tick-all')!.click();
  expect(control('schedCancelBtn').disabled).toBe(false);
  control('scheduleStatusFilter').value = 'sent';
  await on.loadScheduledQueue();
  expect(control('schedCancelBtn').disabled).toBe(true);
  // Twenty mails that were held for review go back in one press.
  expect(control('schedResumeBtn').hidden).toBe(true);
  control('scheduleStatusFilter').value = 'paused';
  await on.loadScheduledQueue();
  expect([control('schedResumeBtn').hidden, control('schedResumeBtn').disabled]).toEqual([false, false]);

  served.answers['/api/scheduled-emails/edit'] = { ok: false, error: 'It has gone.' };
  await on.openScheduleEditModal('r1');
  expect(control('scheduleEditRte').innerHTML).toBe('<div>One<br>two</div>');
  control('scheduleEditSubject').value = 'Hello';
  await on.applyScheduleEdit();
  expect(sentTo('/api/scheduled-emails/edit')).toEqual([{ id: 'r1', inlineSubject: 'Hello' }]);
  expect([control('scheduleEditError').textContent, control('scheduleEditSubject').value]).toEqual(['It has gone.', 'Hello']);
  expect([90e3, -47 * 36e5, 49 * 36e5].map((ms) => on._humanRelativeTime(new Date(ms), new Date(0)))).toEqual([
    'in 1m',
    '47h ago',
    'in 2d',
  ]);
});

test('follow-ups open on the overdue, and Run waits for a tick', async () => {
  const ann = { email: 'ann@x.io', firstName: 'Ann', lastName: 'Holm', company: '', nextType: 'Hello', linkedIn: '', nam: '' };
  const days = [4, 5, 6, 7, 8, 9, 10].map((day) => ({ date: `2027-01-${String(day).padStart(2, '0')}`, count: 0, contacts: [] }));
  served.answers['/api/followups'] = { ok: true, due: [], days, overdue: [ann] };
  await showPanel('followups');
  expect([control('followupDayLabel').textContent, control('followupRunBtn').disabled]).toEqual(['Overdue (1)', true]);
  document.querySelector<HTMLElement>('#followupList input')!.click();
  expect(control('followupRunBtn').disabled).toBe(false);
  for (let presses = 0; presses < 9; presses += 1) control('followupNextBtn').click();
  expect(control('followupDayLabel').textContent).toBe('Sun 1/10 (0)');
  expect(control('followupWeek').textContent).toMatch(/0\s*followups/);

  // The computer slept over night, and Bo is due by now.
  served.answers['/api/followups'] = { ok: true, due: [{ ...ann, email: 'bo@x.io' }], days, overdue: [ann] };
  void on.runFollowupScript();
  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('Send the follow-ups of 2 people now?');
  document.querySelector('dialog')?.close();
});

test('the test mail opens in the mail program from where its file is named', async () => {
  served.answers['/api/company-list'] = { companies: [] };
  served.answers['/api/test-followup'] = { ok: true, file: 'Hi Test.eml' };
  Object.assign(window, { _zvModeQ: () => '', openEmlInMail: vi.fn() });
  await showPanel('test');
  control('testTemplate').value = 'a';
  await on.runTest();
  [...document.querySelectorAll<HTMLElement>('#panel-test button')].find(({ textContent }) => textContent === 'out/Hi Test.eml')?.click();
  expect(on.openEmlInMail).toHaveBeenCalledWith('out/Hi Test.eml');
});

test('with nobody selected no dialog opens, and the page says why', async () => {
  Object.assign(window, { _getSelectionForType: () => ({ ids: [], items: [] }) });
  await on.openBulkEnrollModal();
  expect([document.querySelector('dialog'), control('toasts').textContent]).toEqual([
    null,
    expect.stringContaining('No contact is selected'),
  ]);
});

test('before many are enrolled it is said what their mails would leave out', async () => {
  Object.assign(window, { _getSelectionForType: () => ({ ids: ['a', 'b'], items: [{ id: 'a' }, { id: 'b' }] }) });
  served.answers['/api/sequences'] = { ok: true, sequences: [{ id: 's', name: 'Renewals' }] };
  served.answers['/api/sequence/empty-tokens'] = { ok: true, people: 2, tokens: [{ token: '{{Renewal Date}}', people: 2 }] };
  await on.openBulkEnrollModal();
  control('bulkEnrollSeq').value = 's';
  on._bulkEnrollPicked();
  await expect
    .poll(() => control('bulkEnrollEmpty').textContent)
    .toBe('Nothing on file stands for {{Renewal Date}} for all of them: these emails leave it out.');
  document.querySelector('dialog')?.close();
});

test('who was in no sequence is not counted among those taken out', async () => {
  Object.assign(window, { _getSelectionForType: () => ({ ids: ['a', 'b'], items: [{ id: 'a' }, { id: 'b' }] }) });
  served.answers['/api/sequence/unenroll'] = ({ contactId }: { contactId: string }) =>
    contactId === 'a' ? { ok: true, cancelled: 2, wasIn: true } : { ok: true, cancelled: 0, wasIn: false };
  on.openBulkUnenrollModal();
  await on._bulkUnenrollGo();
  expect(control('bulkUnenrollStatus').textContent).toBe('1 unenrolled · 2 scheduled emails cancelled · 1 in no sequence');
  document.querySelector('dialog')?.close();
});

test('whom the list of contacts enrolls stands there as enrolled at once', async () => {
  const readAgain = vi.fn();
  Object.assign(window, { fetchAllContacts: readAgain, _getSelectionForType: () => ({ ids: ['a'], items: [{ id: 'a' }] }) });
  served.answers['/api/sequence/enroll'] = { ok: true, enrolled: 1, blocked: 0 };
  panel({ key: 'allcontacts', label: 'Contacts', icon: 'grid', open: () => {} });
  for (const page of ['sequences', 'allcontacts']) {
    await showPanel(page);
    await on.openBulkEnrollModal();
    await on._bulkEnrollGo();
    document.querySelector('dialog')?.close();
  }
  expect(readAgain).toHaveBeenCalledOnce();
});

test('the consent chip changes only once the server has', async () => {
  document.body.innerHTML += `<p id="chip">${on._ctTextConsentChip({ id: 'c' })}</p>`;
  const press = (): Promise<void> => on._ctTextConsentToggle('c', 'none', control('chip').firstElementChild!);
  served.answers['/api/entity/contact/bulk-update'] = { ok: true, failed: 1, results: [{ ok: false }] };
  await press();
  expect(control('chip').textContent).toBe('Texts: not asked');
  served.answers['/api/entity/contact/bulk-update'] = { ok: true, failed: 0, results: [] };
  await press();
  expect(control('chip').textContent).toBe('Texts OK');
});

test('a person’s page shows a waiting text as they will read it, a lead’s too', () => {
  const place = { mode: 'entity' as const, scope: '', docs: [] };
  const waitingSteps = [{ id: 't', channel: 'text' as const, textBody: 'Hi {{FirstName}}', who: '', isLead: true }];
  for (const [type, record] of Object.entries({ contact: { id: 'c', firstName: 'Lea' }, lead: { id: 'l', name: 'Lea Lund' } })) {
    const drawn = SECTION_REGISTRY['sequences']!.renderEntity!({ type, id: record.id, record, waitingSteps, ...place });
    expect(String((drawn as Html).text)).toContain('Hi Lea<');
  }
});
