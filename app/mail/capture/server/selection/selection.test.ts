import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Refused } from '#core/shared/route.ts';
import { features } from '#features.server.ts';
import * as routes from '../../shared/selection.ts';
import { installMacService } from './mac-service.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow Foods', companyUrl: 'harlow.example' });
});
afterAll(() => app.close());
function granted<Answer extends object>(answer: Answer | Refused): Answer {
  if ('error' in answer) throw new Error(answer.error);
  return answer as Answer;
}
const pending = async (): Promise<string[]> => granted(await app.api(routes.pendingCaptures, {})).captures.map(({ text }) => text);

test('a text waits until it is filed; the Services menu hands it over with a key for that alone', async () => {
  const { id } = granted(await app.api(routes.captureSelection, { text: ' one ', app: 'Clipboard' }));
  expect(await app.api(routes.captureSelection, { text: 'one', app: 'Clipboard' })).toEqual({ ok: true, id });
  expect(await app.api(routes.captureSelection, { text: ' ', app: '' })).toMatchObject({ ok: false });
  expect(await installMacService(app, 'linux')).toContain('macOS');
  expect(await installMacService(app, 'darwin')).toBe('');
  const settings = join(app.dataDir, 'capture-service.curl');
  const key = /x-zv-capture: (\w+)/.exec(readFileSync(settings, 'utf8'))?.[1] ?? '';
  const workflow = readFileSync(join(app.dataDir, 'home/Library/Services/Add to zovira.workflow/Contents/document.wflow'), 'utf8');
  expect([statSync(settings).mode & 0o077, workflow.includes(settings), workflow.includes(key)]).toEqual([0, true, false]);
  const hand = (path: string, headers: Record<string, string>): Promise<Response> =>
    fetch(`http://127.0.0.1:${app.port}${path}`, {
      method: 'POST',
      body: 'two; $(rm)',
      headers: { 'content-type': 'text/plain', ...headers },
    });
  expect((await hand('/api/capture/service', { 'x-zv-capture': 'wrong' })).ok).toBe(false);
  expect((await hand('/api/capture/resolve', { 'x-zv-capture': key })).ok).toBe(false);
  expect((await hand('/api/capture/service', { 'x-zv-capture': key })).ok).toBe(true);
  expect(await pending()).toEqual(['one', 'two; $(rm)']);
  await app.api(routes.resolveCapture, { id, outcome: 'done' });
  expect(await pending()).toEqual(['two; $(rm)']);
});

test('a text tells its account and people, or the company that is none yet', async () => {
  const known = granted(await app.api(routes.suggestCapture, { text: 'Ann Lee\nBuyer\nann@harlow.example\n(503) 555-0142' }));
  expect(known).toMatchObject({ account: { id: 'harlow', name: 'Harlow Foods' }, people: [{ email: 'ann@harlow.example' }] });
  const fresh = granted(await app.api(routes.suggestCapture, { text: 'Bo Tarn\nTarn Ice Works LLC\nbo@tarn.example' }));
  expect([fresh.account, fresh.newCompany?.domain]).toEqual([undefined, 'tarn.example']);
  const linked = (text: string) => app.api(routes.suggestCapture, { text }).then(granted);
  expect(await linked('Have a look at https://www.harlow.example/freezers before Friday')).toMatchObject({ account: { id: 'harlow' } });
  expect((await linked('They are at tarn-ice.example now, see zoom.us/j/55')).newCompany).toMatchObject({
    name: 'Tarn Ice',
    url: 'https://tarn-ice.example',
  });
  expect((await linked('Join at https://zoom.us/j/55')).newCompany).toBeUndefined();
  expect(await linked('Sigrid at Harlow Foods wants the quote by Friday')).toMatchObject({ account: { id: 'harlow' } });
  const { dealFields } = await linked('Item\tYear 1\tYear 2\nLoggers\t$40,000\t$42,000\nTotal\t$41,500\t$43,500');
  expect(dealFields.map(({ label, value }) => `${label} ${value}`)).toEqual(['Year 1 $41,500', 'Year 2 $43,500', 'Amount $85,000']);
  expect(await app.api(routes.readCapture, { text: 'short' })).toMatchObject({ skipped: true });
});

