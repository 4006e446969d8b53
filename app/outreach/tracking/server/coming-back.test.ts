import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { provide } from '#core/server/feature.ts';
import type { TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { mailHtml } from '#mail/mailbox/shared/mail-html.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { isOutOfReach } from '#book/contacts/shared/contact-status.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { syncRoute } from '#mail/mailbox/shared/sync.ts';
import { rules, type EngagementRow, type Rules } from '#outreach/automations/server/door.ts';
import { bounces, enrolment, queueWorker, sendQueue, whyNoMail } from '#outreach/sequences/server/door.ts';
import { reflowSequence } from '#outreach/sequences/shared/plan.ts';
import { storeSequence } from '#outreach/sequences/shared/sequence.ts';
import { rowsOf, sendStep, startSequence, statusesOf } from '../../../../tests/kit/outreach.ts';
import { startWorld, type World } from '../../../../services/cloud/testing.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { startMailbox } from '../../../../services/stand-ins/mail.ts';
import { trackingSync } from '../shared/tracking.ts';
import { askReader, systemMail, trackedSends } from './door.ts';
import { pollRelay } from './relay-bounces.ts';
import { _oooApply } from './reply-effects.ts';

let world: World<readonly [string]>;
let app: TestApp;
let judged: EngagementRow[];
beforeEach(async () => {
  judged = [];
  const own = features.flatMap(({ services = [] }) => services).find(({ service }) => service === rules);
  const overheard = provide(rules, (install) => {
    const real = own?.make(install) as Rules;
    return { ...real, _engRulesEval: (rows) => (judged.push(...rows), real._engRulesEval(rows)) };
  });
  const listening = { services: [overheard] };
  world = await startWorld([...features, listening], ['me@quill.example'], {
    more: { MAIL_RETURN: 'back@cloud.example', MAIL_INBOUND_SECRET: 'door' },
  });
  [app] = world.installs;
});
afterEach(() => world[Symbol.asyncDispose]());

/** The addresses in the last mail that a person got: its offer, its unsubscribe link, its pixel. */
function linksTo(name: string): string[] {
  const source = String(world.smtp.deliveries.findLast(({ to }) => to[0]?.startsWith(name))?.source);
  const text = source.replaceAll('=\r\n', '').replaceAll('=3D', '=').replaceAll('&amp;', '&');
  return [...text.matchAll(/(?:href|src)="([^"]+)"/g)].map(([, url = '']) => url);
}
const visit = (url = ''): Promise<Response> => fetch(url, { redirect: 'manual' });
const laterBy = (ms: number): void => void (world.cloud.now = () => Date.now() + ms);

async function connectMailbox(): Promise<(headers: string, body: string) => Promise<void>> {
  const mailbox = await startMailbox();
  onTestFinished(() => mailbox.close());
  await app.saveConfig({ ...mailbox.settings, ...world.smtp.settings });
  return async (headers, body) => {
    const messageId = `<${crypto.randomUUID()}@x>`;
    mailbox.deliver(`${headers}\nTo: me@quill.example\nMessage-ID: ${messageId}\n\n${body}\n`.replaceAll('\n', '\r\n'));
    // One that had begun before may have looked already.
    const isRead = async (): Promise<boolean> => {
      const answer = await app.api(syncRoute, {});
      return !('busy' in answer || 'error' in answer) && (await app.store.find('email', { messageId })).length > 0;
    };
    await expect.poll(isRead).toBe(true);
  };
}

const messageTo = async (contactId: string): Promise<string> => (await app.store.find('email_send', { contactId }))[0]?.messageId ?? '';

const report = (to: string, action: string, status: string): [string, string] => [
  'From: MAILER-DAEMON@mx.example\nSubject: Delivery Status Notification\nContent-Type: multipart/report; boundary=b',
  `--b\nContent-Type: text/plain\n\nWarning\n--b\nContent-Type: message/delivery-status\n\nFinal-Recipient: rfc822; ${to}\nAction: ${action}\nStatus: ${status}\nDiagnostic-Code: smtp; user unknown\n--b--`,
];

test('a mail by the relay whose answer was lost goes once when it is sent again; one with other words is another', async () => {
  const mail = { purpose: 'personal' as const, to: 'ann@marsvik.example', subject: 'Our zone', text: 'Here it is.' };
  const post = (text: string): Promise<unknown> => app.use(systemMail)._sendSystemEmail(app.loadConfig(), { ...mail, text });
  const send = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...asked) => {
    await send(...asked);
    throw new TypeError('fetch failed');
  });
  expect(await post(mail.text)).toMatchObject({ ok: false });
  vi.restoreAllMocks();
  expect([await post(mail.text), await post('Here is more.'), await post('Here is more.')]).toEqual([
    { ok: true },
    { ok: true },
    { ok: true },
  ]);
  expect(world.smtp.deliveries.length).toBe(3);
});

