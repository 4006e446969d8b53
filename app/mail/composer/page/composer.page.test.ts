import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import type { ComposeMode, ComposeOptions } from '../shared/compose.ts';

openFrame();
const served = serve({});
vi.spyOn(console, 'debug').mockReturnValue();
const answers = {
  '/api/config': { userEmail: 'me@quill.example', signature: 'Elin\nQuill' },
  '/api/entity-types': { ok: true, types: {} },
  '/api/drafts/save': ({ id }: { id: string }) => ({ ok: true, id }),
  '/api/drafts/delete': { ok: true },
  '/api/email/send': { ok: true, via: 'smtp' },
};
served.answers = { ...answers };
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { tellOfLeftDraft } = await import('./compose/drafts.ts');
await on._zvCfgEnsure();

const get = <Type extends HTMLElement = HTMLInputElement>(id: string): Type => document.getElementById(id) as Type;
const sent = (path: string): Record<string, string>[] => served.asked.filter((one) => one.path === path).map(({ body }) => body as never);
const toasts = (): string => get('toasts')?.textContent.replace(/\s+/g, ' ') ?? '';
const message = (more: Partial<InboxMessage> = {}): InboxMessage => ({
  id: 'local-1',
  dir: 'in',
  from: 'Dana Castell <dana@marsvik.example>',
  to: 'me@quill.example, tom@marsvik.example',
  cc: 'Tom <TOM@marsvik.example>, ruth@marsvik.example',
  subject: 'RE: Sensors',
  at: '2026-03-01T10:00:00Z',
  body: 'When do they come?',
  ...more,
});

beforeEach(() => {
  served.answers = { ...answers };
  served.asked = [];
  localStorage.clear();
  get('toasts')?.replaceChildren();
});
afterEach(async () => {
  served.answers = { ...answers };
  await on._mailComposeDiscard();
});

test('a line that becomes a list is written on at its end', async () => {
  const editor = Object.assign(document.createElement('div'), { id: 'anyRte', contentEditable: 'true' });
  document.body.append(editor);
  editor.innerHTML = '<div>First</div><div>Two <b>doors</b></div>';
  editor.focus();
  getSelection()!.collapse(editor.querySelector('b')!.firstChild, 5);
  for (const list of ['insertUnorderedList', 'insertOrderedList']) {
    on._rteCmd('anyRte', list);
    await userEvent.keyboard('!');
  }
  expect([editor.querySelectorAll('li').length, editor.textContent]).toEqual([1, 'FirstTwo doors!!']);
  editor.remove();
});

test.each<[ComposeMode, ComposeOptions, string[]]>([
  ['reply', {}, ['dana@marsvik.example', '', 'Re: Sensors']],
  ['replyall', {}, ['dana@marsvik.example, tom@marsvik.example', 'ruth@marsvik.example', 'Re: Sensors']],
  ['replyall', { cc: '', subject: 'Other' }, ['dana@marsvik.example, tom@marsvik.example', '', 'Other']],
  ['forward', {}, ['', '', 'Fwd: Sensors']],
  [
    'reply',
    { title: 'Sensors', msgs: [message({ subject: 'Prices (was: Sensors)' })] },
    ['dana@marsvik.example', '', 'Re: Prices (was: Sensors)'],
  ],
  ['reply', { msgs: [message({ replyTo: 'Bo <bo@b.example>' })] }, ['bo@b.example', '', 'Re: Sensors']],
  ['reply', { msgs: [message({ replyTo: 'me@quill.example' })] }, ['dana@marsvik.example', '', 'Re: Sensors']],
])('%s with %j', async (mode, given, wanted) => {
  await on._mailCompose({ mode, msgs: [message()], ...given });
  expect(['inbCmpTo2', 'inbCmpCc2', 'inbCmpSubj2'].map((id) => get(id).value)).toEqual(wanted);
});

test('an answer is filed under the account of the mail that it answers, a forward under none', async () => {
  const accounts = [];
  for (const [mode, companyId] of [
    ['reply', 'c1'],
    ['reply', 'em:dana@marsvik.example'],
    ['forward', 'c1'],
  ] as const) {
    await on._mailCompose({ mode, msgs: [message({ companyId })] });
    accounts.push(on._mailCtx?.companyId);
  }
  expect(accounts).toEqual(['c1', '', '']);
});

test('what colleagues said among themselves goes into an answer to them, and to nobody else', async () => {
  const aside = message({ id: 'local-2', from: 'Kim <kim@quill.example>', to: 'me@quill.example', cc: '', body: 'They are desperate.' });
  const later = message({ id: 'local-3', at: '2026-03-02T10:00:00Z', body: 'Any news?' });
  const msgs = [message(), { ...aside, at: '2026-03-01T11:00:00Z' }, later];
  for (const [mode, replyToId, isQuoted] of [
    ['reply', 'local-3', false],
    ['forward', 'local-1', false],
    ['reply', 'local-2', true],
  ] as const) {
    on._inboxThreadData['aside'] = { key: 'aside', title: 'Sensors', msgs, replyToId };
    await on._mailCompose({ mode, hash: 'aside' });
    const words = get('inbCmpBody2').textContent;
    expect([words.includes('desperate'), words.includes('When do they come?')]).toEqual([isQuoted, true]);
  }
});