test('a profile that was copied is the contact’s of that name, and names the employer alone', async () => {
  await app.store.put('contact', { id: 'zoe', firstName: 'Zoë', lastName: 'Müller', email: 'zoe@muller.example' });
  const page = (job: string): string => `Zoë Müller\nZoë Müller\n2nd degree connection\n${job}\nHamburg  Contact info\n500+ connections`;
  const told = async (text: string) => granted(await app.api(routes.suggestCapture, { text }));
  expect(await told(page('Head of Purchasing @ Tarn Ice | Speaker'))).toMatchObject({
    person: { id: 'zoe', name: 'Zoë Müller', same: false },
    newCompany: { name: 'Tarn Ice' },
  });
  await app.store.put('contact', { id: 'zoe2', firstName: 'Zoe', lastName: 'Muller', email: 'zoe@other.example' });
  expect((await told(page('Buyer at Tarn Ice'))).person).toBeUndefined();
});

test('a mail that was copied whole is a meeting only where it tells of one', async () => {
  const head = 'From: Ann Lee <ann@harlow.example>\nSent: Monday, December 28, 2026 9:12 AM\nTo: Me <me@quill.example>\n';
  const meetingIn = async (text: string): Promise<unknown> => granted(await app.api(routes.suggestCapture, { text: head + text })).meeting;
  expect(await meetingIn('Subject: RE: Pricing\n\nThanks for the meeting. Could you send the quote?')).toBeUndefined();
  const invitation = 'Subject: Demo\nWhen: Friday, January 8, 2027 10:00 AM-11:00 AM\nWhere: Teams';
  expect(await meetingIn(invitation)).toEqual({ subject: 'Demo', day: '2027-01-08' });
  expect(await meetingIn('Subject: Meeting notes\n\nWe agreed on two freezers.')).toEqual({ subject: 'Meeting notes', day: '2026-12-28' });
});

test('an invitation to a call is for the account that its topic names, and no account of the service', async () => {
  const text = `Ann Lee is inviting you to a scheduled Zoom meeting.

Topic: Harlow Foods – Q1 review
Time: Jan 14, 2027 03:00 PM Pacific Time (US and Canada)
https://us02web.zoom.us/j/84512345678?pwd=abc
Meeting ID: 845 1234 5678`;
  const told = granted(await app.api(routes.suggestCapture, { text }));
  expect(told).toMatchObject({
    account: { id: 'harlow' },
    meeting: { subject: 'Harlow Foods – Q1 review', day: '2027-01-14' },
    fields: [],
  });
  expect(told.newCompany).toBeUndefined();
  const signed = 'Jan van den Berg\nInkoper\nKoelhuis De Vries B.V.\nM: +31 6 12345678\nj.vandenberg@devries.example';
  const { people, newCompany } = granted(await app.api(routes.suggestCapture, { text: signed }));
  expect([people[0]?.name, newCompany?.name]).toEqual(['Jan van den Berg', 'Koelhuis De Vries B.V.']);
});

test('a transcript is a meeting of its own day, and not of one that is spoken of', async () => {
  const said = [
    'Dana Castell   0:03\nGood morning.',
    'Bob Vance   0:07\nOur next meeting is on January 14, 2027, 2 PM.',
    'Dana Castell   0:12\nGood.',
  ];
  const head = 'Prices-20270104_100000-Meeting Transcript\nJanuary 4, 2027, 10:00AM\n\n';
  const meetingIn = async (text: string): Promise<unknown> => granted(await app.api(routes.suggestCapture, { text })).meeting;
  expect(await meetingIn(head + said.join('\n\n'))).toEqual({ subject: 'Prices', day: '2027-01-04' });
  expect(await meetingIn(said.join('\n\n'))).toEqual({ subject: '', day: localDay(new Date()) });
});