test('who reads their own mail, or an answer that quotes it, counts as no reader of it', async () => {
  await app.store.put('contact', { id: 'ann', email: 'ann@other.example' });
  const html = '<p>See <a href="https://quill.example/offer?a=1&amp;b=2">the offer</a></p>';
  await app.saveConfig(world.smtp.settings);
  expect(await app.api(sendEmail, { purpose: 'personal', to: 'ann@other.example', subject: 'Ice', html })).toMatchObject({ ok: true });
  const [offer = '', leave = '', pixel = ''] = linksTo('ann').map((url) => url.replaceAll('&', '&amp;'));
  const quoted = `<p>Yes</p><a href="${offer}">the offer</a><a href="${leave}">Unsubscribe</a><img src="${pixel}" width="1" height="1">`;
  await app.store.put('email', { id: 'answer', direction: 'in', subject: 'Re: Ice', html: quoted });
  const shown = await app.api(mailHtml, { id: 'answer' });
  expect(shown).toMatchObject({ html: expect.stringContaining('href="https://quill.example/offer?a=1&amp;b=2"'), remote: false });
  expect(JSON.stringify(shown)).not.toMatch(/<img|[?&]p=/);
  // So it is on the computer that replaces this one.
  const { trackSecret: secret = '', trackLinkKey: key = '' } = app.loadConfig();
  await app.saveConfig({ trackSecret: 'ab'.repeat(32), handedTracking: [{ secret, key, since: 0 }] });
  expect(await app.api(mailHtml, { id: 'answer' })).toEqual(shown);
});

test('an open counts for who came on file after the mail had gone', async () => {
  await app.saveConfig(world.smtp.settings);
  await app.api(sendEmail, { purpose: 'personal', to: 'ann@other.example', subject: 'Ice', html: '<p>Hi</p>' });
  await app.store.put('contact', { id: 'ann', email: 'ann@other.example' });
  laterBy(3_600_000);
  await visit(linksTo('ann').at(-1));
  expect(await app.api(trackingSync, {})).toMatchObject({ updated: 1 });
  expect(app.store.get('contact', 'ann')).toMatchObject({ emailOpened: true });
});

test('of a mail to many, whose address the mail server does not know is out of reach from then on', async () => {
  await app.saveConfig(world.smtp.settings);
  for (const id of ['ann', 'nobody']) await app.store.put('contact', { id, email: `${id}@other.example` });
  const bcc = ['ann@other.example', 'nobody@other.example'];
  expect(await app.api(sendEmail, { purpose: 'personal', bcc, subject: 'News', html: '<p>Hi</p>' })).toMatchObject({ ok: true });
  expect(app.store.get('contact', 'nobody')).toMatchObject({ status: 'undeliverable' });
  expect(isOutOfReach(app.store.get('contact', 'ann') ?? {})).toBe(false);
});

