import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { inspectionsFor } from '../../shared/inspection.ts';
import type { SeenHome } from '../../shared/past-day.ts';
import { _bzInspectionsFile, _bzInspectionsMerge, _inspFile, addReportPages } from './filing.ts';
import { _inspNorm, _inspStrip, _inspSummary, dayOfReport, homeInReport, readReport } from './report.ts';

const page = (number: number): string[] => [`Page ${number} of 4`, 'Harbor Home Inspections', '(503) 555-0111'];
const report = [
  'Inspector: Lou Park',
  'Company: Harbor Home Inspections',
  'Inspection Date: 3/8/2030',
  ...page(1),
  'Roofing',
  'Flashing',
  'Defective',
  'Lifted at the chimney;',
  'water can get in.',
  ...page(2),
  'Gutters',
  'Marginal',
  'Full of leaves.',
  'Plumbing',
  'Acceptable',
  'No leaks seen.',
  ...page(3),
  'Electrical',
  'þ Panel   ',
  'Not inspected',
  ...page(4),
  'DEF (Defective) The item failed',
  'Kitchen',
  'Defective',
];

test('a report’s text gives what was marked, without what is printed on every page', () => {
  const facts = readReport(report.join('\r\n'));
  expect(facts).toMatchObject({ inspector: 'Lou Park', company: 'Harbor Home Inspections', date: '3/8/2030' });
  expect(facts.items.map(({ section, rating, severity, text }) => [section, rating, severity, text])).toEqual([
    ['Roofing — Flashing', 'DEF', 'major', 'Lifted at the chimney; water can get in.'],
    ['Roofing — Gutters', 'MAR', 'review', 'Full of leaves.'],
  ]);
  const short = ['Company: Harbor Homes', 'Roofing', 'Defective', 'Lifted.', 'Harbor Homes', 'Gutters', 'Acceptable'];
  expect(readReport(short.join('\n')).items).toMatchObject([{ text: 'Lifted.' }]);
  expect(_inspSummary({ ...facts, sections: 1 })).toBe(
    'Lou Park, Harbor Home Inspections on 3/8/2030 looked at 1 area. Repairs recommended or defective: roofing — flashing. Marginal or to monitor: roofing — gutters.',
  );
  expect(_inspSummary({ inspector: '', company: '', date: '', address: '', sections: 2, items: [] })).toBe(
    'The inspection looked at 2 areas. Nothing marked marginal or defective.',
  );
  expect([_inspNorm('þ a  \r\n☐ b'), _inspStrip(['Roofing', 'Roofing', 'Roofing', 'Roofing', 'x', 'x', 'x', 'x'])]).toEqual([
    '[x] a\n[ ] b',
    ['Roofing', 'Roofing', 'Roofing', 'Roofing'],
  ]);
});

test('a report whose form is not known is not told as one without a finding', () => {
  const other = [
    'Roof',
    'Deficiencies',
    '2.1.1 Coverings',
    'Safety hazard: shingles are missing.',
    'Attic',
    'NI',
    'Mold on the sheathing.',
  ];
  expect(readReport(other.join('\n'))).toMatchObject({ sections: 0, items: [] });
  const numbered = ['2: ROOF', '2.1.1 Coverings', 'MISSING SHINGLES', 'Some are gone.', 'Maintenance Item', '2.2.1 Roof Drainage Systems'];
  const labelled = [...numbered, 'LOOSE GUTTER', 'It is loose.', '3.1.1 Decks', 'NO HANDRAIL', 'There was none.', 'Safety Hazard'];
  expect(readReport(labelled.join('\n'))).toMatchObject({ sections: 0, items: [] });
  expect(readReport(['Roof', 'Acceptable', 'Attic', 'NI'].join('\n'))).toMatchObject({ sections: 2, items: [] });
});

test('ticked boxes tell what was found, in columns before each part and in lines behind it', () => {
  const found = (...lines: string[]): unknown[] => {
    const { sections, items } = readReport(lines.join('\n'));
    return [sections, ...items.map(({ section, rating, text }) => [section, rating, text])];
  };
  const columns = [
    'I=Inspected  NI=Not Inspected  NP=Not Present  D=Deficient',
    'I. STRUCTURAL SYSTEMS',
    '☒ ☐ ☐ ☐ A. Foundations',
    'Comments: Performing as intended.',
    '☒ ☐ ☐ ☒ B. Grading and Drainage',
    'Comments: Slopes towards',
    'the north wall.',
    'II. ELECTRICAL SYSTEMS',
    '☐ ☐ ☒ ☐ A. Doorbell',
  ];
  expect(found(...columns)).toEqual([3, ['Grading and Drainage', 'DEF', 'Slopes towards the north wall.']]);
  const legend = ['ACC (Acceptable) The item was fine', 'DEF (Defective) The item failed'];
  const behind = ['ROOF', 'Condition: ☐ Good ☑ Fair ☐ Poor', 'Moss.', 'Kitchen ☐ Good ☐ Fair ☑ Poor', 'No water.', 'Attic ☑ Good ☐ Poor'];
  expect(found(...legend, ...behind)).toEqual([3, ['ROOF', 'MAR', 'Moss.'], ['Kitchen', 'DEF', 'No water.']]);
});