test('a word to one customer goes to another with no answer, unless that one’s mail came out of it', async () => {
  const dana = message({ to: 'me@quill.example', cc: 'tom@marsvik.example', messageId: '<first@a>' });
  const mine = { dir: 'out', from: 'me@quill.example', cc: '', inReplyTo: '<first@a>' } as const;
  const aside = message({ ...mine, id: 'local-2', to: 'dana@marsvik.example', messageId: '<aside@a>', body: 'Keep the margin from Tom.' });
  const tom = message({
    id: 'local-3',
    from: 'tom@marsvik.example',
    to: 'me@quill.example',
    cc: '',
    body: 'And the plan?',
    messageId: '<tom@a>',
  });
  const quotes = async (inReplyTo: string, from = tom.from): Promise<boolean[]> => {
    const msgs = [dana, aside, { ...tom, from, inReplyTo }].map((one, at) => ({ ...one, at: `2026-03-0${at + 1}T10:00:00Z` }));
    on._inboxThreadData['word'] = { key: 'word', title: 'Sensors', msgs, replyToId: 'local-3' };
    await on._mailCompose({ mode: 'reply', hash: 'word' });
    const words = get('inbCmpBody2').textContent;
    return ['When do they come?', 'Keep the margin', 'And the plan?'].map((text) => words.includes(text));
  };
  expect(await quotes('<first@a>')).toEqual([true, false, true]);
  expect(await quotes('<aside@a>')).toEqual([true, true, true]);
  // Dana answers from another address.
  expect(await quotes('<aside@a>', 'dana@home.example')).toEqual([true, true, true]);
});

test('numbered points keep their numbers in the conversation under a reply', async () => {
  const points = message({ id: 'm7', body: 'Wide doors\nHigh gates', bodyHtml: '<ol><li>Wide doors</li><li>High gates</li></ol>' });
  served.answers['/api/inbox/message'] = { ok: true, message: points };
  await on._mailCompose({ mode: 'reply', title: 'Sensors', msgs: [points] });
  const quoted = (): (string | null)[] => [...document.querySelectorAll('[data-zvquote] ol li')].map(({ textContent }) => textContent);
  await expect.poll(quoted).toEqual(['Wide doors', 'High gates']);
});

test('a plain forward hands on the whole message, with the history that it quotes', async () => {
  const bodyHtml = '<p>New words</p><div>On Mar 1, 2026 at 9:00, Elin wrote:</div><blockquote>Old words</blockquote>';
  served.answers['/api/inbox/message'] = { ok: true, message: message({ id: 'm1', bodyHtml }) };
  localStorage.setItem('zovira_reply_style', 'raw');
  await on._mailCompose({ mode: 'forward', msgs: [message({ id: 'm1' })] });
  await vi.waitFor(() => expect(document.querySelector('[data-zvqbody]')?.textContent).toContain('Old words'));
  expect(document.querySelector('[data-zvquote]')?.textContent).toMatch(/Dana Castell <dana@marsvik.example> wrote:New words/);
});

test('what is typed is replaced by the AI’s text only after a yes, and never what is typed meanwhile', async () => {
  const written = Promise.withResolvers<object>();
  served.answers['/api/email/variants'] = () => written.promise;
  await on._mailCompose({ to: 'ann@a.example', subject: 'Sensors', body: 'Mine' });
  const pressed = document.querySelector<HTMLButtonElement>('.composer .btn')!;
  const refused = on._mailGenerate('', pressed);
  get<HTMLDialogElement>('confirmModal').close();
  await refused;
  expect([sent('/api/email/variants'), get('inbCmpBody2').textContent]).toEqual([[], 'Mine']);
  const accepted = on._mailGenerate('', pressed);
  get('confirmOkBtn').click();
  await vi.waitFor(() => expect(sent('/api/email/variants')).toHaveLength(1));
  get('inbCmpBody2').append(' and more');
  written.resolve({ ok: true, variants: [{ subject: '', body: 'Written' }] });
  await accepted;
  expect(get('inbCmpBody2').textContent).toBe('WrittenMine and more');
});

test('a reply leaves from the mailbox that the mail came to, whichever a mail before it was sent from', async () => {
  const before = on._zvCfgCache;
  on._zvCfgCache = { ...before, sendsFrom: ['me@quill.example', 'elin@home.example'] };
  on._mailFromPicked('me@quill.example');
  await on._mailCompose({ mode: 'reply', msgs: [message({ accountEmail: 'elin@home.example' })], body: 'Tuesday.' });
  on._zvCfgCache = before;
  on._mailFromPicked('');
  await on._mailComposeSend();
  expect(sent('/api/email/send')[0]).toMatchObject({ fromAccount: 'elin@home.example' });
});

test('a mail that is written from the page of a rental names it, also once it waited as a draft', async () => {
  const rental = { type: 'rental', id: 'Rent-1', record: { id: 'Rent-1' } };
  served.answers['/api/drafts/read'] = {
    ok: true,
    draft: { id: 'Draft-1', to: 'ola@brick.example', bodyHtml: 'Friday.', recordId: 'Rent-1' },
  };
  const [page, type] = [on._entityDetailState, vi.spyOn(on, '_edtDef').mockReturnValue({ type: 'rental', fields: [] } as never)];
  Object.assign(on, { _entityDetailState: rental });
  await showPanel('record');
  await on._mailCompose({ to: 'ola@brick.example', body: 'Friday.' });
  Object.assign(on, { _entityDetailState: page });
  type.mockRestore();
  await on.goPanel('summary');
  await on._mailComposeSend();
  await on._inboxOpenDraft('Draft-1');
  await on._mailComposeSend();
  await on._mailCompose({ to: 'ola@brick.example', body: 'Monday.' });
  await on._mailComposeSend();
  expect(sent('/api/email/send').map(({ recordId }) => recordId)).toEqual(['Rent-1', 'Rent-1', undefined]);
  expect(sent('/api/drafts/save')[0]).toMatchObject({ recordId: 'Rent-1' });
});