test('a scanner’s clicks are set apart and opt nobody out; a person’s reach the rules once', async () => {
  const clicked = { emailClicked: true, lastEmailClickAt: '2026-01-02T10:00:00.000Z' };
  await app.store.put('company', { id: 'co', companyName: 'Marsvik', ...clicked });
  await app.store.put('contact', { id: 'ann', companyId: 'co', ...clicked });
  await app.store.put('contact', { id: 'ben', email: 'ben@other.example', emailIsGuess: true });
  await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  await app.store.put('engagement_signal', { id: 's', kind: 'click', contactId: 'ann' });
  // Some fetch each link twice, a while after the mail arrived.
  laterBy(60_000);
  for (const url of linksTo('ann').flatMap((one) => [one, one])) await visit(url);
  laterBy(3_600_000);
  const [offer, , pixel] = linksTo('ben');
  await visit(pixel);
  expect((await visit(offer)).headers.get('location')).toBe('https://quill.example/offer?a=1&b=2');

  expect(await Promise.all([app.api(trackingSync, {}), app.api(trackingSync, {})])).toMatchObject([{ updated: 2 }, { updated: 0 }]);
  expect(judged.map(({ contactId, clickSuspect }) => [contactId, clickSuspect])).toEqual([
    ['ann', true],
    ['ben', false],
  ]);
  expect(app.store.get('contact', 'ben')).toMatchObject({ emailOpened: true, emailClicked: true });
  expect(app.store.get('contact', 'ben')?.emailIsGuess).toBeUndefined();
  expect([app.store.get('contact', 'ann')?.emailClicked, app.store.get('company', 'co')?.emailClicked]).toEqual([undefined, undefined]);
  expect(['ann', 'ben'].map((id) => app.store.get('contact', id)?.hot)).toEqual([undefined, true]);
  expect(await app.store.find('activity', { activityType: 'task' })).toMatchObject([{ contactId: 'ben' }]);
  expect(app.store.get('engagement_signal', 's')?.dismissedWhy).toBe('scanner');
  expect(await statusesOf(app, 'ann')).toEqual(['sent', 'pending', 'pending']);

  const forged = await visit(offer?.replace('quill.example', 'evil.example'));
  expect([forged.status, await forged.text()]).toEqual([200, expect.stringContaining('leaving for evil.example')]);
  await world.restartCloud(async () =>
    expect(await app.api(trackingSync, {})).toMatchObject({ ok: false, error: expect.stringContaining('could not be reached') }),
  );
});

test('a mail scanner that follows the only link as the mail arrives opts nobody out; who presses it later is heard', async () => {
  await app.store.put('contact', { id: 'ann', email: 'ann@other.example' });
  await app.saveConfig(world.smtp.settings);
  await app.api(sendEmail, { purpose: 'personal', to: 'ann@other.example', subject: 'Ice', html: '<p>See you on Monday.</p>' });
  const statusAfterClick = async (): Promise<unknown> => {
    await visit(linksTo('ann')[0]);
    await app.api(trackingSync, {});
    return app.store.get('contact', 'ann')?.status;
  };
  expect(await statusAfterClick()).toBeUndefined();
  laterBy(3_600_000);
  expect(await statusAfterClick()).toBe('opt-out');
});

test('the unsubscribe link cancels the rest, even of a step that is due before the next sync', async () => {
  await startSequence(app, ['ann']);
  await app.store.put('lead', { id: 'guest', name: 'Ann', email: 'ann@marsvik.example', eventId: 'e', status: 'waitlist' });
  await sendStep(app, 1);
  laterBy(60_000);
  expect(await (await fetch(linksTo('ann')[1]!)).text()).toContain('unsubscribed');
  await sendStep(app, 2);
  expect(app.store.get('lead', 'guest')).toMatchObject({ status: 'waitlist', unsubscribed: true });
  expect([await statusesOf(app, 'ann'), app.store.get('contact', 'ann')?.status]).toEqual([['sent', 'cancelled', 'cancelled'], 'opt-out']);
  // Among the clicks that a mail is judged by, that one would praise it.
  expect(await app.store.find('email_track', { contactId: 'ann' })).toMatchObject([{ clickCount: 0 }]);
  expect(app.store.get('contact', 'ann')?.emailClicked).toBeUndefined();
});

test('who unsubscribes from a mail whose tracking was wiped is heard all the same', async () => {
  await app.store.put('contact', { id: 'una', firstName: 'Una', email: 'una@marsvik.example' });
  await startSequence(app, ['una']);
  await sendStep(app, 1);
  await app.api(trackingSync, {});
  for (const { id } of await app.store.find('email_track', { toKey: 'una@marsvik.example' })) await app.store.remove('email_track', id);
  await fetch(linksTo('una')[1]!);
  await app.api(trackingSync, {});
  expect(app.store.get('contact', 'una')?.status).toBe('opt-out');
});

