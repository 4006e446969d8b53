import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { accountEmail } from './account-email.ts';
import { _sanitizeAtts } from './attachments.ts';
import { _zvImgFitCaps } from './fit-images.ts';
import { _inlineImagePrep } from './inline-images.ts';
import { _smtpWhy } from './refusal.ts';
import { leavingFrom } from '../../shared/senders.ts';
import { leavesFrom, sendersOf } from './send-direct.ts';
import { _resolveSendMethod, wayOfMailbox } from './send-method.ts';

const smtp: Config = { gmailEmail: 'Me@gmail.com', gmailAppPassword: 'x' };
const gmailapi: Config = { googleOAuth: { refreshToken: 'x', mail: true, email: 'Me@quill.example' } };
const graph: Config = { outlookOAuth: { refreshToken: 'x', account: 'Me@outlook.com' } };

test.each<[string, Config, string | undefined, string]>([
  ['the first that is ready', { ...smtp, ...gmailapi, ...graph }, undefined, 'smtp'],
  ['the next where one is missing', { ...gmailapi, ...graph }, 'auto', 'gmailapi'],
  ['none when nothing is ready', {}, undefined, ''],
  ['own servers need a host', { ...smtp, emailProvider: 'custom' }, undefined, ''],
  ['an app password goes before the Gmail API', { ...smtp, ...gmailapi }, 'gmail', 'smtp'],
  ['the Gmail API where there is no password', gmailapi, 'Gmail', 'gmailapi'],
  ['what was asked for, ready or not', smtp, 'outlook', 'graph'],
  ['the preferred one', { ...smtp, ...graph, sendMethod: 'outlook' }, undefined, 'graph'],
  [
    'the sign-in of a mailbox whose company takes no passwords any more',
    { ...graph, ...smtp, gmailEmail: 'me@Outlook.com' },
    undefined,
    'graph',
  ],
  ['no other than the preferred one', { ...smtp, sendMethod: 'outlook' }, undefined, ''],
  ['Gmail by either way', { ...gmailapi, ...graph, sendMethod: 'smtp' }, undefined, 'gmailapi'],
])('mail leaves by %s', (_, config, requested, method) => {
  expect(_resolveSendMethod(config, requested).method).toBe(method);
});

test('a mail is from the mailbox that sends it', () => {
  const config = {
    ...smtp,
    ...gmailapi,
    ...graph,
    extraInboxes: [{ email: 'Two@quill.example', appPassword: 'x' }, { email: 'read@quill.example' }],
  };
  expect(accountEmail(config, 'graph')).toBe('me@outlook.com');
  expect(accountEmail(config, 'gmailapi')).toBe('me@quill.example');
  expect(accountEmail(config, 'smtp', ' two@Quill.example')).toBe('two@quill.example');
  expect(accountEmail(config, 'smtp', 'read@quill.example')).toBe('me@gmail.com');
});

test.each<[string, Config, string]>([
  ['me@outlook.com', {}, 'graph'],
  ['ME@quill.example', {}, 'gmailapi'],
  ['me@gmail.com', {}, ''],
  ['gone@quill.example', {}, ''],
  ['me@outlook.com', { sendMethod: 'gmail' }, ''],
])('an answer from %s with %j takes that mailbox’s own way: %s', (account, more, way) => {
  expect(wayOfMailbox({ ...smtp, ...gmailapi, ...graph, ...more }, account)).toBe(way);
});

const linked: Config = { extraInboxes: [{ email: 'Two@quill.example', appPassword: 'x' }, { email: 'read@quill.example' }] };

test.each<[string, Config, string[]]>([
  ['one mailbox', smtp, ['me@gmail.com']],
  ['a linked one that can only be read', { ...smtp, ...linked }, ['me@gmail.com', 'two@quill.example']],
  ['a password beside Outlook', { ...smtp, ...graph }, ['me@gmail.com', 'me@outlook.com']],
  ['the same, where all is to leave from Outlook', { ...smtp, ...graph, ...linked, sendMethod: 'outlook' }, ['me@outlook.com']],
  ['the same, where none is to', { ...smtp, ...graph, ...linked, sendMethod: 'gmail' }, ['me@gmail.com', 'two@quill.example']],
  ['Outlook, and a linked one with a password', { ...graph, ...linked }, ['me@outlook.com', 'two@quill.example']],
  ['both sign-ins', { ...gmailapi, ...graph }, ['me@quill.example', 'me@outlook.com']],
  ['an alias', { ...smtp, gmailEmail: 'sales@quill.example', gmailLoginAs: 'me@gmail.com' }, ['sales@quill.example']],
])('what a window offers to send from is where the mail leaves from: %s', (_, config, offered) => {
  const sendsFrom = sendersOf(config);
  expect(sendsFrom).toEqual(offered);
  for (const fromAccount of ['', 'me@gmail.com', 'Me@outlook.com', 'two@quill.example', 'read@quill.example', 'gone@quill.example'])
    expect(leavesFrom(config, { fromAccount })).toBe(leavingFrom({ sendsFrom }, fromAccount));
});