test('an answer is signed for the mailbox that it leaves from, and names that one to its readers', async () => {
  const config = { sendsFrom: ['me@quill.example'], gmailEmail: 'elin@gmail.com', outlookAccount: 'me@quill.example' };
  served.answers['/api/config'] = { ...answers['/api/config'], ...config };
  const before = on._zvCfgCache;
  on._zvCfgCache = { ...before, ...config };
  // It came to a private mailbox, which is not the one that sends.
  await on._mailCompose({ mode: 'reply', msgs: [message({ accountEmail: 'elin@gmail.com', to: 'elin@gmail.com' })] });
  await on._mailArrived(get('inbCmpBody2'));
  expect(get('inbCmpBody2').querySelector('[data-zv-sig]')).not.toBeNull();
  expect(get('inbCmpBody2').querySelector('[data-zv-pplfooter]')?.textContent).toMatch(/me@quill\.example(?!.*elin@gmail\.com)/s);
  await on._inboxComposeClose();
  on._zvCfgCache = before;
});

test('a mail waits for what is being attached, and stays when that can’t come', async () => {
  const file = (name: string, size: number): File => new File([new Uint8Array(size)], name);
  await on._mailCompose({ to: 'ann@a.example', body: 'See the plans' });
  void on._mailAttachAll([file('a.pdf', 3_000_000), file('b.pdf', 0)]);
  await on._mailComposeSend();
  expect([sent('/api/email/send'), get('inbCmpStatus2').textContent]).toEqual([[], expect.stringContaining('could not be attached')]);
  void on._mailAttachAll([file('c.pdf', 3_000_000)]);
  await on._mailComposeSend();
  const names = sent('/api/email/send').map(({ attachments }) => (attachments as unknown as File[]).map(({ name }) => name));
  expect(names).toEqual([['a.pdf', 'c.pdf']]);
});

test('a window that is closed while its mail leaves puts nothing under Drafts', async () => {
  await on._mailCompose({ to: 'ann@a.example' });
  get('inbCmpBody2').textContent = 'The plans are done.';
  const left = Promise.withResolvers<object>();
  served.answers['/api/email/send'] = () => left.promise;
  const sending = on._mailComposeSend();
  await vi.waitFor(() => expect(sent('/api/email/send')).toHaveLength(1));
  dispatchEvent(new Event('pagehide'));
  expect(Object.keys(localStorage).filter((key) => key.includes('draft'))).toEqual([]);
  // The draft goes with the mail; should that fail, its words are safe.
  expect([sent('/api/email/send')[0]?.['draftId'], sent('/api/drafts/save')[0]?.['body']]).toEqual([
    expect.stringMatching(/^Draft-/),
    'The plans are done.',
  ]);
  left.resolve({ ok: true, via: 'smtp' });
  await sending;
});

test('a mail whose pane was closed, or whose window came back after a restart, is told of while it is a draft', async () => {
  const { tellOfLeftDraft } = await import('./compose/drafts.ts');
  const closePane = (): void => {
    sessionStorage.setItem('zovira_left_draft', 'Draft-7');
    dispatchEvent(new StorageEvent('storage', { key: 'zovira_left_draft', newValue: 'Draft-7' }));
  };
  served.answers['/api/drafts/read'] = { ok: false, error: 'It was sent.' };
  closePane();
  await vi.waitFor(() => expect(served.asked.some(({ path }) => path === '/api/drafts/read')).toBe(true));
  expect(toasts()).toBe('');
  served.answers['/api/drafts/read'] = { ok: true, draft: {} };
  closePane();
  await vi.waitFor(() => expect(toasts()).toContain('is under Drafts'));

  // It was sent elsewhere while it was written on here: the words that came since have an id of their own.
  get('toasts').replaceChildren();
  localStorage.setItem('zovira_unsaved_draft_Draft-7', JSON.stringify({ id: 'Draft-7', body: 'More' }));
  Object.assign(served.answers, {
    '/api/drafts/read': { ok: false, error: 'It was sent.' },
    '/api/drafts/save': { ok: true, id: 'Draft-9' },
  });
  closePane();
  await vi.waitFor(() => expect(get('toasts').innerHTML).toContain('Draft-9'));
  served.answers['/api/drafts/read'] = { ok: true, draft: {} };

  get('toasts').replaceChildren();
  const before = location.href;
  history.replaceState(null, '', '?zvdraft=Draft-8');
  await tellOfLeftDraft();
  history.replaceState(null, '', before);
  expect(toasts()).toContain('is under Drafts');
});

test('a mail that can’t be saved is neither closed nor replaced, and says so', async () => {
  await on._mailCompose({ to: 'ann@a.example', body: 'Half a thought' });
  served.answers['/api/drafts/save'] = { ok: false, error: 'The disk is full.' };
  expect(await on._inboxComposeClose()).toBe(false);
  await on._mailCompose({ body: 'Another' });
  expect([get('inbCmpBody2').textContent, get('inbCmpStatus2').textContent]).toEqual([
    'Half a thought',
    expect.stringContaining('The disk is full.'),
  ]);

  served.answers = { ...answers };
  await on._mailCompose({ body: 'Another' });
  expect([sent('/api/drafts/save').at(-1)?.['body'], get('inbCmpBody2').textContent, on._mailDraftId]).toEqual([
    'Half a thought',
    'Another',
    '',
  ]);
});

test('a notice that stays leaves the buttons of the mail free', async () => {
  await on._mailCompose({ mode: 'new' });
  on.showToast({ id: 'back', title: '6 closed accounts are active again', persistent: true, actionLabel: 'Review' });
  const [notice, buttons] = [get('back'), document.querySelector('.composer-acts')!].map((one) => one.getBoundingClientRect());
  const isApart = notice!.right <= buttons!.left || notice!.bottom <= buttons!.top || notice!.top >= buttons!.bottom;
  expect([isApart, notice!.left >= 0, notice!.top >= 0]).toEqual([true, true, true]);
});

