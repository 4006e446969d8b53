import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { recordContext } from '#ai/models/server/door.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { attendeeFile, attendeeHtml, attendeeTable, sendAttendeeList } from '../shared/attendee-list.ts';
import { _evFormFieldsClean } from './page-payload.ts';

const guest = (more: Partial<Lead>): Lead =>
  ({ id: 'l', name: 'Ann Fir', email: 'ann@fir.example', status: 'registered', ...more }) as Lead;

test('a guest’s answers stand in the columns of the questions, wherever they were kept', () => {
  const fields = [
    { label: 'Email' },
    { label: 'Company' },
    { label: 'Dietary needs' },
    { key: 't_shirt', label: '' },
    { label: 'dietary  needs' },
  ];
  const { headings, rows } = attendeeTable(
    [
      guest({ status: 'Waitlist', registeredAt: '2026-01-01', answers: {}, notes: 'Hi\n\nDietary needs: none' }),
      guest({ registeredAt: '2026-01-03', notes: 'Hello\n\n Dietary needs: none \nnot an answer\nDietary needs: nuts\nT shirt: L' }),
      guest({ registeredAt: '2026-01-02', notes: 'Dietary needs: none', attended: true }),
      guest({ status: 'unregistered' }),
    ],
    fields,
  );
  expect(headings.slice(6)).toEqual(['Dietary needs', 'T shirt']);
  expect(rows.map((row) => row.slice(5))).toEqual([
    ['Came', '', ''],
    ['Registered', 'none', 'L'],
    ['Waitlist', '', ''],
  ]);
  expect(rows[0]?.slice(0, 3)).toEqual(['Ann Fir', 'Ann', 'Fir']);
});

test('badges are printed from first names without a title', () => {
  const names = ['Frau Dr. Anne-Sophie von Holm', 'Dr. Holm', 'Holm, Max'];
  const { rows } = attendeeTable(
    names.map((name) => ({ id: name, name })),
    [],
  );
  expect(rows.map((row) => row.slice(1, 3))).toEqual([
    ['Anne-Sophie', 'von Holm'],
    ['Dr. Holm', ''],
    ['Max', 'Holm'],
  ]);
});

test('the answer to a long question stands in its column, under the key with which the page asked it', () => {
  const fields = [
    { key: 'do_you_have_any_dietary_requirements_or_allergies', label: 'Do you have any dietary requirements or allergies?' },
  ];
  const [asked] = _evFormFieldsClean(fields);
  const { rows } = attendeeTable([guest({ answers: { [asked!.key]: 'Nuts' } })], fields);
  expect(rows[0]?.at(-1)).toBe('Nuts');
});

test('a mail shows the first rows, and counts those that are in the file alone', () => {
  const table = attendeeTable(
    Array.from({ length: 600 }, () => guest({ name: '<b>Ann' })),
    [],
  );
  const mail = attendeeHtml(table);
  expect([
    mail.match(/<tr>/g)?.length,
    mail.includes('and 100 more in the attached file'),
    mail.includes('<b>'),
    /First name/i.test(mail),
  ]).toEqual([501, true, false, false]);
});

test('the list arrives with its file, and no answer in it is a formula', async () => {
  await using world = await startWorld(features, ['elin@quill.example']);
  const [app] = world.installs;
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Gala: night', pageForm: { fields: [{ label: 'Why' }] } } as {
    id: string;
  });
  await app.store.put('lead', guest({ eventId: 'e1', answers: { why: '=HYPERLINK("http://x.example")' } }));
  const file = await app.request(`${attendeeFile.path}?recordId=e1`);
  expect([file.status, file.headers.get('content-disposition')]).toEqual([
    200,
    "attachment; filename*=UTF-8''Gala%20night%20attendees.csv",
  ]);
  expect(await file.text()).toContain(`"'=HYPERLINK`);

  expect(await app.api(sendAttendeeList, { recordId: 'e1', to: ['ann'], message: '' })).toMatchObject({ ok: false });
  const to = ['bo@fir.example', 'Bo@fir.example', 'cy@fir.example'];
  expect(await app.api(sendAttendeeList, { recordId: 'e1', to, message: 'For the badges.' })).toEqual({
    ok: true,
    sent: 'bo@fir.example, cy@fir.example',
    failed: [],
    fileSkipped: false,
    file: 'Gala night attendees.csv',
  });
  await app.store.patch('lead', 'l', { eventRatingList: [{ rating: 'hot', by: 'Mara', email: 'mara@quill.example' }], attended: true });
  expect(await app.use(recordContext)('marketing_event', 'e1')).toMatch(
    /who are no guests: .*Mara <mara@quill\.example>[\s\S]*Ann Fir: came; hot/,
  );
  const [mail] = world.smtp.deliveries;
  expect(String(mail?.source)).toMatch(/Attendee list: Gala: night[\s\S]*For the badges\.[\s\S]*text\/csv/);
});