test('a day in a text is that of a meeting only where one is meant', async () => {
  const dayIn = async (text: string): Promise<unknown> => granted(await app.api(routes.suggestCapture, { text })).meeting?.day;
  expect(await dayIn('Call them when the truck is there, it takes 20 minutes. The contract ends January 31, 2027.')).toBeUndefined();
  expect(await dayIn('Freezer review\nWhen\nFriday, January 8, 2027 3pm - 3:30pm')).toBe('2027-01-08');
  expect(await dayIn('Kühlraum\nWann: Dienstag, 12. Januar 2027 15:00-15:30\nWo: Teams')).toBe('2027-01-12');
  expect(await dayIn('Je confirme notre rendez-vous du 12 mars 2027 à 14h30.')).toBe('2027-03-12');
});

test('a pasted list is matched, and its accounts are put on a list, given a field and reported', async () => {
  const text = 'Company,Website\nHarlow Foods,harlow.example\nMarsvik,marsvik.example';
  const sent = { text, source: 'Fair', onlyKnown: true, createCompanies: true };
  expect(granted(await app.api(routes.importCapturedList, sent))).toMatchObject({ matchedIds: ['harlow'], companyIds: [] });
  const made = granted(await app.api(routes.importCapturedList, { ...sent, onlyKnown: false }));
  expect([made.matchedIds, made.companyIds.length]).toEqual([['harlow'], 1]);
  const companyIds = [...made.matchedIds, ...made.companyIds];
  const acted = granted(
    await app.api(routes.actOnList, { companyIds, listName: '', field: 'accountType', value: 'Prospect', report: { title: 'Fair' } }),
  );
  expect(acted).toMatchObject({ ids: 2, linked: 2, listCreated: true, fieldSet: 2 });
  expect(acted.report?.actions.map(({ type }) => type)).toEqual(['report_file']);
  expect(acted.report?.result).toContain('2 records');
  expect([app.store.getLinked(acted.listId!).length, app.store.get('company', 'harlow')]).toEqual([
    2,
    expect.objectContaining({ accountType: 'Prospect' }),
  ]);
  expect(await app.api(routes.actOnList, { companyIds, field: 'no such' })).toMatchObject({ ok: false });
});

test('figures of a pasted list count as they are written there', async () => {
  const text = 'Firma\tMitarbeiter\tUmsatz\nBrückner & Söhne\t1.200\t2.500.000,50 €\nTaube KG\t51-200\t';
  const sent = { text, source: '', onlyKnown: false, createCompanies: true };
  const { companyIds } = granted(await app.api(routes.importCapturedList, sent));
  expect(companyIds.map((id) => app.store.get('company', id))).toMatchObject([
    { companyName: 'Brückner & Söhne', companyEmployees: 1200, companyRevenue: 2_500_000.5 },
    { companyName: 'Taube KG', companyEmployees: '51-200' },
  ]);
});

test('firms that a directory lists by name, phone and website keep their names, and are no people', async () => {
  const text = 'Name\tPhone\tWebsite\nO’Brien & Co.\t503-555-0142\tobrienco.example\nTaube Kälte GmbH\t+49 40 123456\t';
  const { companyIds, people } = granted(
    await app.api(routes.importCapturedList, { text, source: '', onlyKnown: false, createCompanies: true }),
  );
  expect(people).toBe(0);
  expect(companyIds.map((id) => app.store.get('company', id))).toMatchObject([
    { companyName: 'O’Brien & Co.', companyPhone: '(503) 555-0142', companyUrl: 'https://obrienco.example' },
    { companyName: 'Taube Kälte GmbH' },
  ]);
});