test('a quote and a signature alone are no draft, unless it is asked for; the signature stands once, above the quote', async () => {
  await on._mailCompose({ mode: 'reply', msgs: [message()] });
  await Promise.all([on._mailAutoSignature(), on._mailInsertSignature(), on._mailInsertSignature()]);
  const parts = [...get('inbCmpBody2').children].map((part) => part.getAttributeNames()[0] ?? part.localName);
  expect(parts).toEqual(['div', 'data-zv-sig', 'br', 'br', 'data-zvquote']);
  await on._inboxComposeClose();
  expect([sent('/api/drafts/save'), get('inbComposeOverlay')]).toEqual([[], null]);
  for (const isWanted of [true, false]) {
    await on._mailCompose({ mode: 'reply', msgs: [message()] });
    await on._mailArrived(get('inbCmpBody2'));
    // Whoever was typed in is not to be typed again.
    if (!isWanted) get<HTMLInputElement>('inbCmpCc2').value = 'bo@marsvik.example';
    await on._inboxComposeClose(isWanted);
  }
  expect(sent('/api/drafts/save')).toMatchObject([{ cc: '' }, { cc: 'bo@marsvik.example' }]);
});

test('an answer that becomes one to all keeps what is written and whom the user added', async () => {
  const options = { hash: 'visit', msgs: [message({ to: 'me@quill.example, tom@marsvik.example', cc: 'eva@marsvik.example' })] };
  await on._mailCompose({ ...options, mode: 'reply' });
  get('inbCmpBody2').prepend('Tuesday at nine.');
  get<HTMLInputElement>('inbCmpCc2').value = 'bo@harlow.example';
  const lines = (): string[] => ['inbCmpTo2', 'inbCmpCc2'].map((id) => get<HTMLInputElement>(id).value);
  const [sender] = lines();
  await on._mailCompose({ ...options, mode: 'replyall' });
  expect(lines()).toEqual([`${sender}, tom@marsvik.example`, 'eva@marsvik.example, bo@harlow.example']);
  await on._mailCompose({ ...options, mode: 'reply' });
  expect([...lines(), get('inbCmpBody2').textContent]).toEqual([sender, 'bo@harlow.example', expect.stringMatching(/^Tuesday at nine\./)]);
  expect(sent('/api/drafts/save')).toEqual([]);
  await on._mailComposeDiscard();
});

test('what is written in the empty line above the signature is no part of it, nor what follows a picture there', async () => {
  await on._mailCompose({ mode: 'new', to: 'ann@a.example' });
  const editor = get<HTMLElement>('inbCmpBody2');
  editor.innerHTML = '<div>Hi Ann,</div>';
  await on._mailInsertSignature();
  const signature = editor.querySelector('[data-zv-sig]') as HTMLElement;
  const before = signature.innerHTML;
  getSelection()?.collapse(signature, 0);
  on._evtTargetRte = '';
  on._evtSaveCaret();
  for (const alt of ['a', 'b']) on._evtInsertAtCaret('insertHTML', `<img alt="${alt}" style="display:block"><br>`);
  await userEvent.keyboard('See above.');
  expect([signature.innerHTML, editor.querySelectorAll('img').length]).toEqual([before, 2]);
  expect(editor.innerText).toMatch(/^Hi Ann,\s+See above\.\s+Elin/);
});

test('mail from the private of two mailboxes is not signed with the signature of work, until the user inserts it', async () => {
  const mailboxes = {
    extraInboxes: [{ email: 'elin@gmail.com', appPassword: 'x' }],
    gmailEmail: 'me@quill.example',
    sendsFrom: ['me@quill.example', 'elin@gmail.com'],
  };
  served.answers['/api/config'] = { ...answers['/api/config'], ...mailboxes };
  const before = on._zvCfgCache;
  on._zvCfgCache = { ...before, ...mailboxes };
  const signed = (): boolean => get('inbCmpBody2').querySelector('[data-zv-sig]') !== null;
  const pick = async (from: string): Promise<void> => {
    on._mailFromPicked((get('inbCmpFrom2').value = from));
    await on._mailArrived(get('inbCmpBody2'));
  };
  await on._mailCompose({ mode: 'reply', msgs: [message({ accountEmail: 'elin@gmail.com' })] });
  await on._mailArrived(get('inbCmpBody2'));
  const seen = [signed()];
  for (const from of ['me@quill.example', 'elin@gmail.com']) seen.push((await pick(from), signed()));
  await on._mailInsertSignature();
  expect([...seen, signed()]).toEqual([false, true, false, true]);
  // Whoever removes it by hand doesn't get it again.
  await pick('me@quill.example');
  get('inbCmpBody2').querySelector('[data-zv-sig]')?.remove();
  for (const from of ['elin@gmail.com', 'me@quill.example']) await pick(from);
  expect(signed()).toBe(false);
  await on._inboxComposeClose();
  on._zvCfgCache = before;
  on._mailFromSel = '';
});

test('Escape closes the composer beside an open section of the page', async () => {
  document.body.insertAdjacentHTML('beforeend', '<details open id="section"></details>');
  await on._mailCompose({ mode: 'new' });
  get('inbCmpBody2').focus();
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(document.querySelector('.composer')).toBeNull());
  get('section').remove();
});

test('the line under Send promises a signature only where there is one', async () => {
  await on._mailCompose({ to: 'ann@a.example' });
  const says = (): string => get('inbCmpStatus2').textContent;
  expect(says()).toBe('Threaded: your note — there is no conversation to attach yet.');
  await on._mailInsertSignature();
  expect(says()).toBe('Threaded: your note and your signature — there is no conversation to attach yet.');
});

