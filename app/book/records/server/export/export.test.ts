import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import ICAL from 'ical.js';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { exportStage } from '../../shared/exports.ts';
import { _icsFor } from './ics.ts';
import { _vcardFor } from './vcard.ts';

let app: TestApp;
const put = (type: string, record: AnyRecord): Promise<unknown> => app.store.put(tableName(type), record);
beforeAll(async () => {
  app = await startTestApp(features);
  await put('company', {
    id: 'Comp-1',
    companyName: 'Harlow, Sons; Co',
    companyPhone: '555 1000',
    companyAddress: '1 High St\nBath',
    companyUrl: 'https://harlow.com',
  });
  await put('contact', { id: 'Cont-1', firstName: 'Ilsa', lastName: 'Varn', companyId: 'Comp-1', email: 'i@harlow.com', mobile: '555 2' });
  await put('contact', { id: 'Cont-2' });
});
afterAll(() => app.close());

const read = (text: string): unknown => ICAL.parse(text);
const values = (text: string): { [name: string]: unknown } =>
  Object.fromEntries((ICAL.parse(text)[1] as [string, object, string, unknown][]).map(([name, , , value]) => [name, value]));

test('a card reads back in an address book as it is on the record', async () => {
  const person = _vcardFor(app.store, 'contact', 'Cont-1')!;
  expect(values(person.text)).toMatchObject({
    n: ['Varn', 'Ilsa', '', '', ''],
    fn: 'Ilsa Varn',
    org: 'Harlow, Sons; Co',
    email: 'i@harlow.com',
    note: 'Open in zovira: zovira://open/contact/Cont-1',
  });
  expect(person).toMatchObject({ filename: 'Ilsa Varn.vcf', mime: 'text/vcard' });
  expect(person.text.startsWith('BEGIN:VCARD\r\nVERSION:3.0\r\nPRODID:-//zovira//Quorvel//EN\r\nN:Varn;Ilsa;;;\r\n')).toBe(true);
  const account = _vcardFor(app.store, 'company', 'Comp-1')!.text;
  expect(account).toContain('N:Harlow\\, Sons\\; Co;;;;\r\nFN:Harlow\\, Sons\\; Co\r\nORG:Harlow\\, Sons\\; Co\r\nX-ABShowAs:COMPANY\r\n');
  expect(account).toContain('ADR;TYPE=WORK:;;1 High St\\, Bath;;;;\r\n');
  expect(_vcardFor(app.store, 'contact', 'Cont-2')!.text).toContain('FN:Contact\r\n');
  expect(_vcardFor(app.store, 'contact', 'Cont-3')).toBeUndefined();
  await put('partner', { id: 'Part-1', name: 'Orr Trading' });
  await put('contact', { id: 'Cont-4', firstName: 'Bo', partnerId: 'Part-1' });
  expect(_vcardFor(app.store, 'contact', 'Cont-4')!.text).toContain('ORG:Orr Trading\r\n');
  // As the details of a person and of an account keep them.
  const reached = { workPhone: '555 3', directPhone: '555 4', altEmail: 'cy@home.example', linkedinProfile: 'https://linkedin.com/in/cy' };
  await put('contact', { id: 'Cont-5', firstName: 'Cy', ...reached });
  const cy = _vcardFor(app.store, 'contact', 'Cont-5')!.text;
  for (const value of Object.values(reached)) expect(cy).toContain(`:${value}\r\n`);
  await put('contact', { id: 'Cont-6', name: 'Ben Orlick' });
  expect(values(_vcardFor(app.store, 'contact', 'Cont-6')!.text)).toMatchObject({ n: ['Orlick', 'Ben', '', '', ''], fn: 'Ben Orlick' });
  await put('company', { id: 'Comp-2', companyName: 'Orme', companyAddress: '2 Low St', companyCity: 'Wells', companyZip: '0150' });
  expect(_vcardFor(app.store, 'company', 'Comp-2')!.text).toContain('ADR;TYPE=WORK:;;2 Low St\\, Wells\\, 0150;;;;\r\n');
  await put('lead', { id: 'Lead-1', firstName: 'Ann', lastName: 'Lee', company: 'Marsh', email: 'ann@marsh.example' });
  expect(values(_vcardFor(app.store, 'lead', 'Lead-1')!.text)).toMatchObject({ fn: 'Ann Lee', org: 'Marsh', email: 'ann@marsh.example' });
});

