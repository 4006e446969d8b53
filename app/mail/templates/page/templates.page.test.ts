import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const served = serve({});
vi.spyOn(console, 'debug').mockReturnValue();
const unsafe = '<img src="data:," onerror="window.ran = 1"><a href="java&#9;script:run()">x</a><form><input></form>';
const followups = [
  { id: 'f1', name: 'Hello', subject: 'For {{FirstName}}', body: `<p>Hello {{firstname}}, {{ FirstName }} INSERTTABLE</p>${unsafe}` },
  {
    id: 'f2',
    name: 'Built',
    body: '<p>As it was saved</p>',
    blocks: [{ id: 'b1', t: 'text', html: unsafe }],
    eventId: 'e1',
    eventName: 'Fair',
  },
];
const answers = {
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/followup-templates': { ok: true, followups },
  '/api/followup-template': { ok: true },
  '/api/oneoff-templates': { ok: true, templates: [] },
  '/api/scheduled-emails': { ok: true },
  '/api/email/send': { ok: true },
};
served.answers = { ...answers };
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const get = <Type extends HTMLElement = HTMLInputElement>(id: string): Type => document.getElementById(id) as Type;
const sent = (path: string): Record<string, unknown>[] => served.asked.filter((one) => one.path === path).map(({ body }) => body as never);
const unknown = { lastName: '', jobTitle: '', companyId: '', company: '', url: '' };

beforeEach(async () => {
  served.answers = { ...answers };
  await on.loadFollowupLibrary();
  served.asked = [];
  for (const name of ['Ann', 'Bo']) {
    const email = `${name.toLowerCase()}@x.example`;
    on._entityContactObjs[email] = { ...unknown, email, id: `p-${name}`, name, firstName: name };
  }
});
afterEach(async () => {
  expect(document.querySelector('dialog :is([onerror], [href^=java], form form)')).toBeNull();
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
  vi.restoreAllMocks();
});

test('who deletes a template is told which planned emails that stops', async () => {
  const planned = ['f1', 'f1', 'f2'].map((followupId, at) => ({ id: `s${at}`, followupId, status: 'pending' }));
  served.answers['/api/scheduled-emails'] = { ok: true, scheduled: planned, names: {}, leads: [] };
  const deleting = on.deleteFollowupTemplate('f1');
  await vi.waitFor(() => expect(get('confirmModal')?.textContent).toContain('2 emails waiting to go out with it will not be sent.'));
  get<HTMLDialogElement>('confirmModal').close();
  await deleting;
  expect(sent('/api/followup-template')).toEqual([]);
});

test('a file that is dropped on a template’s text is answered: only pictures stand in it', () => {
  on.editFollowupTemplate('f1');
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File(['A plan'], 'Plan.txt', { type: 'text/plain' }));
  const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
  get('fuBodyRte').dispatchEvent(drop);
  expect([drop.defaultPrevented, get('toasts')?.textContent]).toEqual([true, expect.stringContaining('Not an image')]);
});

test('a photo that is pasted into a template stands in it, as large as a mail can carry it', async () => {
  const photo = Object.assign(document.createElement('canvas'), { width: 3000, height: 600 });
  const taken = await new Promise<Blob | null>((done) => photo.toBlob(done));
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File([taken!], 'stand.png', { type: 'image/png' }));
  on.editFollowupTemplate('f1');
  get('fuBodyRte').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  await expect.poll(() => get('fuPreview').querySelector<HTMLImageElement>('img[alt=stand]')?.naturalWidth).toBe(1200);
});

test('the editor previews with samples, completes a link, and takes a token where the user types', async () => {
  on.editFollowupTemplate('f1');
  expect(get('fuPreview').textContent).toContain('Hello Alex, {{ FirstName }}');
  on._rteSetHtml('fuBodyRte', '');
  on._rteInsertLink('fuBodyRte');
  await userEvent.keyboard('harlow.example{Enter}');
  expect(get('fuBody').value).toContain('href="https://harlow.example"');

  on._rteToggleCode('fuBodyRte', 'fuBody');
  get('fuBody').setSelectionRange(0, 0);
  on._rteInsertVar('fuBodyRte', 'fuBody', '{{LastName}}');
  expect(get('fuPreview').textContent).toMatch(/^Smith/);
  await on.saveFollowupTemplate();
  expect(sent('/api/followup-template')).toEqual([{ id: 'f1', body: expect.stringMatching(/^\{\{LastName\}\}<a/) }]);
});