test('a subject alone is kept as a draft', async () => {
  await on._mailCompose({ to: 'ann@a.example', subject: 'Given' });
  await on._inboxComposeClose();
  await on._mailCompose({ to: 'ann@a.example' });
  get('inbCmpSubj2').value = 'Prices for next year';
  await on._inboxComposeClose();
  expect(sent('/api/drafts/save').map(({ subject }) => subject)).toEqual(['Prices for next year']);
});

/** Pastes into the mail's body what another program puts on the clipboard, and gives the body. */
async function pasted(content: string, ...files: File[]): Promise<HTMLElement> {
  await on._mailCompose({ to: 'ann@a.example', subject: 'Pasted' });
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/html', content);
  for (const file of files) clipboardData.items.add(file);
  const body = get('inbCmpBody2');
  body.focus();
  body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  return body;
}

test('cells copied from a sheet are pasted as cells in their colours, though a picture of them comes along, and one types on below them', async () => {
  const sheet = '<style><!--td {color:black;border:none} .xl65 {background:#FFC000;border:.5pt solid windowtext;}--></style>';
  const cells = '<table data-signature="1"><tr><td class=xl65>Probe</td><td>40</td></tr></table>';
  const body = await pasted(sheet + cells, new File(['x'], 'image.png', { type: 'image/png' }));
  document.execCommand('insertText', false, 'Below');
  expect([...body.querySelectorAll('td, img')].map(({ textContent }) => textContent)).toEqual(['Probe', '40']);
  expect(body.querySelector('td')?.style).toMatchObject({ backgroundColor: 'rgb(255, 192, 0)', borderTopStyle: 'solid' });
  expect([body.querySelector('[data-signature]'), body.textContent]).toEqual([null, 'Probe40Below']);
});

test('words copied from a dark web page or a document keep their emphasis and colour, and leave its ground, fonts and widths behind', async () => {
  const page =
    'color: rgb(230, 230, 230); background-color: rgb(20, 20, 24); font-family: Georgia; font-size: 16px; width: 1400px; white-space: pre';
  const words = '<b>Cold</b> <i class="card" style="color: rgb(192, 0, 0)">news</i>';
  const pictures = '<img src="https://a.example/i.png" width="2400" height="1600"><img src="https://a.example/seen" width="1" height="1">';
  const body = await pasted(
    `<div style="${page}">${words}${pictures}<img src="file:///C:/clip_image002.png"><img data-blocked-src="https://a.example/logo.png"></div>`,
  );
  expect(body.innerHTML).toContain('<b>Cold</b> <i style="color: rgb(192, 0, 0)');
  expect(body.innerHTML).not.toMatch(/background|Georgia|1400|white-space|class=/);
  expect([...body.querySelectorAll('img')].map((picture) => picture.getAttributeNames())).toEqual([['src', 'width'], ['data-blocked-src']]);
  expect(toasts()).toContain('The pictures did not come along');
});

