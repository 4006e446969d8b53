import { expect, test } from 'vitest';
import { signatureHtml } from '#mail/mailbox/shared/signature.ts';
import { _oppFieldLabel, _oppInsStale, cellOf, dealInsertOf, dealsIn } from './deal-table.ts';
import type { OpenDeal } from './inserts.ts';
import { _mailCutSignoff, _mailStripMeetingBoiler, _zvHtmlIsRich, _zvQuoteNameOf } from './quoting.ts';
import { _inboxTextToHtml, _mdInline, _zvMailtoParse, completeAddress } from './text.ts';
import { unfilledTokens } from './variables.ts';

test.each([
  ['MAILTO:ann@a.example,%20bo@b.example,', { to: 'ann@a.example', extra: ['bo@b.example'] }],
  ['mailto:a@a.example?Subject=1+1%2B1&bcc=x@x.example&body=a%0Ab&cc', { subject: '1 1+1', body: 'a\nb', cc: '' }],
  ['mailto:?subject=100%', { to: '', subject: '100%' }],
  ['mailto:a@a.example?cc=ann+crm@a.example,%20bo@b.example', { cc: 'ann+crm@a.example, bo@b.example' }],
])('the link %s', (href, fields) => expect(_zvMailtoParse(href)).toMatchObject(fields));

test('a typed address is completed, and can’t run code or leave its attribute', () => {
  const typed = [
    'harlow.example/a"b',
    'mailto:a@a.example',
    'http://a.example',
    '{{Url}}',
    'javascript:alert(1)',
    'a+b@a.example',
    'a.example/@b.c',
  ];
  expect(typed.map(completeAddress)).toEqual([
    'https://harlow.example/a%22b',
    'mailto:a@a.example',
    'http://a.example',
    '{{Url}}',
    'https://javascript:alert(1)',
    'mailto:a+b@a.example',
    'https://a.example/@b.c',
  ]);
});

test('a web address in typed text can be followed', () => {
  const link = (address: string): string => `<a href="${address}">${address}</a>`;
  const typed = 'Your page (https://r.example/a?b=1&c=2).\n<http://c.example/> "https://d.example/x" http:// & more';
  expect(_inboxTextToHtml(typed)).toBe(
    `Your page (${link('https://r.example/a?b=1&amp;c=2')}).<br>&lt;${link('http://c.example/')}&gt; "${link('https://d.example/x')}" http:// &amp; more`,
  );
  const token = 'https://cal.example/{{First Name}}';
  expect(_inboxTextToHtml(`${token}, (https://w.example/Pier_(harbor)) https://c.example/?a&`)).toBe(
    `${link(token)}, (${link('https://w.example/Pier_(harbor)')}) ${link('https://c.example/?a&amp;')}`,
  );
  // A mail that is quoted may hold anything, and must not hold up the window.
  const dots = `https://a${'.'.repeat(300_000)}b`;
  expect(_inboxTextToHtml(dots)).toBe(link(dots));
});

test('a line of a chat answer gets its marks and links, and no markup of its own', () => {
  const shown = _mdInline('**a** *b* <i> [https://c.example](https://c.example) [d](javascript:x) https://e.example/"onclick="x');
  expect(shown.replace(/ target=[^>]*/g, '')).toBe(
    '<strong>a</strong> <em>b</em> &lt;i&gt; <a href="https://c.example">https://c.example</a> [d](javascript:x) <a href="https://e.example/">https://e.example/</a>"onclick="x',
  );
});

test('every token but the signature is named as unfilled, each once', () => {
  expect(unfilledTokens('{{FirstName}} {{ Company }} {{FirstName}} {{LastName|you}} {{signature}} {{1}} [Your Name] INSERTTABLE')).toEqual([
    '{{FirstName}}',
    '{{ Company }}',
    '{{LastName|you}}',
    '[Your Name]',
    'INSERTTABLE',
  ]);
});

