import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { workbookOf } from '#core/server/workbook/testing.ts';
import { features } from '#features.server.ts';
import { rowToCamel } from '../shared/master-log.ts';
import { masterLog } from './door.ts';
import { makeMasterLog } from './master-log.ts';

test('contacts come from the spreadsheet until the store has some', async () => {
  const app = await startTestApp(features);
  const { readMasterlog } = app.use(masterLog);
  expect(await readMasterlog()).toEqual([]);

  const path = join(app.dataDir, 'contactmasterlog.xlsx');
  writeFileSync(path, workbookOf({ Log: [['first_name', 'Job Title', 'Territory'], ['Ilsa', 'Owner', 'North'], ['', ''], ['Otto']] }));
  expect((await readMasterlog()).map(rowToCamel)).toMatchObject([
    { firstName: 'Ilsa', jobTitle: 'Owner', Territory: 'North' },
    { firstName: 'Otto', jobTitle: '' },
  ]);

  const store = { ...app.store, find: () => Promise.reject(new Error('the disk is gone')) };
  expect(await makeMasterLog({ ...app, store }).readMasterlog()).toHaveLength(2);

  writeFileSync(path, 'damaged');
  expect(await readMasterlog()).toEqual([]);
  expect(app.lines.at(-1)).toContain('readMasterlog ERROR: ');

  await app.store.put('contact', { id: 'Cont-1', firstName: 'Ada', currentSequence: 'Spring', extra: { Territory: 'West' } });
  expect((await readMasterlog()).map(rowToCamel)).toMatchObject([
    { contactId: 'Cont-1', firstName: 'Ada', sequence: 'Spring', Territory: 'West' },
  ]);
  await app.close();
});

test('a row keeps its known fields and every further column that holds something', () => {
  const row = rowToCamel({ firstName: 'only here', 'Job Title': 'Owner', ZUD: 'Ann', Territory: '', Size: 5, subject: 'Hello' });
  expect(row).toMatchObject({ firstName: '', jobTitle: 'Owner', nam: 'Ann', Size: '5', emlSubject: 'Hello' });
  expect(Object.keys(row)).not.toContain('Territory');
  expect(rowToCamel(null)).toMatchObject({ email: '', rowType: '' });
  expect(rowToCamel(null)).not.toHaveProperty('emlSubject');
});