test('words that are dragged into a mail leave the look of their page behind, as pasted ones do', async () => {
  await on._mailCompose({ to: 'ann@a.example', subject: 'Dragged' });
  const body = get('inbCmpBody2');
  const dragged = document.body.appendChild(document.createElement('h2'));
  dragged.innerHTML = '<span style="color: #eee; background: #111; font-family: Georgia">Cold news</span>';
  Object.assign(dragged.style, { position: 'fixed', top: '0', left: '0', zIndex: '99' });
  getSelection()?.selectAllChildren(dragged);
  await userEvent.dragAndDrop(dragged, body, { sourcePosition: { x: 20, y: 10 }, targetPosition: { x: 20, y: 10 } });
  dragged.remove();
  await vi.waitFor(() => expect(body.textContent).toContain('Cold news'));
  expect(body.innerHTML).not.toMatch(/Georgia|background|#eee|238/);
});

test('a newsletter whose source is pasted keeps the looks of its style sheet', () => {
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = '<div id="engRte" contenteditable="true"></div><textarea id="engBody"></textarea>';
  const [editor, source] = [get('engRte'), get<HTMLTextAreaElement>('engBody')];
  source.value =
    '<style>a { color: red } .buy { background: #c00; color: #fff }</style><a class="buy" style="padding: 4px" href="https://a.example">Buy</a>';
  on._rteSourceEdited('engRte');
  const { backgroundColor, color, padding } = editor.querySelector('a')!.style;
  place.remove();
  expect([backgroundColor, color, padding]).toEqual(['rgb(204, 0, 0)', 'rgb(255, 255, 255)', '4px']);
});

test('facts copied from a record take a line each, and bring no marks of its page along', async () => {
  const fact =
    '<div data-fk="companyPhone" style="display: flex; padding: 0px 12px"><dt>Phone</dt><dd data-fedit="1" tabindex="0">555 0148</dd></div>';
  const body = await pasted(`<dl>${fact}${fact.replace('>Phone', '>Mobile')}</dl>`);
  expect(body.innerHTML).toContain('<dl><div><div>Phone: 555 0148</div></div><div><div>Mobile: 555 0148</div></div></dl>');
});

test('lists that are pasted from Word are lists in the mail', async () => {
  const entry = (level: number, mark: string, words: string): string =>
    `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><span style='mso-list:Ignore'>${mark}<span>&nbsp; </span></span>${words}</p>`;
  const lines = [entry(1, '·', 'Loggers'), entry(2, 'o', 'Small'), entry(2, 'o', 'Large'), entry(1, '·', 'Probes'), '<p>Then:</p>'];
  const body = await pasted([...lines, entry(1, '3.', 'Sign'), entry(1, '4.', 'Pay')].join(''));
  expect(body.innerHTML).toContain('<ul><li>Loggers<ul><li>Small</li><li>Large</li></ul></li><li>Probes</li></ul>');
  expect(body.innerHTML).toContain('<ol start="3"><li>Sign</li><li>Pay</li></ol>');
});

test('a stranger’s pictures stay blocked in the quote and go out as they came; their banner and history don’t', async () => {
  const picture = 'https://tracker.example/seen.png';
  const history = '<div>On Mar 1, 2026 at 9:00, Elin wrote:</div><blockquote>Old words</blockquote>';
  const bodyHtml = `<div><p>[EXTERNAL] Take care</p><p onclick="run()">New words<img src="${picture}"></p>${history}</div>`;
  served.answers['/api/inbox/message'] = { ok: true, message: message({ id: 'm1', bodyHtml }) };
  await on._mailCompose({ mode: 'reply', msgs: [message({ id: 'm1', messageId: '<m1@marsvik.example>' })], body: 'Tuesday.' });
  await userEvent.click(get('inbCmpQuote'));
  expect([on._zvReplyStyle(), get('inbCmpStatus2').textContent]).toEqual(['raw', expect.stringMatching(/^Raw: an ordinary reply/)]);
  await vi.waitFor(() => expect(document.querySelector('[data-zvqbody]')?.textContent).toBe('New words'));
  expect(document.querySelector('[data-zvqbody] img')?.hasAttribute('src')).toBe(false);
  await on._mailComposeSend();
  const [{ html = '', inReplyTo } = {}] = sent('/api/email/send');
  expect([inReplyTo, sent('/api/inbox/mark')]).toEqual(['<m1@marsvik.example>', [{ id: 'm1', flag: 'replied' }]]);
  expect(html).toContain(`src="${picture}"`);
  expect(html).not.toMatch(/onclick|blocked|contenteditable/);
});

test('a mail that was discarded comes back with its files; an empty one is not offered', async () => {
  await on._mailCompose({ to: 'ann@a.example' });
  await on._mailComposeDiscard();
  expect(toasts()).toBe('');
  await on._mailCompose({ to: 'ann@a.example', body: 'Half an hour of work' });
  await on._mailAttachAll([new File(['1'], 'plan.txt')]);
  await on._mailComposeDiscard();
  served.answers['/api/drafts/save'] = { ok: true, id: 'Draft-1' };
  served.answers['/api/drafts/read'] = { ok: true, draft: { id: 'Draft-1', kind: 'user_draft', bodyHtml: 'Half an hour of work' } };
  get('toasts').querySelector<HTMLElement>('.acts .btn')?.click();
  await vi.waitFor(() => expect(get('inbCmpBody2')?.textContent).toBe('Half an hour of work'));
  expect(sent('/api/drafts/save').at(-1)).toMatchObject({ to: 'ann@a.example', attachments: [{ name: 'plan.txt' }] });
});

test('a mail that was discarded in a window of its own is offered back by the others, until one has taken it', async () => {
  const others = new BroadcastChannel('zovira-discarded');
  onTestFinished(() => others.close());
  const draft = { subject: 'Prices for spring' };
  localStorage.setItem('zovira_discarded_draft', JSON.stringify(draft));
  others.postMessage(draft);
  await vi.waitFor(() => expect(toasts()).toContain('Prices for spring'));
  others.postMessage(null);
  await vi.waitFor(() => expect(toasts()).not.toContain('Prices for spring'));
  await tellOfLeftDraft();
  expect(toasts()).not.toContain('Prices for spring');
  // Where none was open to hear of it, the next one offers it.
  localStorage.setItem('zovira_discarded_draft', JSON.stringify(draft));
  await tellOfLeftDraft();
  expect(toasts()).toContain('Prices for spring');
  others.postMessage(null);
});

test('a photo that no window can draw never stands as a broken picture in the mail', async () => {
  await on._mailCompose({ to: 'ann@a.example' });
  await on._imgInsFiles([new File(['x'], 'IMG_0412.HEIC', { type: 'image/heic' })]);
  expect([get('inbCmpBody2').querySelector('img'), toasts()]).toEqual([null, expect.stringContaining('Pick a PNG, JPEG, GIF or WebP.')]);
});

test.each([
  '<p>Twelve.</p><p>Best regards,</p><p><b>Dana Castell</b></p><p>Head of Operations</p><p><img src="https://a.example/logo.png"></p>',
  '<div>Twelve.<br><br>Thanks,<br>Dana<br>COO, Marsvik &amp; Co.<br><img src="https://a.example/logo.png"></div>',
  '<div>Twelve.<div><br></div><span>-- </span><br><div data-signature="1">Dana Castell<br>+47 400 00 000</div></div>',
])('a quote leaves out the signature, however it is laid out: %s', (content) => {
  expect(
    on
      ._zvQuoteTrimHtml(content, 'Dana Castell')
      .replace(/<(?!img)[^>]*>/g, ' ')
      .trim(),
  ).toBe('Twelve.');
});

test('what a customer answered between the quoted lines stays in the quote, with the lines', () => {
  const head = '<div>On Mar 1, 2026 at 9:00, Elin wrote:</div>';
  const answered = `<p>See below.</p>${head}<blockquote>How many?</blockquote><p>Twelve</p><blockquote>When?</blockquote><p>Soon</p>`;
  const asked = `<p>Fine.</p>${head}<blockquote>How many?</blockquote>${head}<blockquote>When?</blockquote>`;
  const words = (content: string): string => on._zvQuoteTrimHtml(content).replace(/<[^>]*>/g, ' ');
  expect(words(answered)).toMatch(/See below.*How many\?.*Twelve.*When\?.*Soon/s);
  expect(words(asked).trim()).toBe('Fine.');
  const footer = '<div><div>People on this email</div><table><tr><td>E</td><td>Elin Hale</td></tr></table></div>';
  expect(words(`<div>Thanks.</div><p>People on this email agree.</p><br><div>${footer}</div>`)).toMatch(/Thanks\..*agree\.\s*$/);
});

test('the guard asks about those who opted out first, and a no stops there', async () => {
  served.answers['/api/people/enrich'] = {
    ok: true,
    people: { 'a@x.example': { status: 'inactive' }, 'b@x.example': { status: 'REMOVE' } },
  };
  const asking = on._zvSendGuard('a@x.example', '', 'Bo <B@x.example>');
  await vi.waitFor(() => expect(get('confirmTitle')?.textContent).toBe('Opted out: b@x.example'));
  get<HTMLDialogElement>('confirmModal').close();
  expect(await asking).toBe(false);
  delete served.answers['/api/people/enrich'];
  expect(await on._zvSendGuard('b@x.example')).toBe(true);
});

test('Enter on a name before anybody was offered takes the one person who goes by it, while the next address is typed', async () => {
  const people = Promise.withResolvers<object>();
  served.answers['/api/allcontacts'] = () => people.promise;
  await on._mailCompose();
  await userEvent.keyboard('bo@b.example;dana.cas{Enter}ev');
  people.resolve({ contacts: [{ email: 'dana.castell@m.example' }] });
  await expect.poll(() => get('inbCmpTo2').value).toBe('bo@b.example;dana.castell@m.example, ev');
  served.answers['/api/allcontacts'] = { contacts: [{ email: 'ann@a.example' }, { email: 'anna@a.example' }] };
  await userEvent.keyboard('{Backspace}{Backspace}an{Enter}');
  const both = 'bo@b.example;dana.castell@m.example, an, ';
  await expect.poll(() => get('inbCmpTo2').value).toBe(both);
  await new Promise((next) => setTimeout(next, 50));
  expect(get('inbCmpTo2').value).toBe(both);
  delete served.answers['/api/allcontacts'];
});

test('two braces open the insert menu, whose value lands where they stood; people are picked by keyboard', async () => {
  served.answers['/api/events/varctx'] = { firstName: 'Anna' };
  await on._mailCompose();
  await userEvent.keyboard('bo@b.example; di@d.example;');
  // Offered any sooner, Ann would be what Enter takes.
  served.answers['/api/allcontacts'] = { contacts: [{ email: 'ann@a.example' }, { email: 'anna@a.example' }] };
  await userEvent.keyboard('an');
  await vi.waitFor(() => expect(on._inbACHits).toHaveLength(2));
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}');
  expect(get('inbCmpTo2').value).toBe('bo@b.example; di@d.example; anna@a.example, ');

  get('inbCmpBody2').focus();
  await userEvent.keyboard('Hi {{{{');
  await vi.waitFor(() => expect(get('zvEvtInsPop')).not.toBeNull());
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(on._zvHtmlToPlain(get('inbCmpBody2').innerHTML)).toBe('Hi Anna'));
  // Who types on doesn't wait for the menu.
  served.answers['/api/events/varctx'] = { lastName: 'Lund' };
  await userEvent.keyboard(' {{{{lastname');
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('Last name'));
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(on._zvHtmlToPlain(get('inbCmpBody2').innerHTML)).toBe('Hi Anna Lund'));
});