test('a lead in a sequence is heard too: an answer holds the rest, the unsubscribe link cancels it', async () => {
  for (const id of ['lea', 'max']) await app.store.put('lead', { id, name: id, email: `${id}@other.example` });
  const sequence = await startSequence(app, []);
  await app.use(enrolment).enroll(['lea', 'max'], sequence);
  await sendStep(app, 1);
  await (
    await connectMailbox()
  )(`From: lea@other.example\nSubject: Re: Hello\nIn-Reply-To: ${await messageTo('lea')}`, 'Tell me more.');
  await expect.poll(() => statusesOf(app, 'lea')).toEqual(['sent', 'paused', 'paused']);
  laterBy(60_000);
  await fetch(linksTo('max')[1]!);
  await app.api(trackingSync, {});
  expect([await statusesOf(app, 'max'), app.store.get('lead', 'max')?.status]).toEqual([['sent', 'cancelled', 'cancelled'], 'opt-out']);
});

test('a mail written by hand is tracked and told to the team too; without tracking its footer asks for a reply', async () => {
  await app.store.put('company', { id: 'x', companyName: 'X', space: 'work' });
  await app.store.put('contact', { id: 'ann', email: 'ann@x.io', companyId: 'x' });
  await app.api(sendEmail, { purpose: 'personal', to: 'Ann <ANN@x.io>', subject: 'Hi', html: '<html><body>Hi</body></html>' });
  const [send] = await app.store.find('email_send');
  expect(app.store.get('email_track', send?.trackId ?? '')).toMatchObject({ toKey: 'ann@x.io', via: 'smtp', openCount: 0 });
  const told = async (): Promise<unknown> => (await app.store.find('journal', { companyId: 'x' })).at(-1);
  await expect.poll(told).toMatchObject({ kind: 'email_out', entityRef: { email: 'ann@x.io' } });
  const { _unsubAppend } = app.use(trackedSends);
  const once = _unsubAppend({ trackOpens: false, unsubText: '<b>Why</b>' }, '<html><body>Hi</body></html>', 'ann@x.io');
  expect(once).toMatch(/&lt;b&gt;Why&lt;\/b&gt; Reply with “unsubscribe”[^<]*<\/div><\/body><\/html>$/);
  expect(_unsubAppend({}, once, 'ann@x.io')).toBe(once);
  // Of two readers, the link couldn't tell which one pressed it.
  const linked = ['Ann <ann@x.io>', 'ann@x.io, bo@x.io'].map((to) => _unsubAppend(app.loadConfig(), 'Hi', to).includes('>Unsubscribe</a>'));
  expect(linked).toEqual([true, false]);
  // A template of another program had an address of its own there.
  const dead = (to: string): string => _unsubAppend(app.loadConfig(), '<p>Hi</p><a class="x" href="">Unsubscribe</a>', to);
  expect(dead('ann@x.io')).toMatch(/^<p>Hi<\/p><a class="x" href="http[^"]+unsubscribe\.html\?c=[^"]+">Unsubscribe<\/a>$/);
  expect(dead('ann@x.io, bo@x.io')).toContain('Reply with “unsubscribe”');
});

test('an invitation that is not tracked has no unsubscribe link, which nobody would hear of', async () => {
  await app.api(sendEmail, { purpose: 'personal', to: 'ann@x.io', subject: 'Invitation', html: '<p>Lunch</p>', track: false });
  const source = String(world.smtp.deliveries.at(-1)?.source);
  expect([source.includes('data-zv-unsub'), source.includes('unsubscribe.html')]).toEqual([true, false]);
  expect(await app.store.find('email_track')).toEqual([]);
});

test('a mail from the private of two mailboxes has no footer and is not tracked, unless it goes to many', async () => {
  await app.saveConfig({ extraInboxes: [{ id: 'own', email: 'elin@gmail.com', appPassword: 'right' }] });
  for (const purpose of ['personal', 'outreach'] as const)
    await app.api(sendEmail, { purpose, to: 'ann@x.io', subject: purpose, html: '<p>Dinner?</p>', fromAccount: 'elin@gmail.com' });
  expect(world.smtp.deliveries.map(({ from, source }) => [from, /<img|unsubscribe/i.test(String(source))])).toEqual([
    ['elin@gmail.com', false],
    ['elin@gmail.com', true],
  ]);
  expect((await app.store.find('email_track')).map(({ subject }) => subject)).toEqual(['outreach']);
});

