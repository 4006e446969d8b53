import { afterEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { tidyQuoted } from '../conversation/mail-html.ts';
import { inbox } from '../state.ts';
import { followConversation } from './open.ts';
import { elin, layOut, mail, openThread, posted, startPage, texts } from './testing.ts';

const served = await startPage();
afterEach(() => localStorage.clear());

test('a conversation reads as a chat, as turns with the newest first, or mail by mail', async () => {
  const quoted = 'On Monday, Dana Castell <dana@marsvik.example> wrote:\n> Words 1';
  layOut(served, [mail('a', 1), mail('a', 2, { from: elin, body: `<b>Two</b>\n\n${quoted}`, quoted }), mail('a', 3, { body: '' })]);
  await openThread('a1');
  expect(texts('.turn :is(b, .bub-text)')).toEqual(['Dana Castell', 'Words 1', 'Elin Hale', '<b>Two</b>', 'Dana Castell', '(no text)']);
  expect([texts('.turn.mine b'), texts('[data-msgday]').length]).toEqual([['Elin Hale'], 3]);
  on._inboxBubbleSet('view', 'threaded');
  expect([texts('.bub-text'), texts('.zvMsgvBox')]).toEqual([['(no text)', '<b>Two</b>', 'Words 1'], []]);
  on._inboxBubbleSet('view', 'mails');
  document.getElementById('qt_a2')!.click();
  expect([texts('.mail-card').length, texts('#qt_a2'), texts('#qh_a2:not([hidden])')]).toEqual([3, ['⋯ hide quoted history'], [quoted]]);
});

test('the day of a mail from another year says which', async () => {
  const at = '2019-03-12T12:00:00Z';
  layOut(served, [
    mail('y', 1, { at, segments: [{ who: '', date: at, email: '', text: 'Long ago' }] }),
    mail('y', 2, { at: new Date().toISOString() }),
  ]);
  await openThread('y1');
  expect(texts('[data-msgday]')[0]).toBe('Tuesday, Mar 12, 2019');
  on._inboxBubbleSet('view', 'mails');
  expect(texts('.mail-card time').join()).toContain('Tuesday, Mar 12, 2019, ');
});

test('a photograph sent from a telephone without a word is part of its conversation', async () => {
  const photo = { idx: 0, name: 'dock.pdf', mime: 'application/pdf', size: 900_000, inline: false, hasFile: true, filed: false };
  const quoted = { who: 'Elin Hale', date: '', email: '', text: 'Can you send me a picture of the dock?' };
  const wordless = { body: 'Sent from my iPhone', segments: [{ who: '', date: '', email: '', text: '' }, quoted], attachments: [photo] };
  layOut(served, [mail('p', 1, { from: elin, body: quoted.text }), mail('p', 2, wordless)]);
  await openThread('p1');
  expect([texts('.bub-text'), texts('.letter-files button')]).toEqual([[quoted.text, 'Sent from my iPhone'], ['dock.pdf']]);
});

test('the head names the account that the mail is filed under, whatever its sender’s domain says', async () => {
  layOut(served, [mail('i', 1, { companyId: 'quill' }), mail('j', 1, { companyId: 'em:dana@marsvik.example' })]);
  const before = [on._inboxBuckets, on._inboxDomainCompanyId, on._inboxDomainCompany] as const;
  const domain = 'marsvik.example';
  Object.assign(on, {
    _inboxBuckets: [{ key: 'quill', companyId: 'quill', name: 'Quill Freight' }],
    _inboxDomainCompanyId: { [domain]: 'sea' },
    _inboxDomainCompany: { [domain]: 'Marsvik' },
  });
  const heads = [];
  for (const id of ['i1', 'j1']) heads.push(...(await openThread(id).then((hash) => texts(`#thco_${hash}`))));
  expect(heads).toEqual(['↗ Quill Freight', '↗ Marsvik']);
  const [_inboxBuckets, _inboxDomainCompanyId, _inboxDomainCompany] = before;
  Object.assign(on, { _inboxBuckets, _inboxDomainCompanyId, _inboxDomainCompany });
});

test('an answer that comes after the user moved on is dropped, and a failed one says so', async () => {
  const messages = [mail('b', 1), mail('c', 1, { body: 'The other' })];
  layOut(served, messages);
  const slow = Promise.withResolvers();
  served.answers['/api/inbox/conversation'] = () => slow.promise;
  const first = openThread('b1');
  served.answers['/api/inbox/conversation'] = { ok: false, error: 'The disk is away.' };
  await openThread('c1');
  slow.resolve({ ok: true, messages: [mail('b', 1), mail('b', 2)] });
  await first;
  expect([texts('.bub-text'), texts('#inbReadPane [role=alert]')[0]]).toEqual([
    ['The other'],
    expect.stringContaining('The disk is away.'),
  ]);
});

test('a row of a paged list opens with the rest of its conversation, and a reply answers the row', async () => {
  layOut(served, [mail('d', 1), mail('d', 2), mail('d', 3)]);
  const { segments: _segments, bodyHtml: _html, ...slim } = mail('d', 2);
  on._inboxThreadMsgs = [slim];
  await on._inboxOpenMsg('d2');
  const context = on._inboxThreadData[on._inboxMsgThreadHash(slim)];
  expect(context).toMatchObject({ ids: ['d1', 'd2', 'd3'], replyToId: 'd2' });
  expect([context?.msgs[1] === slim, texts('.bub-text').length, texts('[data-origbody][hidden]').length]).toEqual([true, 3, 1]);
  const original = (): Element | null => document.querySelector('[data-origbody]:not([hidden]) iframe');
  const isShown = original() !== null;
  document.querySelector<HTMLElement>('.original-head')!.click();
  expect([isShown, original()?.checkVisibility()]).toEqual([false, true]);
});

test('an answer joins the open conversation, whose list holds only what was received, and can be answered itself', async () => {
  const [question, sent] = [mail('e', 1), mail('e', 2, { from: elin })];
  layOut(served, [question, sent]);
  on._inboxThreadMsgs = [question];
  served.answers['/api/inbox/conversation'] = { ok: true, messages: [question] };
  await on._inboxOpenMsg('e1');
  served.answers['/api/inbox/conversation'] = { ok: true, messages: [question, sent] };
  await followConversation();
  expect(texts('.bub-text')).toEqual(['Words 1', 'Words 2']);
  // The user opens another mail just as an answer comes.
  const slow = Promise.withResolvers();
  served.answers['/api/inbox/message'] = () => slow.promise;
  const other = on._inboxOpenMsg('z1');
  served.answers['/api/inbox/conversation'] = { ok: true, messages: [question, sent, mail('e', 3)] };
  await followConversation();
  slow.resolve({ ok: true, message: mail('z', 1) });
  await other;
  expect(inbox._inboxOpenMsgId).toBe('z1');
  layOut(served, [question, sent]);
  on._inboxThreadMsgs = [question];
  await on._inboxOpenMsg('e2');
  const hash = on._inboxLiveHash(inbox._inboxCurThreadHash);
  expect(on._inboxThreadData[hash]).toMatchObject({ replyToId: 'e2', msgs: [{ id: 'e1' }, { id: 'e2' }] });
});

const hostile = `<script>top.harmed = true</script><img src="x" onerror="top.harmed = true"><style>body{display:none}</style>
  <div class="dialog toast" data-msgconvo="x" style="position:fixed;inset:0;background:url(https://evil.example/b.png)">Pay here</div>
  <form action="https://evil.example"><input name="password"></form><a href="javascript:top.harmed=true">link</a>
  <table background="https://evil.example/t.png"><tr><td>Invoice</td></tr></table><img src="https://evil.example/seen.png" alt="seen"><img src="/api/config">`;

test('a hostile mail under a borrowed name harms nothing and loads nothing, until its real sender is trusted', async () => {
  on._trustedSenders = ['dana@marsvik.example', '@marsvik.example'];
  served.answers['GET /api/config'] = { trustedSenders: on._trustedSenders };
  layOut(served, [mail('e', 1), mail('e', 2, { from: '"Dana <dana@marsvik.example>" <thief@evil.example>', bodyHtml: hostile })]);
  await on._inboxOpenOriginal('e2');
  const card = (): Element | null => document.querySelector('[data-msgrichcard]');
  const policy = (): string => /img-src[^"]*/.exec(document.querySelector<HTMLIFrameElement>('#inbReadPane iframe')!.srcdoc)![0];
  await expect.poll(card).not.toBeNull();
  expect(card()!.innerHTML).not.toMatch(/evil\.example|\/api\/|script|onerror|<form|<input|<style|class=|fixed|data-/);
  expect([policy(), texts('.img-bar').length, 'harmed' in window]).toEqual(['img-src data:', 2, false]);
  expect(document.querySelector('#inbReadPane iframe')).toMatchObject({
    sandbox: { value: 'allow-same-origin' },
    dataset: { from: 'thief@evil.example' },
  });

  document.querySelector<HTMLElement>('.original [data-trust]')!.click();
  await expect.poll(() => card()?.querySelector('img')?.src).toBe('https://evil.example/seen.png');
  expect([policy(), texts('.img-bar'), 'harmed' in window]).toEqual(['img-src data: https: http:', [], false]);
  const trusted = { trustedSenders: ['dana@marsvik.example', '@marsvik.example', 'thief@evil.example'] };
  await expect.poll(() => posted(served, '/api/config')).toEqual([trusted]);
});

test('a trusted domain is that domain alone', () => {
  on._trustedSenders = ['@marsvik.example', ' QUILL.example', 'Bo <bo@x.example>'];
  const trusted = ['a@marsvik.example', 'Ann <A@quill.example>', 'bo@x.example'];
  expect([...trusted, 'a@news.marsvik.example', 'quill.example', 'ann@x.example', ''].filter(on._emailSenderTrusted)).toEqual(trusted);
});

test('addresses that were pasted together are trusted one by one', async () => {
  served.answers['GET /api/config'] = { trustedSenders: ['quill.example'] };
  await on._trustOpen(document.body.appendChild(document.createElement('div')));
  document.querySelector<HTMLInputElement>('#trustAddInput')!.value =
    '"Lee, Ann" <ann@x.example>, bo@x.example cy@x.example; https://www.marsvik.example/ *@harlow.example';
  await on._trustAdd();
  const trustedSenders = ['quill.example', 'ann@x.example', 'bo@x.example', 'cy@x.example', 'marsvik.example', '@harlow.example'];
  expect(posted(served, '/api/config').at(-1)).toEqual({ trustedSenders });
});

test('a frame is as tall as its mail, and never taller than 72 % of the window', async () => {
  layOut(served, [
    mail('f', 1, { bodyHtml: '<div style="height:100px"></div>' }),
    mail('g', 1, { bodyHtml: '<div style="height:9000px"></div>' }),
  ]);
  const height = (): string => document.querySelector<HTMLElement>('#inbReadPane iframe')!.style.height;
  await on._inboxOpenMsg('f1');
  await expect.poll(height).toBe('122px');
  await on._inboxOpenMsg('g1');
  await expect.poll(height).toBe(`${Math.round(0.72 * innerHeight)}px`);
});

test('HTML loses its quoted history where its text would', () => {
  const envelope = '<div><hr><p><b>From:</b> Ann<br><b>Sent:</b> Monday</p><p>Older</p></div>';
  expect(on._zvDropDeadDecor(on._zvStripEmbeddedHistoryHtml(`<p>New <i>words</i></p>${envelope}`))).toBe('<p>New <i>words</i></p>');
  expect(
    on._zvMailBodyText({ bodyHtml: '<style>p{}</style><p>Total&nbsp;&amp;  tax</p><table><tr><td>A</td><td>9</td></tr></table>' }),
  ).toBe('Total & tax\nA 9');
});

test('a quoted mail has no hole at its top, also where it stands in a block of its own', () => {
  const words = '<p>Hello</p><p>&nbsp;</p><p>Ann</p>';
  const written = `<div><p><o:p>&nbsp;</o:p></p><br>${words.replace('<p>Ann', '<p>&nbsp;</p><p>Ann')}<p>&nbsp;</p></div>`;
  expect(tidyQuoted(written)).toBe(`<div>${words}</div>`);
});

test('a price list and numbered points stand in a bubble as they were written, a table of the signature does not', async () => {
  const row = (...cells: string[]): string => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`;
  const prices = {
    body: 'Prices:\nGate 4 $90\nDoor 2 $30',
    bodyHtml: `<p>Prices:</p><table>${row('Gate', '4', '$90')}${row('Door', '2', '$30')}</table>`,
  };
  const points = { body: 'Wide doors\nHigh gates', bodyHtml: '<ol><li>Wide doors</li><li>High gates</li></ol>' };
  const signed = { body: 'Yes.', bodyHtml: `<p>Yes.</p><table>${row('Dana', 'Buyer')}${row('Phone', '503')}</table>` };
  layOut(served, [mail('m', 1, prices), mail('m', 2, points), mail('m', 3, signed)]);
  await openThread('m1');
  await expect
    .poll(() => texts('[data-msgrichcard] :is(li, td)'))
    .toEqual(['Gate', '4', '$90', 'Door', '2', '$30', 'Wide doors', 'High gates']);
});

test('words that are a link in a mail are one in its bubble', async () => {
  const bodyHtml =
    '<p>We were here.</p><p><span>Sign </span><b><a href="https://x.example/sign">here</a></b> or <a href="javascript:top.harmed=1">call</a>.</p><a href="https://x.example/me">Dana</a>';
  layOut(served, [mail('k', 1, { body: 'We were here.\nSign here or call.', bodyHtml })]);
  await openThread('k1');
  const links = (): string[] => [...document.querySelectorAll('.bub-text a')].map((link) => link.outerHTML);
  const link = '<a href="https://x.example/sign" target="_blank" rel="noopener noreferrer">here</a>';
  await expect.poll(links).toEqual([link]);
  expect(document.querySelector('.bub-text')?.innerHTML).toBe(`We were here.\nSign ${link} or call.`);

  // As Outlook writes its plain text.
  layOut(served, [mail('outlook', 1, { body: 'We were here.\nSign here https://x.example/sign or call.', bodyHtml })]);
  await openThread('outlook1');
  await expect.poll(() => document.querySelector('.bub-text')?.innerHTML).toBe(`We were here.\nSign ${link} or call.`);
});

test('what the user wrote in plain words stays so, whatever history went along under it', async () => {
  const history = '<div>Conversation history</div><table><tr><td>Dana</td></tr><tr><td>How many?</td></tr></table>';
  const sent = (words: string): Partial<InboxMessage> => ({ from: elin, body: 'See x.example', bodyHtml: `<p>${words}</p>${history}` });
  const link = '<a href="https://x.example/">x.example</a>';
  layOut(served, [mail('w', 1, sent(`See ${link}`)), mail('w', 2, sent(`<b>See</b> ${link}`))]);
  await openThread('w1');
  await expect.poll(() => texts('[data-msgrichcard]')).toEqual(['See x.example']);
  expect(document.querySelectorAll('.turn.mine .bub-text > a')).toHaveLength(1);
  // Its links are read on white paper, also in a dark theme.
  expect(getComputedStyle(document.querySelector('[data-msgrichcard]')!).colorScheme).toBe('light');
});

test('answers between quoted lines stay, whatever design the quote brings along', async () => {
  const signature = '<table><tr><td><img src="data:image/png;base64,AA=="></td></tr></table><table><tr><td>Elin</td></tr></table>';
  const quote = `<div>On 5 Jan 2026 at 9:30, Elin Hale wrote:<blockquote>How many?</blockquote>Four gates.<blockquote>When?${signature}</blockquote>Monday.</div>`;
  const answered = { body: 'See below.\n\nFour gates.\n\nMonday.', bodyHtml: `<p>See below.</p>${quote}` };
  const designed = { body: 'A list.', bodyHtml: `<p>A list.</p><table><tr><td>Gates</td></tr></table>${quote}<p>-- <br>Dana</p>` };
  layOut(served, [mail('q', 1, answered), mail('q', 2, designed)]);
  await openThread('q1');
  await expect.poll(() => texts('[data-msgrichcard]')).toEqual(['A list.Gates']);
  expect(texts('.bub-text')[0]).toBe(answered.body);
});

test('a stale summary is written anew, and tells open from done and internal', async () => {
  layOut(served, [mail('h', 1), mail('h', 2)]);
  const summary = 'Waits for us.\r\n[ ]Send the quote (Internal).\r\n[X] Call';
  served.answers['/api/inbox/thread-summary'] = ({ generate }: { generate: boolean }) => ({
    ok: true,
    summary: generate ? summary : 'Old',
    stale: !generate,
  });
  await openThread('h1');
  expect([texts('.sum-lead'), texts('.sum-item:not(.done) > *'), texts('.sum-item.done')]).toEqual([
    ['Waits for us.'],
    ['○', 'Send the quote', 'internal'],
    ['✓Call'],
  ]);
});

test('what was written of a single mail shows with it, and none is written unasked', async () => {
  const generated: unknown[] = [];
  served.answers['/api/inbox/thread-summary'] = ({ generate, threadKey }: { generate: boolean; threadKey: string }) => {
    if (generate) generated.push(threadKey);
    return { ok: true, summary: 'Asks for a visit.', stale: false };
  };
  layOut(served, [mail('s', 1)]);
  await openThread('s1');
  await expect.poll(() => texts('.thread-summary')).toEqual(['Asks for a visit.']);
  await on._inboxOpenMsg('s1');
  expect([texts('.thread-summary'), generated]).toEqual([['Asks for a visit.'], []]);
});

test('where the AI lets nobody in, a conversation says nothing of it until a summary is asked for', async () => {
  const error = 'This install is not verified.';
  const stored = { ok: true, summary: 'Waits for us.', stale: true, staleReason: 'record' };
  let known: object = { ok: true };
  served.answers['/api/inbox/thread-summary'] = ({ generate }: { generate: boolean }) =>
    generate ? { ok: false, error, shutOut: true } : known;
  layOut(served, [mail('k', 1), mail('k', 2)]);
  await openThread('k1');
  await expect.poll(() => texts('.thread-summary')).toEqual(['']);
  known = stored;
  layOut(served, [mail('l', 1), mail('l', 2)]);
  await openThread('l1');
  await expect.poll(() => texts('.thread-summary')).toEqual([expect.stringContaining('The record has changed since.')]);
  document.querySelector<HTMLElement>('.thread-summary button')!.click();
  await expect.poll(() => texts('.thread-summary')).toEqual([error]);
});

test('an old combined look is taken apart, and two domains never share a colour by chance', () => {
  localStorage.setItem('zovira_inbox_bubbles', 'mono square dashed');
  expect([on._inboxBubbleScheme(), on._inboxBubbleStyle()]).toMatchObject(['mono', { bs: 'dashed', brKey: 'square' }]);
  expect(on._msgBubbleLook(true)).toMatchObject({ bd: '#4b5563', bg: 'rgba(75,85,99,0.16)' });
  localStorage.clear();
  const [first, second, again, own] = ['aa.example', 'ak.example', 'AA.example', 'quorvel.example'].map(
    (seed) => on._inboxDomColor(seed).c,
  );
  expect([first === second, first === again, own]).toEqual([false, true, '#9333ea']);
});

test('a conversation that is drawn again before its first frame still opens at its newest mail', async () => {
  layOut(served, [mail('n', 1, { body: 'Line\n'.repeat(80) }), mail('n', 2)]);
  const hash = on._inboxMsgThreadHash(on._inboxThreadMsgs[0]!);
  const pane = document.querySelector<HTMLElement>('#inbReadPane')!;
  Object.assign(pane.style, { display: 'flex', flexDirection: 'column' });
  // The first drawing is the lists', the second the server's.
  await Promise.all([on._inboxOpenThread(hash), on._inboxOpenThread(hash)]);
  const isAtEnd = (): boolean => {
    const { scrollTop, scrollHeight, clientHeight } = pane.querySelector('.reader-body')!;
    return scrollTop > 0 && scrollHeight - clientHeight - scrollTop < 2;
  };
  await expect.poll(isAtEnd).toBe(true);
});