test('who sells homes is offered what each buyer’s matches say, and nobody else', () => {
  const offered = (): [boolean, string | undefined] => [on._reNeedOn(), on._emailVarGroups().at(-1)?.label];
  expect(offered()).toEqual([false, 'Lighthouse / PSI']);
  on._edtDefByType['buyer_need'] = { label: 'Buyer searches' } as never;
  expect(offered()).toEqual([true, 'Buyer matches']);
  delete on._edtDefByType['buyer_need'];
});

test('what another feature adds to the insert menu closes it, so that nothing goes in twice', async () => {
  const pressed = vi.fn();
  Object.assign(window, {
    _zvQaInsertMenu: () => '<button type="button" id="ofOthers" onclick="_pressedOther()">Table</button>',
    _pressedOther: pressed,
  });
  await on._mailCompose();
  await on._evtInsertMenuOpen(null);
  get('ofOthers').click();
  expect([pressed.mock.calls.length, get('zvEvtInsPop')]).toEqual([1, null]);
});

test('files are held to 5 MB each and 10 MB in all', async () => {
  await on._mailCompose();
  const megabytes = (count: number): number => count * 1024 * 1024;
  const sizes = [megabytes(5) + 1, megabytes(5), 300, megabytes(5)];
  expect(sizes.map((size, at) => on._mailAttAdd(`<${at}>.pdf`, '', size, 'AA=='))).toEqual([false, true, true, false]);
  expect(get('inbCmpAtts').textContent.replace(/\s+/g, ' ')).toContain('<2>.pdf1 KB');
  expect(toasts()).toMatch(/Too large.*Attachment limit/);
});

test('a large picture is scaled to fit a mail; a small one and a GIF stay as they are', async () => {
  const drawn = (width: number): string => Object.assign(document.createElement('canvas'), { width, height: 300 }).toDataURL();
  const fitted = (address: string): Promise<string> => new Promise((take) => void on._imgInsFit(address, take));
  for (const address of [drawn(300), 'data:image/gif;base64,AAAA', 'data:image/png;base64,AAAA'])
    expect(await fitted(address)).toBe(address);
  const picture = Object.assign(new Image(), { src: await fitted(drawn(2400)) });
  await picture.decode();
  expect([picture.naturalWidth, picture.naturalHeight]).toEqual([1200, 150]);
});

test('opting out an address that no contact has is a failure', async () => {
  for (const [updated, said] of [
    [0, 'Opt-out failed'],
    [1, 'Opted out a@x.example — 2 scheduled emails cancelled'],
  ] as const) {
    served.answers['/api/update-status'] = { ok: true, updated, cancelled: 2 };
    const asking = on._inboxOptOut('a@x.example');
    get('confirmOkBtn').click();
    await asking;
    expect([toasts(), on._inboxOptedOut['a@x.example']]).toEqual([expect.stringContaining(said), updated ? true : undefined]);
  }
});