test('what an inspector wrote in few words is a finding, and no heading of the report', () => {
  const lines = ['Inspector: Lou Park    License #: 1234', '2. Electrical', 'Panel', 'Defective', 'Double-tapped breakers', 'Bathroom 2'];
  const { inspector, sections, items } = readReport(
    [...lines, 'Marginal', 'Toilet is loose and', 'Bathroom fan is noisy', 'Heating & cooling', 'Acceptable'].join('\n'),
  );
  expect([inspector, sections, ...items.map(({ section, text }) => [section, text])]).toEqual([
    'Lou Park',
    3,
    ['Electrical — Panel', 'Double-tapped breakers'],
    ['Bathroom 2', 'Toilet is loose and Bathroom fan is noisy'],
  ]);
});

test('an inspection stands on the listing and its property; filed again, it keeps what the second leaves out', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const [home] = await app.store.find('on_market', { property: '18 Juniper Lane' });
  const propertyId = home!.propertyRef!.replace('property:', '');
  // An offer names the home as well, and is newer than the listing.
  await app.store.put('offer' as 'on_market', { id: 'O1', propertyRef: home!.propertyRef! });
  const first = await _inspFile(app, {
    home: `property:${propertyId}`,
    row: { kind: 'Roof', when: '2030-03-08', who: 'Lou', result: 'items' },
  });
  const rows = [
    { home: `listing:${home!.id}`, item: 'roof', when: '2030-03-08', note: 'Fixed', result: 'x', inspId: '' },
    { home: '', item: 'Well' },
  ];
  expect(await _bzInspectionsFile(app, 'Z', [{ kind: 'bz_inspections', rows }])).toBe(1);
  expect(rows[0]?.inspId).toBe(first?.inspId);
  const kept = [{ inspId: first?.inspId, who: 'Lou', result: 'items', note: 'Fixed', zoneId: 'Z' }];
  expect(app.store.get('on_market', home!.id)).toMatchObject({ inspections: kept });
  expect(await app.api(inspectionsFor, { type: 'property', id: propertyId })).toMatchObject({
    homes: [{ id: `listing:${home!.id}`, label: '18 Juniper Lane' }],
    rows: kept,
  });
  expect(await _inspFile(app, { home: 'listing:gone', row: {} })).toBeUndefined();

  // The report's pages go out with their row, also on a page that shows the home only as one that was seen.
  const pages = ['data:image/png;base64,AA=='];
  await _inspFile(app, { home: `listing:${home!.id}`, row: { kind: 'Roof', when: '2030-03-08' }, pages });
  const stop = { key: '1', at: '', label: '18 Juniper Lane', sub: '', said: [], home: { id: home!.id } as SeenHome };
  const payload: ZonePayload = { pastDays: [{ id: 'd', date: '', name: '', summary: '', stops: [stop] }] };
  expect(_bzInspectionsMerge(app, payload, 'Z')).toBe(1);
  addReportPages(app, payload);
  expect(payload.blocks).toMatchObject([{ kind: 'bz_inspections', rows: [{ home: `listing:${home!.id}`, pages }] }]);
  expect(_bzInspectionsMerge(app, payload, 'Z')).toBe(0);

  // What the agent advises one household to ask for is not read by the next.
  expect(payload.blocks).toMatchObject([{ rows: [{ note: 'Fixed' }] }]);
  // One that the agent took off stays off.
  const without: ZonePayload = {
    pastDays: payload.pastDays!,
    blocks: [{ kind: 'bz_inspections', rows: [], brought: [`listing:${home!.id}|roof|2030-03-08`] }],
  };
  expect([_bzInspectionsMerge(app, without, 'Z'), without.blocks![0]!.rows]).toEqual([0, []]);
  const other: ZonePayload = { pastDays: payload.pastDays! };
  expect(_bzInspectionsMerge(app, other, 'Y')).toBe(1);
  expect(other.blocks).toMatchObject([{ rows: [{ who: 'Lou', note: '' }] }]);

  // A report of another home, filed here by a slip, is taken back by deleting it.
  await app.store.put('document', { id: 'D', entityType: 'on_market', entityId: home!.id, filename: 'Other.pdf' });
  await _inspFile(app, { home: `listing:${home!.id}`, row: { kind: 'Sewer', when: '2030-03-09' }, pages, docId: 'D' });
  expect(_bzInspectionsMerge(app, other, 'Y')).toBe(1);
  await app.store.remove('document', 'D');
  const left = () => [app.store.get('on_market', home!.id), app.store.get('property', propertyId)].map((one) => one?.inspections?.length);
  await expect.poll(left).toEqual([1, 1]);
  expect([_bzInspectionsMerge(app, other, 'Y'), other.blocks![0]!.rows]).toMatchObject([1, [{ item: 'Roof' }]]);
  await app.close();
});

test('a report says of which home and of which day it is', () => {
  const homes = ['12 Fern Street', '12 Fern Street 2C', '55 Harbor View'].map((label, at) => ({ id: `listing:${at}`, label }));
  const named = (text: string): string | undefined => homeInReport(text, homes)?.label;
  expect(named('Property Address: 55 Harbor Vw., Cedar Bend\nRoofing')).toBe('55 Harbor View');
  expect([named('12 Fern St., Unit 2C, Cedar Bend'), named('12 Fern St, Cedar Bend')]).toEqual(['12 Fern Street 2C', '12 Fern Street']);
  expect([named('155 Harbor View'), named('55 Harbor View and 12 Fern St'), named('Roofing')]).toEqual([undefined, undefined, undefined]);
  expect(['3/8/2030 Time: 9:00 AM', 'March 8, 2030 9 AM', 'in spring', ''].map(dayOfReport)).toEqual([
    '2030-03-08',
    '2030-03-08',
    'in spring',
    '',
  ]);
});