test('a mail carries 5 MB a file and 10 MB in all', () => {
  const file = (name: string, bytes: number): object => ({ name, data: Buffer.alloc(bytes).toString('base64') });
  const kept = (...files: unknown[]): string[] => _sanitizeAtts(files).map(({ name }) => name);
  const megabyte = 1024 * 1024;
  expect(kept(file('a', 4 * megabyte), file('b', 4 * megabyte), file('c', 4 * megabyte), file('d', 1))).toEqual(['a', 'b']);
  expect(kept(file('a', 6 * megabyte), file('b', 5 * megabyte), null, { name: 'no data' }, file('c', 5 * megabyte))).toEqual(['b', 'c']);
  expect(kept(file(`${'a'.repeat(150)}.pdf`, 1))).toEqual([`${'a'.repeat(136)}.pdf`]);
  expect(_sanitizeAtts('no list')).toEqual([]);
});

test.each([
  ['<img width="200" height="100" style="max-width:100px">', '<img width="100" height="50" style="width:100px;height:50px">'],
  [
    `<IMG src="a" width=200px height='100' style="border:0;;max-height: 200px;color:red">`,
    `<IMG src="a" width="200" height="100" style="border:0;color:red;width:200px;height:100px">`,
  ],
  ['<img width="3" height="900" style="max-height:9.5px;max-width:100px"/>', '<img width="1" height="10" style="width:1px;height:10px"/>'],
  ...[
    '<img width="200" height="100" style="width:50px;max-width:100px">',
    '<img width="0" height="9" style="max-width:1px">',
    '<img width="9" style="max-width:1px">',
  ].map((same) => [same, same]),
])('%s keeps within its cap', (html, fitted) => {
  expect(_zvImgFitCaps(html)).toBe(fitted);
});

test('a logo that is to show smaller than it is arrives so, also where mail programs know no caps', async () => {
  const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAACXBIWXMAAAPoAAAD6AG1e1JrAAAAC0lEQVQImWP4DwYAFPIF+7wG5ekAAAAASUVORK5CYII=';
  const logo = `<img src="data:image/png;base64,${pixel}" alt="Logo" style="max-width:1px">`;
  const { html } = await _inlineImagePrep(`${logo}<img src="data:,x" style="max-height:9px">`);
  expect(html).toMatch(
    /^<img width="1" height="1" src="cid:\S+" alt="Logo" style="width:1px;height:1px"><img src="data:,x" style="max-height:9px">$/,
  );
});

test('a photo as wide as the text arrives no wider where mail programs know no caps', async () => {
  const photo = async (width: number): Promise<string> => {
    const taken = await sharp({ create: { width, height: 80, channels: 3, background: 'teal' } })
      .png()
      .toBuffer();
    return `<img src="data:image/png;base64,${taken.toString('base64')}" style="max-width:100%;height:auto">`;
  };
  const { html } = await _inlineImagePrep((await photo(1200)) + (await photo(300)));
  const look = 'style="max-width:100%;height:auto"';
  expect(html.replace(/cid:[^"]+/g, 'cid')).toBe(`<img width="600" src="cid" ${look}><img src="cid" ${look}>`);
});

test('pasted pictures become parts of the message, each once; very large ones stay', async () => {
  const large = `<img src="data:image/png;base64,${'A'.repeat(1_400_001)}">`;
  const before = [{ name: 'plan.pdf', mime: 'application/pdf', data: 'AA==' }];
  const { html, attachments } = await _inlineImagePrep(
    `<img src="data:image/png;base64,AA\nAA"><img src='data:image/svg+xml;base64,BBBB'><img src="data:image/png;base64,AAAA">${large}`,
    before,
  );
  expect(html).toMatch(/^<img src="(cid:zvimg1\.\w+@zovira)"><img src='cid:zvimg2\.\w+@zovira'><img src="\1">/);
  expect(html.endsWith(large)).toBe(true);
  expect(attachments).toMatchObject([
    before[0],
    { name: 'inline-1.png', mime: 'image/png', data: 'AAAA', inline: true },
    { name: 'inline-2.svg', mime: 'image/svg+xml' },
  ]);
  expect(before).toHaveLength(1);
});

test.each([
  ['535', 'smtp.gmail.com', /^Google refused the sign-in: 5\.7\.8 No — two things give this: \(1\) IS THIS ADDRESS AN ALIAS\?/],
  [
    '535',
    'SMTP.hotmail.com',
    /^Microsoft refused the sign-in: 5\.7\.8 No — work and school accounts .* Microsoft sign-in button instead\.$/,
  ],
  ['535', 'notgmail.com', /^The mail server refused the sign-in: 5\.7\.8 No — check the username and password it was given\.$/],
  ['534', '', /^The server wants an app password rather than the account password: 5\.7\.8 No\.$/],
  ['454', '', /^The mail server is throttling, not refusing the password: 5\.7\.8 No — wait a few minutes and try again\.$/],
  ['500', '', /^Auth failed \(500\): 5\.7\.8 No$/],
])('a refusal with %s by %s says what helps', (code, host, sentence) => {
  expect(_smtpWhy(code, '5.7.8 No\r\n', host)).toMatch(sentence);
});