test('a reply holds the rest, an absence moves it, and old mail does nothing', async () => {
  await startSequence(app, ['ann', 'ben', 'cy', 'dee']);
  const twin = { email: 'Dee@marsvik.example', firstName: 'Dee', lastName: 'Holm' };
  await app.store.put('contact', { ...twin, id: 'dee again' });
  await app.store.put('contact', { ...twin, id: 'desk mate', firstName: 'Eva' });
  await sendStep(app, 1);
  const receive = await connectMailbox();
  await receive('From: cy@marsvik.example\nSubject: Old times\nDate: Mon, 1 Jan 2018 10:00:00 +0000', 'Hello');
  await receive('From: zovira <mail@zovira.app>\nReply-To: cy@marsvik.example\nSubject: Cy sent a request', 'A question about page 2');
  await receive('From: ann@marsvik.example\nSubject: Re: Hello', 'Tell me more.\n\nAnn Holm\nHead of Purchasing');
  const byProgram = `Auto-Submitted: auto-replied\nIn-Reply-To: ${await messageTo('ben')}`;
  await receive(`From: ben@marsvik.example\nSubject: Re: Hello\n${byProgram}`, 'I am back on 2999-01-04.');
  await receive('From: dee@marsvik.example\nSubject: Automatic reply: Hello', 'Dee is no longer with the company.');
  await expect
    .poll(() => Promise.all(['ann', 'cy', 'dee'].map((id) => statusesOf(app, id))))
    .toEqual([
      ['sent', 'paused', 'paused'],
      ['sent', 'pending', 'pending'],
      ['sent', 'cancelled', 'cancelled'],
    ]);
  expect(app.store.get('contact', 'dee')).toMatchObject({ status: 'inactive', currentSequence: '' });
  await expect.poll(() => app.store.get('contact', 'dee again')?.status).toBe('inactive');
  expect(app.store.get('contact', 'desk mate')?.status).toBeFalsy();
  expect(judged).toMatchObject([{ contactId: 'ann', _isReply: true }]);
  expect(app.store.get('contact', 'ann')?.jobTitle).toBe('Head of Purchasing');
  const shifted = (await rowsOf(app, 'ben')).slice(1);
  expect(shifted.map(({ status, oooShifted, dueAt = '' }) => [status, oooShifted, localDayOf(dueAt)])).toEqual([
    ['pending', true, '2999-01-06'],
    ['pending', true, '2999-01-09'],
  ]);
  const [send] = await app.store.find('email_send', { contactId: 'ben' });
  expect(app.store.get('email_track', send?.trackId ?? '')).toMatchObject({ bounce: { kind: 'ooo' } });
});

test('whoever is away, for how long nobody knows, is still reminded of the event that they come to', async () => {
  const waiting = { contactId: 'ann', status: 'pending' } as const;
  await app.store.put('scheduled_email', { id: 'step', sequenceId: 'Seq-1', ...waiting });
  await app.store.put('scheduled_email', { id: 'reminder', sequenceId: 'Seq-2', anchor: 'event_day_before', ...waiting });
  await app.store.put('scheduled_email', { id: 'news', kind: 'event_notice', ...waiting });
  expect(await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: 'ann' } }, 'ooo')).toBe(1);
  expect(['step', 'reminder', 'news'].map((id) => app.store.get('scheduled_email', id)?.status)).toEqual(['paused', 'pending', 'pending']);
});

test('“back on Monday” is the Monday after it was written, however late it is read', async () => {
  await startSequence(app, ['ann', 'ben']);
  const [before, dayMs] = [await rowsOf(app, 'ann'), 86_400_000];
  const weekday = (days: number): string => new Date(app.now() + days * dayMs).toLocaleDateString('en-US', { weekday: 'long' });
  const daysAgo = (days: number): string => new Date(app.now() - days * dayMs).toISOString();
  await _oooApply(app, { id: 'ann' }, { subject: 'Automatic reply', body: `I am back on ${weekday(-3)}.`, date: daysAgo(5) });
  expect(await rowsOf(app, 'ann')).toEqual(before);
  await _oooApply(app, { id: 'ben' }, { subject: 'Automatic reply', body: `I am back on ${weekday(2)}.`, date: daysAgo(1) });
  expect((await rowsOf(app, 'ben'))[0]).toMatchObject({ oooShifted: true });
});