test.each([
  [{ signature: 'Elin\r\n<elin@quill.example>' }, 'Elin<br>&lt;elin@quill.example>'],
  [{ signature: '<b>Elin</b>\n{{org_logo}}!' }, '<b>Elin</b><br>!'],
  [{ signature: 'Elin\n<a\n href="https://quill.example">Quill</a>' }, 'Elin<br><a\n href="https://quill.example">Quill</a>'],
  [{ signature: 'A {{org_logo}} B', orgLogo: 'data:1', orgLogoUrl: ' https://l.example/$& ' }, 'A [https://l.example/$&] B'],
  [{ signature: 'Elin', orgLogo: 'data:1' }, '[data:1]Elin'],
  [{ signature: 'Elin', orgLogo: 'data:image/svg+xml,1', orgLogoPng: 'data:image/png,1' }, '[data:image/png,1]Elin'],
  [{ signature: 'Elin', orgLogoUrl: 'https://quill.example/logo.webp?w=9', orgLogoPng: 'data:image/png,1' }, '[data:image/png,1]Elin'],
  [{ signature: ' ', orgLogo: 'data:1' }, ''],
  [
    { signature: 'Elin <elin@a.example>\n<a href="https://a.example">Site</a>' },
    'Elin &lt;elin@a.example><br><a href="https://a.example">Site</a>',
  ],
  [{ signature: '<p>Elin\nHale</p>' }, '<p>Elin\nHale</p>'],
])('the signature of %j', (config, wanted) => expect(signatureHtml(config).replace(/<img src="([^"]*)"[^>]*>/, '[$1]')).toBe(wanted));

test('a quote loses the machinery of a Teams invitation, and keeps the words around it', () => {
  const rule = '_'.repeat(40);
  const text = `İİİ Before\n${rule}\nMicrosoft Teams meeting\nMeeting ID: 1\nPasscode: 2\nMeeting options\n${rule}\nAfter`;
  expect(_mailStripMeetingBoiler(text)).toBe('İİİ Before\n[Teams meeting details removed from quote]\nAfter');
  const markup =
    '<p>Before</p><p>Microsoft Teams meeting <a href="https://teams.microsoft.com/l">Join</a> <a>Meeting options</a></p><p>After</p>';
  expect(_mailStripMeetingBoiler(markup).replace(/<[^>]*>/g, '')).toBe(
    'Before[Teams meeting details removed from quote — the invite is on the thread]After',
  );
  const german = `<p>Bis Montag</p><div>${rule}</div><b>Microsoft Teams</b> <a href="https://filter.example/?url=https%3A%2F%2Fteams.microsoft.com%2Fl">Teilnehmen</a><p>Besprechungsoptionen</p><div>${rule}</div>`;
  expect(_mailStripMeetingBoiler(german).replace(/<[^>]*>/g, '')).toBe(
    'Bis Montag[Teams meeting details removed from quote — the invite is on the thread]',
  );
  const mention = 'Shall I set up a Microsoft Teams meeting? More info follows.';
  expect(_mailStripMeetingBoiler(mention)).toBe(mention);
});

test('only a sign-off with the writer’s name is cut', () => {
  expect(_mailCutSignoff('Yes.\n\nBest regards,\nDana Castell\nPurchasing', 'Dana Castell')).toBe('Yes.');
  for (const text of ['Yes.\nThanks for the quote.\nWe take it.', 'Yes.\nThanks, Dana\nPS: bring the probes'])
    expect(_mailCutSignoff(text, 'Dana Castell')).toBe(text);
});

test('names of quoted writers, and which mail counts as designed', () => {
  expect(['"Lee, Ann" <a@a.example>', '<ann.lee@a.example', 'Ann', ''].map(_zvQuoteNameOf)).toEqual(['Ann Lee', 'ann lee', 'Ann', '']);
  expect(['<table>', '<table><img>', `${'<p style=>'.repeat(12)}`].map(_zvHtmlIsRich)).toEqual([false, true, false]);
});

const deal = (id: string, more: Partial<OpenDeal>): OpenDeal => ({ id, companyId: `c-${id}`, company: id, ...more });

test('a table of deals takes those of its time, and writes their cells for people', () => {
  const rows = [
    deal('late', { closeDate: '2026-12-31' }),
    deal('none', {}),
    deal('soon', { closeDate: '2026-10-02' }),
    deal('next', { closeDate: '2027-10-02' }),
  ];
  const taken = (scope: string, month = 1): string =>
    dealsIn(rows, scope, { month }, '2026-10-20')
      .map(({ id }) => id)
      .join();
  expect(['qtr', 'month', 'all'].map((scope) => taken(scope))).toEqual(['soon,late', 'soon', 'soon,late,next,none']);
  // A fiscal year from February has a quarter from August to October.
  expect(taken('qtr', 2)).toBe('soon');
  const row = deal('a', {
    amount: 0,
    vals: { netArr: '1200', kickoff: '2026-10-02', createdAt: new Date(2026, 9, 2, 10).toISOString(), carrier: 'Line 4' },
  });
  const cells = ['amount', 'netArr', 'kickoff', 'createdAt', 'carrier'].map((key) => cellOf(row, key));
  expect(cells).toEqual(['0', '$1,200', 'Oct 2, 2026', 'Oct 2, 2026', 'Line 4']);
  expect(['dealGrade', 'net_arr2Year'].map(_oppFieldLabel)).toEqual(['Deal grade', 'Net arr2 Year']);
});

test('blocks are behind by the days they trail what is on file; a missing one raises no figure', () => {
  const knownAt = '2026-10-20';
  const rows = [
    deal('current', { knownAt, brief: { updatedAt: knownAt } }),
    deal('behind', { knownAt, brief: { updatedAt: '2026-10-17' } }),
    deal('missing', { knownAt }),
    deal('unknown', {}),
  ];
  for (const stored of [null, '7', 'null', '{"fields":[],"blocks":{"summary":true}}'])
    expect(_oppInsStale(rows, dealInsertOf(stored))).toMatchObject({ brief: [{ days: 3 }, { days: -1 }], summary: [], worst: 3 });
});