test('a partner is known in a text and in a list, and no company is made of it', async () => {
  await app.store.put('partner', { id: 'orr', name: 'Orr Trading', url: 'orr-trading.example' });
  const told = granted(await app.api(routes.suggestCapture, { text: 'Bo Orr\nBuyer\nbo@orr-trading.example' }));
  expect([told.account, told.newCompany]).toEqual([{ id: 'orr', name: 'Orr Trading' }, undefined]);
  expect(await app.api(routes.resolveAccount, { name: 'Orr Trading Ltd' })).toMatchObject({ ok: true, id: 'orr' });
  const sent = { source: '', onlyKnown: false, createCompanies: true };
  const companies = { ...sent, text: 'Company,Website\nOrr Trading,orr-trading.example\nHarlow Foods,harlow.example' };
  expect(await app.api(routes.importCapturedList, companies)).toMatchObject({ matchedIds: ['harlow'], companyIds: [], known: 1 });
  const people = { ...sent, text: 'Name,Email,Company\nBo Orr,bo@orr-trading.example,Orr Trading\nCy Orr,cy@orr-trading.example,Orr' };
  expect(await app.api(routes.importCapturedList, { ...people, onlyKnown: true })).toMatchObject({ companyIds: [], people: 2, leftOut: 0 });
  expect(await app.store.find('contact', { partnerId: 'orr' })).toHaveLength(2);
});

test('a pasted list of people keeps what its columns say, in other languages too, and who wants no mail', async () => {
  await app.store.put('contact', { id: 'ida', firstName: 'Ida', lastName: 'Orr', email: 'ida@krull.example', phone: '(503) 555-0100' });
  // The first column has no heading.
  const text = `\tName\tVorname\tE-Mail\tTelefon\tMobil\tFirma\tOrt\tUnsubscribed\tFarbe
1\tGroß\tUwe\tuwe@krull.example\t+49 30 123456\t+49 171 22334\tKrüll AG\tKiel\t\trot
2\tOrr\tIda\tida@krull.example\t+49 30 123457\t\tKrüll AG\tKiel\tyes\tblau`;
  expect(granted(await app.api(routes.suggestCapture, { text })).list).toEqual({ rows: 2, people: true, unread: ['Farbe'] });
  const sent = { text, source: 'Ice fair', onlyKnown: false, createCompanies: true };
  const made = granted(await app.api(routes.importCapturedList, sent));
  expect(made).toMatchObject({ people: 1, known: 1, failed: 0, companyIds: [expect.any(String)] });
  const [companyId] = made.companyIds;
  expect(app.store.get('company', companyId!)).toMatchObject({ companyName: 'Krüll AG', companyCity: 'Kiel' });
  const [uwe] = await app.store.find('contact', { email: 'uwe@krull.example' });
  expect([uwe?.source, app.store.get('contact', 'ida')?.source]).toEqual(['Ice fair', undefined]);
  expect(uwe).toMatchObject({ firstName: 'Uwe', lastName: 'Groß', phone: '+49 30 123456', mobile: '+49 171 22334', companyId });
  expect(app.store.get('contact', 'ida')).toMatchObject({ phone: '(503) 555-0100', unsubscribed: true });
});

test('people who are listed without a company are at the account of their mail domain, and no company is made for them', async () => {
  const text = 'Name,Email\nUli Son,uli@harlow.example\nKim Ode,kim@gmail.com\nRoy Ash,roy@ashfirm.example';
  const sent = { text, source: '', onlyKnown: true, createCompanies: true };
  expect(granted(await app.api(routes.importCapturedList, sent))).toMatchObject({ matchedIds: ['harlow'], people: 1, leftOut: 2 });
  expect(await app.store.find('contact', { email: 'uli@harlow.example' })).toMatchObject([{ companyId: 'harlow' }]);
  const all = granted(await app.api(routes.importCapturedList, { ...sent, onlyKnown: false }));
  expect(all).toMatchObject({ companyIds: [], people: 2, known: 1 });
});