test('who is away while a sequence is edited again and again gets the later steps as far apart as they are planned', async () => {
  app.now = () => Date.parse('2027-01-04T09:00Z');
  const id = await startSequence(app, ['ann']);
  await sendStep(app, 1);
  await _oooApply(app, { id: 'ann' }, { subject: 'Automatic reply', body: 'I am back on 2027-01-12.' });
  for (const waitDays of [3, 4]) {
    const steps = [1, 2, 3].map((stepNum) => ({ stepNum, followupId: `Fu-${stepNum}`, waitDays }));
    await app.api(storeSequence, { id, name: 'Cold rooms', steps });
    await app.api(reflowSequence, { id });
  }
  expect((await rowsOf(app, 'ann')).slice(1).map(({ dueAt = '' }) => localDayOf(dueAt))).toEqual(['2027-01-14', '2027-01-18']);
  await app.api(storeSequence, { id, name: 'Cold rooms', steps: [{ stepNum: 1, followupId: 'Fu-1' }] });
  await app.api(reflowSequence, { id });
  expect(app.store.get('contact', 'ann')?.currentSequence).toBe('');
});

test('a colleague who answers for somebody holds the series, and has neither replied nor left in their name', async () => {
  await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  const receive = await connectMailbox();
  await receive(`From: Jonas Berg <jonas@marsvik.example>\nSubject: Re: Hello\nIn-Reply-To: ${await messageTo('ann')}`, 'Tell me more.');
  const left = 'I am no longer with the company.';
  await receive(`From: Eva Lind <eva@marsvik.example>\nSubject: Automatic reply: Hello\nIn-Reply-To: ${await messageTo('ben')}`, left);
  await expect.poll(() => statusesOf(app, 'ann')).toEqual(['sent', 'paused', 'paused']);
  expect(await statusesOf(app, 'ben')).toEqual(['sent', 'pending', 'pending']);
  expect(judged).toEqual([]);
  await receive(`From: "Holm, Ben" <ben@home.example>\nSubject: Re: Hello\nIn-Reply-To: ${await messageTo('ben')}`, 'Now from home.');
  await expect.poll(() => judged).toMatchObject([{ contactId: 'ben', _isReply: true }]);
});

test('a bounce moves on to the next guess and sends that step again; a delay or a stranger changes nothing', async () => {
  const [first, next] = ['ann@marsvik.example', 'a.holm@marsvik.example'];
  await app.store.put('contact', { id: 'ann', email: first, emailCandidates: [{ address: first }, { address: next }] });
  // One whose second address stands in no list.
  await app.store.put('contact', { id: 'ben', email: 'ben@marsvik.example', altEmail: 'ben@home.example' });
  await startSequence(app, ['ann']);
  await sendStep(app, 1);
  const receive = await connectMailbox();
  await receive(...report(first, 'delayed', '4.4.1'));
  await receive('From: eve@evil.example\nSubject: Undeliverable', `550 user unknown ${first}`);
  expect(app.store.get('contact', 'ann')?.email).toBe(first);

  for (const _ of ['once', 'twice']) await receive(...report(first, 'failed', '5.1.1'));
  await app.use(queueWorker).processScheduledEmails();
  expect(world.smtp.deliveries.flatMap(({ to }) => to)).toEqual([first, next]);
  expect((await app.store.find('email', { isBounce: true })).length).toBe(3);
  const [back] = await app.store.find('email_send', { contactId: 'ann', status: 'bounced' });
  expect(app.store.get('email_track', back?.trackId ?? '')?.bounce).toMatchObject({ kind: 'hard', code: '5.1.1', reason: 'user unknown' });
  expect(await app.use(bounces).handleBounce('ben', 'ben@marsvik.example', null)).toMatchObject({ retargeted: true });
  expect(app.store.get('contact', 'ben')).toMatchObject({ email: 'ben@home.example' });
  expect(await app.use(bounces).handleBounce('ben', 'ben@home.example', null)).toMatchObject({ exhausted: true });
  // What is written to somebody at a firm is not for their private address.
  await app.store.put('contact', { id: 'cam', companyId: 'sea', email: 'cam@marsvik.example', altEmail: 'cam@gmail.com' });
  expect(await app.use(bounces).handleBounce('cam', 'cam@marsvik.example', null)).toMatchObject({ exhausted: true });

  await receive(...report(next, 'failed', '5.1.1'));
  expect([app.store.get('contact', 'ann')?.status, await statusesOf(app, 'ann')]).toEqual([
    'undeliverable',
    ['sent', 'cancelled', 'cancelled', 'sent'],
  ]);
});

