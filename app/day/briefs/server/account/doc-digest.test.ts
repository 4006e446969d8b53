import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../../services/stand-ins/ai.ts';
import { buildDigest, clean, digestList, hideDigest, merge, pageRows, parse, toText, type Reading } from '../../shared/doc-digest.ts';

const reading = (summary: string, points: string[] = [], need = ''): Reading => ({
  summary,
  points,
  rows: need ? [{ need, status: 'fit', how: summary }] : [],
});

test('a model’s answer is read whatever stands around it, and an unknown status counts as not stated', () => {
  const rows = [{ requirement: 'Alarms', status: ' GAP ', notes: 'none' }, { need: 'Logs', status: 'maybe' }, { status: 'fit' }];
  const said = { summary: 'A matrix', points: ['One', { text: 'Two' }, { point: 'Three' }, 4, ''], rows };
  expect(parse(`Sure: \`\`\`json\n${JSON.stringify(said)}\n\`\`\``)).toEqual({
    summary: 'A matrix',
    points: ['One', 'Two', 'Three'],
    rows: [
      { need: 'Alarms', status: 'gap', how: 'none' },
      { need: 'Logs', status: 'unknown', how: '' },
    ],
  });
  expect(['No braces', '{"summary": ""}', '{broken'].map(parse)).toEqual([null, null, null]);
});

test('the parts of a document become one digest: points in turns, each requirement once', () => {
  const parts = [reading('First', ['a', 'b'], 'Alarms'), null, reading('Last', ['A', 'c'], 'alarms!')];
  const digest = merge(parts, { at: '2026-03-05', parts: 3 });
  expect(digest).toMatchObject({ summary: 'First Last', points: ['a', 'b', 'c'], parts: 3, read: 2, counts: { fit: 1, gap: 0 } });
  expect(digest.rows).toEqual([{ need: 'Alarms', status: 'fit', how: 'First' }]);
  expect(merge([reading('Same.'), reading('same')], { at: '' }).summary).toBe('Same.');
  expect(toText('A.pdf', digest)).toBe('Document: A.pdf\nFirst Last\n- a\n- b\n- c\nRequirement: Alarms -- fit: First');
  expect([clean(null), clean({ points: [''] }), toText('x', 'text')]).toEqual([null, null, '']);
  const documents = [{ name: 'Old.docx', at: '1' }, { name: 'Mail.eml', at: '3' }, { filename: 'New', at: '2' }, { at: '9' }];
  expect(pageRows(documents).map(({ name, ext }) => [name, ext])).toEqual([
    ['New', ''],
    ['Old.docx', 'DOCX'],
  ]);
});

test('an account’s documents are read a few at a time, each once, and anew when their text has changed', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const about = { entityType: 'company', entityId: 'c1', extractedText: 'The cold room has eleven doors, each with a lock.' };
  for (let at = 0; at < 6; at += 1) await app.store.put('document', { id: `d${at}`, filename: `${at}.pdf`, ...about });
  await app.store.put('document', { id: 'empty', filename: 'Scan.pdf', ...about, extractedText: '' });
  await app.store.put('document', { id: 'prep', filename: 'Meeting prep.html', ...about, source: 'meeting_prep' });
  const build = (more: object): unknown => app.api(buildDigest, { force: false, ...more });
  expect(await build({ companyId: 'c1' })).toMatchObject({ ok: false });
  const ai = await scriptAi(app, { json: { summary: 'Eleven doors' } });
  expect([await build({ companyId: 'c1' }), await build({ companyId: 'c1' }), await build({ companyId: 'c1' })]).toMatchObject([
    { read: 4, left: 2 },
    { read: 2, left: 0 },
    { read: 0, left: 0 },
  ]);
  await app.store.patch('document', 'd1', { textExtractedAt: new Date().toISOString() });
  await app.api(hideDigest, { id: 'd2', on: true });
  const list = await app.api(digestList, { companyId: 'c1' });
  const byId = Object.fromEntries(list.ok ? list.docs.map((row) => [row.id, row]) : []);
  expect(byId).toMatchObject({
    d1: { stale: true },
    d2: { stale: false, hidden: true, digest: { summary: 'Eleven doors' } },
    empty: { readable: false },
    prep: { readable: false, prepared: true },
  });
  expect([await build({ id: 'd2' }), await build({ id: 'd2', force: true }), await build({ id: 'empty' })]).toMatchObject([
    { read: 0 },
    { read: 1 },
    { ok: false },
  ]);
  expect(ai.asked).toHaveLength(7);
});

test('what was filed on a deal or a person of an account is among its documents', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik' });
  await app.store.put('opportunity', { id: 'o1', name: 'Docks', companyId: 'c1', stage: 'Proposal' });
  await app.store.put('contact', { id: 'p1', firstName: 'Dana', companyId: 'c1' });
  await app.store.put('document', { id: 'd1', filename: 'Requirements.pdf', entityType: 'opportunity', entityId: 'o1' });
  await app.store.put('document', { id: 'd2', filename: 'Letter.pdf', entityType: 'contact', entityId: 'p1' });
  const list = await app.api(digestList, { companyId: 'c1' });
  expect(list.ok && list.docs.map(({ name }) => name).toSorted()).toEqual(['Letter.pdf', 'Requirements.pdf']);
});

test('documents that the AI can’t read keep the others waiting for one press alone', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const about = { entityType: 'company', entityId: 'c1', extractedText: 'The cold room has eleven doors, each with a lock.' };
  for (let at = 0; at < 6; at += 1)
    await app.store.put('document', { id: `d${at}`, filename: `${at}.pdf`, uploadedAt: `2026-01-0${9 - at}`, ...about });
  await scriptAi(app, ({ all }) => (/[0-3]\.pdf/.test(all) ? 'I can’t read this.' : { json: { summary: 'Eleven doors' } }));
  const build = (): unknown => app.api(buildDigest, { force: false, companyId: 'c1' });
  expect([await build(), await build()]).toMatchObject([{ ok: false }, { read: 2, failed: 2 }]);
});