test('a meeting keeps its time, lasts at least a quarter of an hour, and folds its long lines', async () => {
  const start = '2026-03-02T10:00:00+01:00';
  const notes = 'Bring the drawings, the samples – and the long list of questions ✓ '.repeat(4);
  await put('activity', {
    id: 'Act-1',
    subject: `Roof / walls ${'x'.repeat(120)}`,
    meetingStart: start,
    meetingEnd: '2026-03-02T08:00:00Z',
    meetingDurationMin: 10,
    companyId: 'Comp-1',
    notes,
    status: 'cancelled',
  });
  const { text, filename } = _icsFor(app.store, 'Act-1')!;
  expect(read(text)).toBeTruthy();
  expect(text).toContain('DTSTART:20260302T090000Z\r\nDTEND:20260302T091500Z\r\n');
  expect(text).toContain('STATUS:CANCELLED\r\n');
  expect(Math.max(...text.split('\r\n').map((line) => Buffer.byteLength(line)))).toBeLessThanOrEqual(75);
  expect(text.replaceAll('\r\n ', '')).toContain(
    `DESCRIPTION:${notes.trim().replaceAll(',', '\\,')}\\nAccount: Harlow\\, Sons\\; Co\\nOpen in zovira: zovira://open/activity/Act-1\r\n`,
  );
  expect(filename).toBe(`Roof walls ${'x'.repeat(69)}.ics`);

  await put('activity', { id: 'Act-2', dueDate: '2026-03-02', activityType: 'online_meeting' });
  expect(_icsFor(app.store, 'Act-2')!.text).toContain(
    'DTSTART;VALUE=DATE:20260302\r\nDTEND;VALUE=DATE:20260303\r\nSUMMARY:Online meeting\r\n',
  );
  await put('activity', { id: 'Act-5', date: '2026-03-02' });
  expect(_icsFor(app.store, 'Act-5')!.text).toContain('DTSTART;VALUE=DATE:20260302\r\n');
  const fair = { allDay: true, dueDate: '2026-03-02', endDate: '2026-03-04', meetingStart: '2026-03-01T23:00:00Z' };
  await put('activity', { id: 'Act-4', ...fair });
  expect(_icsFor(app.store, 'Act-4')!.text).toContain('DTSTART;VALUE=DATE:20260302\r\nDTEND;VALUE=DATE:20260305\r\n');
  await put('activity', { id: 'Act-2\r\nATTACH:file:///x', date: '2026-03-02' });
  expect(_icsFor(app.store, 'Act-2\r\nATTACH:file:///x')!.text).not.toContain('\nATTACH');
  await put('activity', { id: 'Act-3', date: 'soon' });
  expect(_icsFor(app.store, 'Act-3')).toBeUndefined();
});

test('the routes hand out the same file as a download and on disk', async () => {
  const sent = await app.request('/api/export/vcard?type=contact&id=Cont-1');
  expect([sent.headers.get('content-type'), sent.headers.get('content-disposition')]).toEqual([
    'text/vcard; charset=utf-8',
    "attachment; filename*=UTF-8''Ilsa%20Varn.vcf",
  ]);
  const staged = await app.api(exportStage, { kind: 'vcard', type: 'contact', id: 'Cont-1' });
  if (!staged.ok) throw new Error(staged.error);
  expect(basename(staged.path)).toBe('Ilsa Varn.vcf');
  const withoutTime = (text: string): string => text.replace(/REV:.*/, '');
  expect(withoutTime(readFileSync(staged.path, 'utf8'))).toBe(withoutTime(await sent.text()));
  expect((await app.request('/api/export/ics?id=Nothing')).status).toBe(404);
  expect(await app.api(exportStage, { kind: 'ics', id: '../../secret' })).toMatchObject({ ok: false });
});