test('the report of a letter that went by hand to a mistyped address stands in the inbox; what a contact’s page tells does not', async () => {
  await app.store.put('contact', { id: 'ann', email: 'ann@marsvik.example' });
  const receive = await connectMailbox();
  const send = (to: string): Promise<unknown> =>
    app.api(sendEmail, { purpose: 'personal', to, subject: 'Order form', html: '<p>Here it is.</p>' });
  await send('ann@marsvik.example, rhut@falkport.example');
  await send('bne@marsvik.example');
  for (const address of ['ann@marsvik.example', 'rhut@falkport.example', 'bne@marsvik.example'])
    await receive(...report(address, 'failed', '5.1.1'));
  await receive(...report('bne@marsvik.example', 'delayed', '4.4.1'));
  // A full mailbox refuses the letter; its address is right, and stays.
  await app.store.put('contact', { id: 'cy', email: 'cy@marsvik.example' });
  await send('cy@marsvik.example');
  await receive('From: postmaster@marsvik.example\nSubject: Undeliverable: Order form', 'The mailbox of cy@marsvik.example is full.');
  // So is the address of somebody who is no contact, when the user has sent too much that day.
  await send('di@marsvik.example');
  const limit = 'You have reached a limit for sending mail. Your message to di@marsvik.example was not sent.';
  await receive('From: mailer-daemon@quill.example\nSubject: Delivery Status Notification (Failure)', limit);
  expect([await whyNoMail(app, 'di@marsvik.example'), await whyNoMail(app, 'bne@marsvik.example')]).toEqual(['', 'their email came back']);
  const reports = (await app.store.find('email', { dir: 'in' })).toSorted((a, b) => a.createdAt!.localeCompare(b.createdAt!));
  expect(reports.map(({ inboxHidden }) => Boolean(inboxHidden))).toEqual([true, false, false, true, false, false]);
  expect(['ann', 'cy'].map((id) => app.store.get('contact', id)?.status)).toEqual(['undeliverable', undefined]);
});

test('what came back goes out again whole: a mail by hand with its files and sender, news of an event with its calendar entry', async () => {
  const receive = await connectMailbox();
  await app.saveConfig({ extraInboxes: [{ email: 'side@quill.example', appPassword: 'right' }] });
  for (const id of ['ann', 'ben']) {
    const emailCandidates = [{ address: `${id}@x.io` }, { address: `${id}.holm@x.io` }];
    await app.store.put('contact', { id, email: `${id}@x.io`, emailCandidates });
  }
  const attachments = [{ name: 'offer.txt', mime: 'text/plain', data: btoa('Price 100') }];
  const letter = { purpose: 'personal' as const, to: 'ann@x.io', subject: 'Our offer', html: '<p>See the file.</p>' };
  await app.api(sendEmail, { ...letter, fromAccount: 'side@quill.example', attachments });
  await app.store.put(tableName('marketing_event'), {
    id: 'dinner',
    name: 'Harbor dinner',
    date: '2030-03-12',
    time: '17:00',
    eventToken: 'dinner',
  } as never);
  const news = {
    kind: 'event_notice',
    eventId: 'dinner',
    changesCalendar: true,
    inlineSubject: 'New day',
    inlineBody: 'It is on the 12th.',
  };
  await app.use(sendQueue).add({ ...news, contactId: 'ben', dueAt: new Date().toISOString() });
  await app.use(queueWorker).processScheduledEmails();

  for (const id of ['ann', 'ben']) await receive(...report(`${id}@x.io`, 'failed', '5.1.1'));
  await app.use(queueWorker).processScheduledEmails();
  const again = world.smtp.deliveries.slice(2).map(({ from, to, source }) => [from, to[0], /filename=([\w.]+)/.exec(String(source))?.[1]]);
  expect(again).toEqual([
    ['side@quill.example', 'ann.holm@x.io', 'offer.txt'],
    ['me@quill.example', 'ben.holm@x.io', 'invite.ics'],
  ]);
});