test('a built template opens as blocks in its folder; leaving them keeps the mail as HTML', async () => {
  on.editFollowupTemplate('f2');
  on._ebOpen(0);
  on._ebAdd('button');
  expect(get('fuPreview').textContent).not.toContain('Open');
  on._ebSet(1, 'url', 'harlow.example');
  on._ebSet(1, 'color', 'red;background:url(x)');
  on._ebMove(1, -1);
  expect([on._eb.on, on._eb.blocks.map(({ t }) => t), get('fuEventFolder').value]).toEqual([true, ['button', 'text'], 'e1']);
  void on._ebToggle(false);
  expect(get('fuBody').value).toMatch(/#9333ea.*href="https:\/\/harlow\.example"/s);
  // It follows the blocks until somebody writes in it.
  void on._ebToggle(true);
  on._ebSet(0, 'text', 'Come along');
  void on._ebToggle(false);
  expect(get('fuBody').value).toContain('Come along');
  on._rteSetHtml('fuBodyRte', '<p>By hand</p>');
  const returning = on._ebToggle(true);
  await vi.waitFor(() => expect(get('confirmTitle')?.textContent).toBe('Go back to the blocks?'));
  get<HTMLDialogElement>('confirmModal').close();
  await returning;
  expect([on._eb.on, get('fuBody').value]).toEqual([false, '<p>By hand</p>']);

  served.answers['/api/followup-template'] = { ok: false, error: 'The disk is full.' };
  await on.saveFollowupTemplate();
  expect(get<HTMLDialogElement>('followupEditorModal').open).toBe(true);
});

test('an invitation that is built from an event’s page says what is on, when and where, in words', async () => {
  const record = { name: 'Cold room supper', date: '2027-01-14', time: '6:30 PM CET', location: 'Our showroom', address: 'Quay 4' };
  vi.stubGlobal('_entityDetailState', { type: 'marketing_event', id: 'e1', record });
  await on._evEmailEdit('f1');
  void on._ebToggle(true);
  await on._ebStart('invite');
  const rows = [
    { l: 'When', v: 'Thursday, January 14, 2027 · 6:30 PM CET' },
    { l: 'Where', v: 'Our showroom, Quay 4' },
  ];
  expect(on._eb.blocks).toContainEqual(expect.objectContaining({ t: 'details', eyebrow: 'Event', title: record.name, rows }));
  vi.unstubAllGlobals();
});

test('recipients come from the account, the book or the keyboard, each once', async () => {
  served.answers['/api/allcontacts'] = {
    contacts: [{ email: 'ANN@x.example' }, { id: 'p9', email: 'bodil@y.example', firstName: 'Bodil' }],
  };
  on._openEntityEngageModal('email', ['ann@x.example']);
  get('engRecipAdd').focus();
  await userEvent.keyboard('bo');
  await vi.waitFor(() => expect(on._engRecipHits.map(({ name, src }) => `${name} ${src}`)).toEqual(['Bo account', 'Bodil crm']));
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  served.answers['/api/allcontacts'] = { contacts: [] };
  await userEvent.keyboard('new@z{Enter}.example{Enter}');
  expect(on._engRecipients()).toEqual(['ann@x.example', 'bodil@y.example', 'new@z.example']);
});

test('Enter takes the person whom the user went to, also when more are found meanwhile; nobody from elsewhere joins the account', async () => {
  const bodil = { id: 'p9', email: 'bodil@y.example', firstName: 'Bodil' };
  served.answers['/api/allcontacts'] = { contacts: [bodil] };
  on._entityContactObjs['info@x.example'] = { ...unknown, email: 'info@x.example', id: 'p-i', name: 'info@x.example', firstName: '' };
  on._entityContactObjs['bob@x.example'] = { ...unknown, email: 'bob@x.example', id: 'p-b', name: 'Bob', firstName: 'Bob' };
  on._openEntityEngageModal('email', ['ann@x.example']);
  get('engRecipAdd').focus();
  await userEvent.keyboard('bo{ArrowDown}');
  await vi.waitFor(() => expect(on._engRecipHits).toHaveLength(3));
  await userEvent.keyboard('{Enter}');
  expect(on._engRecipients()).toEqual(['ann@x.example', 'bob@x.example']);

  await userEvent.keyboard('bodil');
  await vi.waitFor(() => expect(on._engRecipHits).toHaveLength(1));
  await userEvent.keyboard('{Enter}');
  on._engRemoveRecipient(bodil.email);
  const offered = on._engRecipLocal('').map(({ email }) => email);
  expect(offered).toContain('info@x.example');
  expect(offered).not.toContain(bodil.email);
});

test('recipients are added as they are pasted, and a whole address means nobody whose address only ends like it', async () => {
  on._openEntityEngageModal('email', ['ann@x.example']);
  const enter = async (text: string): Promise<void> => {
    get('engRecipAdd').focus();
    await userEvent.fill(get('engRecipAdd'), text);
    await userEvent.keyboard('{Enter}');
  };
  served.answers['/api/allcontacts'] = { contacts: [] };
  await enter('Ruth O’Neil <ruth@y.example>; ANN@x.example, cy@y.example');
  await enter('o@x.example');
  // A column of a spreadsheet comes with blanks between its lines.
  await enter('ed@y.example fay@y.example');
  await enter('Gil Orr <gil@y.example> Hal <hal@y.example>');
  await userEvent.fill(get('engRecipAdd'), 'Bo Ode <bo@x.example>');
  expect(on._engRecipHits).toMatchObject([{ email: 'bo@x.example', src: 'account' }]);
  const column = ['ed', 'fay', 'gil', 'hal'].map((name) => `${name}@y.example`);
  expect(on._engRecipients()).toEqual(['ann@x.example', 'ruth@y.example', 'cy@y.example', 'o@x.example', ...column]);
  expect(on._entityContactObjs['ruth@y.example']).toMatchObject({ name: 'Ruth O’Neil', firstName: 'Ruth' });
  await userEvent.fill(get('engRecipAdd'), 'di@y');
  await on._entityEngageSend();
  expect([get<HTMLDialogElement>('entityEngageOverlay').open, get('engRecipAdd').value]).toEqual([true, 'di@y']);
});

test('a template takes the place of what the user wrote only after a question, and of another template at once', async () => {
  on._openEntityEngageModal('email', ['ann@x.example']);
  await on._entityEnsureTemplates();
  await on._entityEngageLoadTemplate('f1');
  await on._entityEngageLoadTemplate('f2');
  expect(get('engRte').textContent).toBe('As it was saved');
  get('engRte').append(' and changed');
  const loading = on._entityEngageLoadTemplate('f1');
  await vi.waitFor(() => expect(get('confirmTitle')?.textContent).toBe('Replace what you typed?'));
  get<HTMLDialogElement>('confirmModal').close();
  await loading;
  expect(get('engRte').textContent).toBe('As it was saved and changed');
});

test('a mail that is written after a record’s page was left has nothing to do with its account', async () => {
  const page = { type: 'company', id: 'c9', record: { id: 'c9' } };
  on._entityDetailState = { ...page, mountEl: document.createElement('div') };
  on._openEntityEngageModal('email', ['ann@x.example']);
  get('engSubject').value = 'Hello';
  on._engApplyToEditor('<p>Hello there</p>');
  expect(on._engRecipLocal('')).toEqual([]);
  await on._entityEngageSend();
  expect(on._mailCtx?.companyId).toBe('');
  on._mailJustSent = true;
  await on._inboxComposeClose();
  on._entityDetailState = null;
});

test('for several people the tokens are named before the mail goes, and its follow-ups are scheduled only after it has', async () => {
  on._openEntityEngageModal('email', ['ann@x.example', 'bo@x.example', 'new@z.example']);
  await on._entityEnsureTemplates();
  on._entityEngageLoadTemplate('f1');
  for (let count = 0; count < 4; count++) on._engAddFollowupRow();
  const rows = [...get('engFollowupRows').children];
  for (const { id } of rows.slice(0, 2)) on._engFuLoadTpl(id, 'f1');
  // Whoever changes a word of it keeps its paragraphs.
  expect((rows[0]!.querySelector('.eng-fu-body') as HTMLInputElement).value).toBe('Hello {{firstname}}, {{ FirstName }} INSERTTABLE\n\nx');
  (rows[1]!.querySelector('.eng-fu-body') as HTMLInputElement).value = 'One\n\nTwo';
  await on._entityEngageSend();
  get('inbCmpTo2').value = 'ann@x.example, new@z.example, Cleo@y.example';
  // Whom this window has not shown, the book knows.
  served.answers['/api/people/enrich'] = { ok: true, people: { 'cleo@y.example': { contactId: 'p-Cleo' }, 'new@z.example': null } };
  const sending = on._mailComposeSend();
  await vi.waitFor(() => expect(get('confirmTitle')?.textContent).toMatch(/^Not filled in: \{\{FirstName\}\}/));
  expect([rows.length, sent('/api/scheduled-emails')]).toEqual([3, []]);
  get('confirmOkBtn').click();
  await sending;

  await vi.waitFor(() => expect(get('toasts').textContent).toContain('✓ Scheduled 4 follow-ups (1 contact missing an id, skipped)'));
  const queued = sent('/api/scheduled-emails');
  expect(queued).toMatchObject([
    { contactId: 'p-Ann', followupId: 'f1' },
    { contactId: 'p-Ann', followupName: 'Hello', inlineBody: '<p>One</p><p>Two</p>' },
    { contactId: 'p-Cleo', followupId: 'f1' },
    { contactId: 'p-Cleo', followupName: 'Hello' },
  ]);
  expect(queued.map(({ dueAt }) => Math.round((Date.parse(String(dueAt)) - Date.now()) / 86_400_000))).toEqual([3, 6, 3, 6]);
});

test('one of three takes goes into the mail, and the others away', async () => {
  served.answers['/api/email/variants'] = {
    ok: true,
    variants: [
      { label: 'Short and direct', subject: 'Ice', body: 'Hi Ann,\n\n<b>40</b>' },
      { subject: '', body: 'Two' },
    ],
  };
  on._openEntityEngageModal('email', ['ann@x.example', 'bo@x.example']);
  const press = (label: string): void => [...document.querySelectorAll('button')].find((one) => one.textContent === label)!.click();
  press('3 variants');
  await vi.waitFor(() => expect(get('engVariantsPane').textContent).toContain('Variant 2'));
  press('Use this');
  expect([get('engSubject').value, get('engRte').innerText, get('engVariantsPane').textContent]).toEqual([
    'Ice',
    'Hi Ann,\n\n<b>40</b>',
    '',
  ]);
  expect(get('engBody').value).toContain('&lt;b&gt;40');
  expect(sent('/api/email/variants')).toMatchObject([{ to: 'ann@x.example, bo@x.example', count: 3 }]);
});

test('one refusal doesn’t stop the others from being enrolled', async () => {
  served.answers['/api/sequences'] = { ok: true, sequences: [{ id: 's1', name: 'Welcome' }] };
  served.answers['/api/enroll-sequence'] = ({ email }: { email: string }) => ({
    ok: email !== 'ann@x.example',
    blocked: [{ reason: 'opted out' }],
  });
  on._openEntityEngageModal('enroll', ['ann@x.example', 'bo@x.example']);
  await vi.waitFor(() => expect(get<HTMLSelectElement>('engSeq').length).toBe(2));
  get('engSeq').value = 's1';
  await on._entityEngageEnroll();
  expect(get('engStatus').textContent).toBe('✓ Enrolled 1 · 1 skipped\nann@x.example: opted out');
});

test('who writes to people before there is a template writes one on the way', async () => {
  const selection = vi.spyOn(on, '_getSelectionForType').mockReturnValue({ ids: ['p1'], items: [{ id: 'p1', email: 'ann@x.example' }] });
  served.answers['/api/followup-templates'] = { ok: true, followups: [] };
  await on.openBulkEmailModal();
  expect(get('bulkEmailStatus').textContent).toContain('There are no templates yet.');
  get('bulkEmailStatus').querySelector('button')!.click();
  await vi.waitFor(() => expect(get('fuName')).toBeTruthy());
  get('fuName').value = 'News';
  served.answers['/api/followup-templates'] = { ok: true, followups };
  await on.saveFollowupTemplate();
  expect([get<HTMLSelectElement>('bulkEmailTemplate').length > 1, get('bulkEmailStatus').textContent]).toEqual([true, '']);
  get<HTMLDialogElement>('bulkEmailModal').close();
  selection.mockRestore();
});

test('message files wait for a check that passed', async () => {
  const items = [
    { id: 'p1', email: 'ann@x.example', phone: '5' },
    { id: 'p2', name: 'No address' },
  ];
  const selection = vi.spyOn(on, '_getSelectionForType').mockReturnValue({ ids: [], items: [] });
  await on.openBulkEmailModal();
  expect([get('bulkEmailModal'), get('toasts').textContent]).toEqual([null, expect.stringContaining('No contact is selected')]);
  selection.mockReturnValue({ ids: ['p1', 'p2'], items });
  served.answers['/api/generate-oneoff'] = { ok: true, generated: [{}] };
  await on.openBulkEmailModal();
  get('bulkEmailTemplate').value = 'f1';
  await on.onBulkEmailTemplateChange();
  expect(get('bulkEmailPreview').textContent).toContain('Hello FirstName, {{ FirstName }} [PSI table]');
  const checks = [
    [{ ok: false, error: 'Broken.' }, /could not be checked/],
    [{ ok: true, blocked: [{ email: 'ann@x.example', reason: 'opted out' }] }, /^Blocked:\nann@x.example — opted out$/],
    [{ ok: true, blocked: [] }, /^✓ 1 .eml files saved to out\/$/],
  ] as const;
  for (const [checked, said] of checks) {
    served.answers['/api/check-contacts'] = checked;
    await on.runBulkEmail();
    expect(get('bulkEmailStatus').textContent).toMatch(said);
  }
  expect(sent('/api/generate-oneoff')).toEqual([
    { contacts: [{ id: 'p1', email: 'ann@x.example' }], followupId: 'f1', subject: '', openFolder: true },
  ]);
});

test('a one-off’s views agree, and its preview marks the tokens in its words alone', async () => {
  await on._oneoffOpen();
  on._applyOneoffContent('detail', 'Hi', `<p>Hi {{FirstName}}</p><p><a href="{{Url}}">{{prev_subject}}</a><br>you</p>${unsafe}`);
  expect(get('detailOneoffText').value).toBe('Hi {{FirstName}}\n\n{{prev_subject}}\nyou\n\nx');
  on.switchOneoffEditor('detail', 'preview');
  const marks = [...get('detailOneoffPreview').querySelectorAll('span')].map(({ textContent, title }) => [textContent, title]);
  expect(marks).toEqual([
    ['Alex', '{{FirstName}}'],
    ['{{prev_subject}}', 'filled per contact at send'],
  ]);
  expect(get('detailOneoffPreview').querySelector('a')?.getAttribute('href')).toBe('{{Url}}');
});

test('message files are for the people of the open record, and never for those of the one before', async () => {
  const whom = async (type: string, record: object): Promise<string | undefined> => {
    on._entityDetailState = { type, id: 'r1', record: { id: 'r1', ...record } } as typeof on._entityDetailState;
    await on._oneoffOpen();
    return get('oneoffModal').querySelector('p')?.textContent;
  };
  const link = (id: string, email?: string): object => ({ entityType: 'contact', entityId: id, record: { id, email } });
  served.answers['/api/entity-links/r1'] = { ok: true, links: [link('p1', 'cy@x.example'), link('p2')], dangling: 0 };
  expect(await whom('contact', { firstName: 'Dr. Di', lastName: 'Lee' })).toBe('Nobody here has an email address.');
  // As the file will greet them.
  expect(on._oneoffPreviewSubst('{{FirstName}}')).toContain('>Di<');
  expect(await whom('opportunity', {})).toBe('For cy@x.example, to be sent from your mail program.');
  on._entityDetailState = null;
});

test('files that are generated again bring no second follow-up', async () => {
  on._entityDetailState = { type: 'contact', id: 'p1', record: { id: 'p1', email: 'di@x.example' } } as typeof on._entityDetailState;
  served.answers['/api/check-contacts'] = { ok: true, blocked: [], warnings: [] };
  served.answers['/api/generate-oneoff'] = { ok: true, generated: [{ file: 'Di.eml', email: 'di@x.example', contactId: 'p1' }] };
  await on._oneoffOpen();
  on._oneoffAddFollowup('detail');
  document.querySelector<HTMLTextAreaElement>('.fu-body-input')!.value = 'Any questions?';
  await on.generateOneoffEmails('detail');
  get('detailOneoffGenBtn').disabled = false;
  await on.generateOneoffEmails('detail');
  expect([sent('/api/generate-oneoff').length, sent('/api/scheduled-emails').length]).toEqual([2, 1]);

  // One that is typed after that is not planned yet, and closing would lose it.
  on._oneoffAddFollowup('detail');
  document.querySelector<HTMLTextAreaElement>('.fu-body-input')!.value = 'And now?';
  void on._oneoffClose('detail');
  await vi.waitFor(() => expect(get('confirmTitle')?.textContent).toMatch(/^Discard/));
  get<HTMLDialogElement>('confirmModal').close();
  on._entityDetailState = null;
});