test('a saved list and the open deals go in as mail-safe blocks', async () => {
  const items = [
    { name: 'Harlow', domain: 'harlow.example', url: '', note: '' },
    { name: '<Sea> Ltd', domain: 'marsvik.example', url: 'https://marsvik.example/a', note: 'cold' },
  ];
  served.answers['/api/lists'] = { ok: true, lists: [{ id: 'l1', name: 'Fair', items }], views: [] };
  const row = { id: 'o1', companyId: 'c1', company: 'Harlow', amount: 1200, stage: 'Won <soon>', brief: { summary: 'They grow.' } };
  served.answers['/api/opps/open-table'] = { ok: true, rows: [row, { ...row, id: 'o2', stage: 'Lead' }], fields: [] };
  await on._mailCompose();
  await on._evtInsertMenuOpen(null, 'inbCmpBody2');
  on._listInsert('l1');
  on._oppTableInsert('all');
  expect(on._zvHtmlToPlain(get('inbCmpBody2').innerHTML).split(/\n+/)).toEqual([
    'harlow.example',
    '<Sea> Ltd — marsvik.example · cold',
    'Company\tAmount\tClose date\tStage',
    'Harlow\t$1,200\t\tWon <soon>',
    'Account brief',
    'They grow.',
    // What is known of the account is told once.
    'Harlow\t$1,200\t\tLead',
  ]);
  await vi.waitFor(() => expect(sent('/api/lists/mark-insert')).toEqual([{ id: 'l1' }]));
});

test('an address link writes here, unless a key is held', async () => {
  const link = Object.assign(document.createElement('a'), { href: 'mailto:a@x.example,b@x.example?subject=Hi' });
  document.body.append(link);
  const reached = vi.fn((press: Event) => press.preventDefault());
  link.addEventListener('click', reached);
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, shiftKey: true }));
  expect(get('inbCmpTo2')).toBeNull();
  link.click();
  expect([get('inbCmpTo2').value, get('inbCmpSubj2').value, reached.mock.calls.length]).toEqual(['a@x.example', 'Hi', 1]);
  expect(toasts()).toContain('That link also listed b@x.example');
  link.remove();
});

test('two lines that Backspace makes one stay on the dark page', async () => {
  const { dataset } = document.documentElement;
  const before = dataset['theme'];
  delete dataset['theme'];
  await on._mailCompose({ mode: 'new', msgs: [] });
  const editor = get<HTMLElement>('inbCmpBody2');
  editor.innerHTML = '<p>Hello</p><h3>Dana</h3>';
  getSelection()!.collapse(editor.querySelector('h3')!.firstChild, 0);
  const paper = getComputedStyle(editor).backgroundColor;
  await userEvent.keyboard('{Backspace}');
  expect([editor.textContent, editor.children.length]).toEqual(['HelloDana', 1]);
  expect(getComputedStyle(editor).backgroundColor).toBe(paper);
  // Nor do the theme's softer words go out, which are copied from a list.
  const muted = getComputedStyle(document.body).getPropertyValue('--muted');
  expect(on._mailAsWritten(`<i style="color:${muted}">Buyer</i><i style="color:#a00">Late</i>`)).toBe(
    '<i style="">Buyer</i><i style="color:#a00">Late</i>',
  );
  dataset['theme'] = before;
});

test('what brings its own colours stands on a white sheet in the dark theme, and the theme’s own never leave with a mail', async () => {
  const { dataset } = document.documentElement;
  const before = dataset['theme'];
  delete dataset['theme'];
  await on._mailCompose({ to: 'ann@a.example', bodyHtml: '<div>Mine</div>' });
  const sheet = (): string => getComputedStyle(get('inbCmpBody2')).backgroundColor;
  const plain = sheet();
  const { color, fontFamily } = getComputedStyle(document.body);
  get('inbCmpBody2').innerHTML =
    `<p style="color: #333">Pasted <span style='color: ${color}; font-family: ${fontFamily}'>and joined</span></p>`;
  expect([sheet() === plain, sheet()]).toEqual([false, 'rgb(255, 255, 255)']);
  await on._mailComposeSend();
  dataset['theme'] = before;
  expect(sent('/api/email/send')[0]?.['html']).toMatch(/^<p style="color: #333">Pasted <span[^>c]*>and joined<\/span><\/p>$/);
});

test('a web address that was typed into a mail can be followed, and a picture in it is no wider than the reader’s window', async () => {
  await on._mailCompose({ to: 'ann@a.example' });
  get('inbCmpBody2').innerHTML = '<div>See www.quill.example/offer. <a href="https://b.example">https://b.example</a><br></div>';
  get('inbCmpBody2').focus();
  getSelection()?.selectAllChildren(get('inbCmpBody2'));
  getSelection()?.collapseToEnd();
  on._imgInsHtml('data:image/gif;base64,R0lGODlhAQABAAAAACw=', 'plan.gif');
  await on._mailComposeSend();
  const html = sent('/api/email/send')[0]?.['html'];
  expect(html).toContain(
    'See <a href="https://www.quill.example/offer">www.quill.example/offer</a>. <a href="https://b.example">https://b.example</a>',
  );
  expect(html).toMatch(/<img [^>]*max-width: 100%/);
});

test('a list of people without a web address has nothing to copy', async () => {
  const people = { id: 'l1', name: 'Collectors', description: '', insertCount: 0, items: [{ name: 'Ann', url: '', domain: '', note: '' }] };
  served.answers['/api/lists'] = { ok: true, lists: [people], views: [] };
  await on._listsFetch(true);
  await on._listsPanelCopy('l1');
  expect(toasts()).toContain('Nothing to copy');
});