test('the relay sends for verified installs alone, and what comes back to it is handled once', async () => {
  await startSequence(app, ['ann', 'ben']);
  const send = (to: string, config = app.loadConfig()) =>
    app.use(systemMail)._sendSystemEmail(config, {
      purpose: 'service',
      to,
      subject: 'Invite',
      text: 'Come',
      fromName: 'Me',
      fromEmail: 'boss@bank.example',
      headers: { Bcc: 'eve@evil.example' },
    });
  const comeBack = (to: string, [headers, body]: [string, string], secret = 'door'): Promise<Response> => {
    const query = new URLSearchParams({ to: world.smtp.deliveries.find((one) => one.to[0] === to)?.from ?? '' });
    return fetch(`${world.cloud.address}/system-mail/inbound?${query}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${secret}` },
      body: `${headers}\n\n${body}`,
    });
  };
  const [ann, ben] = ['ann@marsvik.example', 'ben@marsvik.example'];
  expect(await send(ann, { ...app.loadConfig(), appToken: 'guessed' })).toMatchObject({ ok: false });
  expect([await send(ann), await send(ben)]).toEqual([{ ok: true }, { ok: true }]);
  expect(String(world.smtp.deliveries[0]?.source)).toMatch(/From: Me via zovira <zovira@localhost>/);
  expect(world.smtp.deliveries.flatMap(({ to }) => to)).toEqual([ann, ben]);

  expect((await comeBack(ann, report(ann, 'failed', '5.1.1'), 'window')).status).toBe(401);
  await comeBack(ann, report(ann, 'failed', '5.1.1'));
  await comeBack(ben, ['From: ben@marsvik.example\nSubject: Automatic reply', 'Ben is no longer with Marsvik.']);
  await comeBack(ben, ['From: help@marsvik.example\nSubject: Ticket 12\nAuto-Submitted: auto-replied', 'We have your request.']);
  expect([await pollRelay(app), await pollRelay(app)]).toMatchObject([
    { applied: 2, hard: 1, left: 1, cancelled: 6 },
    { seen: 2, applied: 0 },
  ]);
  expect((await app.store.find('note', { kind: 'bounce' })).map(({ text }) => text)).toEqual([
    `Email bounced: ${ann} (5.1.1 user unknown) — marked undeliverable, 3 scheduled emails cancelled`,
    `Auto-reply from ${ben}: no longer with the company — “Ben is no longer with Marsvik.” — marked inactive, 3 scheduled emails cancelled`,
  ]);
  expect(await app.store.find('activity', { source: 'bounce' })).toHaveLength(2);
  await app.store.patch('contact', 'ben', { email: 'ben@new.example' });
  const open = async (): Promise<unknown[]> =>
    (await app.store.find('activity', { source: 'bounce', status: 'open' })).map((one) => one.contactId);
  await expect.poll(open).toEqual(['ann']);
  expect(app.store.getAll('relay_bounce').flatMap((one) => (one.fixedAt ? one.contactId : []))).toEqual(['ben']);
  expect(world.smtp.deliveries.at(-1)?.to).toEqual(['me@quill.example']);
});

test('what a mail asks is read once, from its sender’s own words', async () => {
  const model = await scriptAi(app, 'Sure: {"kind":"Request","asks":[" Send the quote ","",{"ask":"Call Bo"},"None"]}', 'no object');
  await app.store.put('email', { id: 'a', subject: 'Quote', body: 'Send it.\n\nOn Mon, Jan 4, 2027, Me <me@x.io> wrote:\n> Secret' });
  await app.store.put('email', { id: 'b', subject: 'Accepted: Call' });
  await app.store.put('email', { id: 'c', subject: 'Hm', body: 'Hm' });
  const read = { a: { asks: ['Send the quote', 'Call Bo'], kind: 'request' }, b: { asks: [], kind: 'calendar' } };
  expect(await app.use(askReader)._triageAsksFor(['a', 'b', 'c', 'a'], 60_000)).toEqual(read);
  expect(model.asked.map(({ prompt }) => prompt)).toEqual(['SUBJECT: Quote\nEMAIL:\nSend it.', 'SUBJECT: Hm\nEMAIL:\nHm']);
});
