import { beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { SendRequest } from '#mail/mailbox/shared/sending.ts';
import { inbox } from '../state.ts';
import { dana, elin, layOut, mail, openThread, posted, startPage, texts } from '../reader/testing.ts';

const served = await startPage();
beforeEach(() => {
  served.asked.length = 0;
  served.answers['/api/email/send'] = { ok: true, via: 'smtp' };
  served.answers['/api/inbox/add-contact'] = { ok: true, already: false, contact: { company: 'Marsvik' } };
});

const tomas = '"Whitlock, Tomas" <tomas@marsvik.example>';
const box = (): HTMLElement => document.querySelector('.zvMsgvEd')!;
const addresses = (hash: string): string[] => on._msgvToList(hash).map(({ email }) => email.split('@')[0]!);

test.each([
  ['the newest mail’s people', { from: tomas, to: `${elin}, alerts@marsvik.example`, cc: "o'brien@x.example" }, ['tomas', "o'brien"]],
  ['those whom the user wrote to last', { from: elin, to: tomas }, ['tomas']],
  ['the person whom a machine copied', { from: 'no-reply@x.example', cc: tomas }, ['tomas']],
  ['the thread’s people when the newest mail has none', { from: 'dse@docusign.net' }, ['dana']],
])('a reply goes to %s', async (name, newest, expected) => {
  const thread = String.fromCharCode(0x100 + name.length);
  layOut(served, [mail(thread, 1), mail(thread, 2, newest)]);
  expect(addresses(await openThread(`${thread}1`))).toEqual(expected);
});

test('a support desk that writes alone is answered, and becomes no contact', async () => {
  layOut(served, [mail('h', 1, { from: 'Moe Support <support@moe.example>' })]);
  expect(on._msgvToList(await openThread('h1'))).toMatchObject([{ email: 'support@moe.example', known: true }]);
});

test('the bar answers the message that is open, also after the list beside it was drawn anew', async () => {
  layOut(served, [mail('w', 1), mail('w', 2, { from: tomas })]);
  await on._inboxOpenMsg('w1');
  const hash = on._inboxCurThreadHash;
  on._inboxThreadData[hash] = { ...on._inboxThreadData[hash]!, replyToId: undefined };
  await on._inboxBarRun('reply', hash, 'w1', new MouseEvent('click'));
  expect(document.querySelector<HTMLInputElement>('#inbCmpTo2')?.value).toBe('dana@marsvik.example');
  await on._mailComposeDiscard();
});

test('a reply leaves once, in its thread, signed and quoted, and its footer names only who it goes to', async () => {
  layOut(served, [mail('a', 1, { cc: 'Gone Person <gone@marsvik.example>' }), mail('a', 2, { cc: tomas, references: '<a1@x>' })]);
  const hash = await openThread('a1');
  await on._msgvSend(hash);
  expect(texts('.reply-status')).toEqual(['Write a message first']);
  box().textContent = 'Line one\nLine <two>';
  await Promise.all([on._msgvSend(hash), on._msgvSend(hash)]);
  const sent = posted(served, '/api/email/send') as SendRequest[];
  expect(sent).toMatchObject([{ subject: 'Re: Sensors a', inReplyTo: '<a2@x>', references: '<a1@x>', companyId: 'sea' }]);
  expect([String(sent[0]?.to), sent[0]?.text]).toEqual([
    'dana@marsvik.example,tomas@marsvik.example',
    'Line one\nLine <two>\n\nElin\nQuorvel',
  ]);
  expect(sent[0]?.html).toMatch(
    /Line one<br>Line &lt;two&gt;.*data-zv-sig.*Conversation history.*Words 2.*Words 1.*People on this email.*Tomas Whitlock.*Threaded by zovira/s,
  );
  expect(sent[0]?.html).not.toMatch(/gone@|<svg|<script/);
  expect([box().innerHTML, texts('.turn.mine .bub-text')]).toEqual(['', ['Line one\nLine <two>']]);
  await expect.poll(() => posted(served, '/api/inbox/add-contact')).toMatchObject([{ name: 'Dana Castell' }, { name: 'Tomas Whitlock' }]);
});

test('what a colleague wrote before stands under their name, in the thread and in the quote', async () => {
  const kai = 'Kai Brandt <kai@quorvel.example>';
  layOut(served, [mail('k', 1), mail('k', 2, { dir: 'out', from: kai, to: dana, body: 'You get 12 percent off.' })]);
  const hash = await openThread('k1');
  expect(texts('.turn.mine header b')).toEqual(['Kai Brandt']);
  box().textContent = 'I carry on for Kai.';
  await on._msgvSend(hash);
  const [sent] = posted(served, '/api/email/send') as SendRequest[];
  expect(sent?.html).toMatch(/Conversation history.*Kai Brandt.*You get 12 percent off/s);
});

test('what the user wrote under another form of their name, and an answer quotes, is no colleague’s', async () => {
  const own = { dir: 'out' as const, from: 'Elin H. Moe <elin@quorvel.example>', to: dana };
  const answer = 'Ten it is.\n\nOn Monday, March 2, 2026, Elin H. Moe wrote:\n> How many sensors does the northern quay need this year?';
  layOut(served, [mail('n', 1, own), mail('n', 3, { body: answer })]);
  await openThread('n1');
  expect(texts('.turn.mine header b')).toEqual(['Elin Hale', 'Elin Hale']);
});

test('a reply that holds an open answer waits for a yes, and keeps its words', async () => {
  layOut(served, [mail('q', 1)]);
  const hash = await openThread('q1');
  box().textContent = 'It costs [confirm: the price]. [answer]';
  const sending = on._msgvSend(hash);
  const question = (): HTMLDialogElement | null => document.querySelector('dialog:modal');
  await expect.poll(() => question()?.textContent).toContain('Not filled in: [confirm: the price], [answer]');
  question()!.close();
  await sending;
  expect([posted(served, '/api/email/send'), box().textContent]).toEqual([[], 'It costs [confirm: the price]. [answer]']);
  box().replaceChildren();
});

test('files that are dropped on a reply go with it, beside the pictures that stand in it', async () => {
  layOut(served, [mail('f', 1)]);
  const hash = await openThread('f1');
  const dataTransfer = new DataTransfer();
  for (const [name, type] of [
    ['Plan.txt', 'text/plain'],
    ['Photo.png', 'image/png'],
  ] as const)
    dataTransfer.items.add(new File(['A plan'], name, { type }));
  const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
  box().dispatchEvent(drop);
  await expect.poll(() => on._msgvAttList(hash).map(({ name }) => name)).toEqual(['Plan.txt']);
  expect(drop.defaultPrevented).toBe(true);
  document.querySelector('.reply')?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  await expect.poll(() => on._msgvAttList(hash)).toHaveLength(3);
  on._msgvClear(hash);
});

test('whom a reply went to still stands there once it is part of its conversation', async () => {
  layOut(served, [mail('s', 1)]);
  const hash = await openThread('s1');
  box().textContent = 'On Monday';
  await on._msgvSend(hash);
  layOut(served, [mail('s', 1), mail('s', 2, { from: elin, body: 'On Monday' })]);
  const later = await openThread('s1');
  expect([later === hash, ...texts('.reply-status')]).toEqual([false, 'Sent to dana@marsvik.example']);
});

test('who is refused by the mail server is not told as reached, and becomes no contact', async () => {
  served.answers['/api/email/send'] = { ok: true, warning: 'The mail server refused tomas@marsvik.example: 550 No such user' };
  layOut(served, [mail('u', 1, { cc: tomas })]);
  const hash = await openThread('u1');
  box().textContent = 'On Monday';
  await on._msgvSend(hash);
  expect(texts('.reply-status')).toEqual(['Sent to dana@marsvik.example']);
  await expect.poll(() => posted(served, '/api/inbox/add-contact')).toMatchObject([{ name: 'Dana Castell' }]);
});

test('a mailbox that takes the password no more is told of as soon as a reply can’t leave, with the way to its settings', async () => {
  layOut(served, [mail('v', 1)]);
  const hash = await openThread('v1');
  box().textContent = 'On Monday';
  served.answers['/api/email/send'] = { ok: false, error: 'The mail server refused the sign-in.', isShut: true };
  served.answers['/api/inbox/sync'] = { ok: false, inbox: { ok: false }, refused: ['elin@quill.example'] };
  await on._msgvSend(hash);
  await expect.poll(() => texts('.toast .acts')).toEqual(['Mail settings']);
});

test('what was typed outlives a refused send, another conversation and a new mail', async () => {
  layOut(served, [mail('b', 1), mail('c', 1)]);
  const hash = await openThread('b1');
  box().textContent = 'Half a thought';
  served.answers['/api/email/send'] = { ok: false, error: 'The mail server is away.' };
  await on._msgvSend(hash);
  expect(texts('.reply-status')).toEqual(['The mail server is away.']);
  await openThread('c1');
  expect(box().textContent).toBe('');
  layOut(served, [mail('b', 1), mail('b', 2, { from: 'stranger@else.example' })]);
  const later = await openThread('b1');
  expect([later === hash, on._inboxLiveHash(hash), box().textContent, addresses(later)]).toEqual([
    false,
    later,
    'Half a thought',
    ['dana'],
  ]);
});

test('a mail that comes while its conversation is answered is shown, and the writer goes on where they were', async () => {
  layOut(served, [mail('n', 1)]);
  await openThread('n1');
  box().textContent = 'Dear Dana, it costs 12,500.';
  getSelection()!.setPosition(box().firstChild, 10);
  const come = async (at: number): Promise<void> => {
    served.answers['/api/inbox/conversation'] = { ok: true, messages: Array.from({ length: at }, (_, before) => mail('n', before + 1)) };
    on.onEvent({ type: 'mail_new', mails: [{ id: `n${at}`, side: 'work' }] });
    await expect.poll(() => texts('.bub-text').at(-1)).toBe(`Words ${at}`);
  };
  await come(2);
  document.execCommand('insertText', false, ', hello');
  expect(box().textContent).toBe('Dear Dana,, hello it costs 12,500.');
  const field = (): HTMLInputElement => document.querySelector('.reply .to input')!;
  field().focus();
  field().value = 'tomas@mar';
  await come(3);
  expect([document.activeElement === field(), field().value]).toEqual([true, 'tomas@mar']);
});

test('a typed address takes the name of the contact whose it is', async () => {
  layOut(served, [mail('k', 1)]);
  const hash = await openThread('k1');
  served.answers['/api/people/enrich'] = { ok: true, people: { 'j.moe@x.example': { name: 'Jørgen Moe', contactId: 'moe' } } };
  on._msgvAdd(hash, 'j.moe@x.example');
  await expect.poll(() => texts('.reply-pill').at(-1)).toMatch('Jørgen Moe');
  expect(on._msgvToList(hash)).toMatchObject([{ name: 'Dana Castell' }, { name: 'Jørgen Moe', known: true }]);
});

test('whom the user answers privately becomes no contact', async () => {
  layOut(served, [mail('p', 1)]);
  const needNoFiling = async (): Promise<boolean[]> => on._msgvToList(await openThread('p1')).map(({ known }) => known);
  expect(await needNoFiling()).toEqual([false]);
  localStorage.setItem('zovira_mode', 'life');
  expect(await needNoFiling()).toEqual([true]);
  localStorage.removeItem('zovira_mode');
});

test('whoever types somewhere else while a reply leaves goes on there', async () => {
  layOut(served, [mail('t', 1)]);
  const [hash, search] = [await openThread('t1'), document.body.appendChild(document.createElement('input'))];
  box().textContent = 'On our way';
  const sending = on._msgvSend(hash);
  search.focus();
  await sending;
  expect(document.activeElement).toBe(search);
  search.remove();
});

test('what is typed while the AI drafts a reply stays under the draft', async () => {
  layOut(served, [mail('d', 1)]);
  const hash = await openThread('d1');
  const drafted = Promise.withResolvers<object>();
  served.answers['/api/ai/run-prompt'] = () => drafted.promise;
  const drafting = on._msgvAiDraft(hash);
  box().textContent = 'One more thing';
  drafted.resolve({ ok: true, text: 'Subject: Re: Sensors\n\nThursday suits us.' });
  await drafting;
  expect(box().textContent).toBe('Thursday suits us.One more thing');
});

test('commas finish addresses, and what is no address holds the send up', async () => {
  layOut(served, [mail('d', 1)]);
  const hash = await openThread('d1');
  const field = Object.assign(document.getElementById(`msgvadd_${hash}`) as HTMLInputElement, { value: `ann@x.example, ${dana}, bo@` });
  on._msgvAddTake(hash, field);
  expect(box().dataset['hint']).toBe('Reply to Dana and Ann…');
  box().textContent = 'Hello';
  await on._msgvSend(hash);
  expect([addresses(hash), field.value, posted(served, '/api/email/send')]).toEqual([['dana', 'ann'], 'bo@', []]);
});

test('the footer in the composer follows To and Cc, and never reads Bcc', async () => {
  layOut(served, [mail('e', 1, { cc: tomas })]);
  const hash = await openThread('e1');
  const fields =
    '<input id="inbCmpTo2" value="tomas@marsvik.example"><input id="inbCmpCc2" value="new@x.example"><input id="inbCmpBcc2" value="blind@x.example">';
  const island = on._zvThreadQuoteHtml(on._inboxThreadMsgs, {}, { html: 'My note' });
  document.getElementById('columns')!.insertAdjacentHTML('beforeend', `${fields}<div id="inbCmpBody2">${island}</div>`);
  on._zvQuoteRefreshPeople(hash);
  expect(texts('[data-zv-pplfooter] td:nth-child(2) div')).toEqual([
    'Elin Hale',
    'elin@quorvel.example',
    'Tomas Whitlock',
    'tomas@marsvik.example',
    'new@x.example',
  ]);
  expect([texts('table[width="82%"][align=left] [data-zvnote]'), on._qMix('#9333ea')]).toEqual([['My note'], '#f2e7fc']);
});

test('the footer gives away no number that its owner has not written there', async () => {
  layOut(served, [mail('n', 1, { cc: tomas, body: 'Call me: +47 (912) 34 567' })]);
  await openThread('n1');
  const known = { name: 'X', title: '', firstName: '', lastName: '', status: '', contactId: '', companyId: '', team: false };
  inbox._zvPeopleInfo['dana@marsvik.example'] = { ...known, phone: '90011333, 91234567' };
  inbox._zvPeopleInfo['tomas@marsvik.example'] = { ...known, phone: '+47 900 11 222' };
  const footer = on._zvThreadQuoteHtml(on._inboxThreadMsgs, {}, { fields: ['dana@marsvik.example, tomas@marsvik.example'] });
  expect([footer.includes('dana@marsvik.example · 91234567<'), footer.includes('tomas@marsvik.example · ')]).toEqual([true, false]);
});

test('a square logo is an icon, and a wide one a wordmark', async () => {
  const logo = (width: number): string => Object.assign(document.createElement('canvas'), { width, height: 60 }).toDataURL();
  served.answers['/api/entity/company/sea'] = { ok: true, record: { companyLogo: logo(120) } };
  served.answers['/api/entity/company/wide'] = { ok: false, error: 'not found' };
  served.answers['/api/entity/partner/wide'] = { ok: true, record: { companyLogo: logo(200) } };
  on._inboxDomainCompanyId = { 'marsvik.example': 'sea', 'wide.example': 'wide' };
  await on._zvCoLogoPrefetch([mail('f', 1, { cc: 'bo@wide.example' })]);
  expect(['marsvik.example', 'wide.example', 'constructor'].map(on._zvCoLogoIconLike)).toEqual([true, false, false]);
  expect(on._zvCoLogoForDomain('wide.example')).toBe(logo(200));
});

test('a logo that mail programs do not draw goes out as a PNG', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="50"><rect width="200" height="50"/></svg>';
  const logos = {
    svg: `data:image/svg+xml;base64,${btoa(drawing)}`,
    webp: Object.assign(document.createElement('canvas'), { width: 200, height: 50 }).toDataURL('image/webp'),
  };
  for (const [id, companyLogo] of Object.entries(logos))
    served.answers[`/api/entity/company/${id}`] = { ok: true, record: { companyLogo } };
  on._inboxDomainCompanyId = { 'svg.example': 'svg', 'webp.example': 'webp' };
  await on._zvCoLogoPrefetch([mail('g', 1, { cc: 'a@svg.example, b@webp.example' })]);
  for (const domain of ['svg.example', 'webp.example'])
    expect([on._zvCoLogoForDomain(domain).slice(0, 15), on._zvCoLogoIconLike(domain)]).toEqual(['data:image/png;', false]);
});

test('a reply that left while its window closed is not offered for sending again', async () => {
  layOut(served, [mail('v', 1)]);
  const hash = await openThread('v1');
  box().textContent = 'See you on Monday';
  const leaving = { ids: ['v1'], html: 'See you on Monday', to: ['dana@marsvik.example'], isLeaving: true };
  on._msgvClear(hash);
  localStorage.setItem('zovira_quick_replies', JSON.stringify([leaving]));
  await on._inboxOpenThread(hash);
  expect(box().textContent).toBe('See you on Monday');
  layOut(served, [mail('v', 1), mail('v', 2, { from: elin, body: 'See you on Monday\n\nElin' })]);
  await openThread('v1');
  expect(box().textContent).toBe('');
});
