import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import { workbookLimits } from '#core/server/workbook/workbook.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { called, nameIndex, peopleCalled, type Names } from '#book/search/server/door.ts';
import { documentRoster, type PersonRow, type RosterPerson } from '../../shared/roster.ts';
import { findFile } from '../documents/stored-file.ts';

function compare(app: App, names: Names, row: PersonRow): RosterPerson {
  const { first, last } = row.firstName || row.lastName ? { first: row.firstName, last: row.lastName } : splitName(row.name);
  const match =
    row.email &&
    names.withAddress(row.email).some(({ type, id }) => !areOthers({ firstName: first, lastName: last }, app.store.get(type, id) ?? {}))
      ? 'email'
      : peopleCalled(app, names, `${first} ${last}`, row.company).length
        ? 'name and company'
        : '';
  const place = { city: row.personCity || row.city, state: row.personState || row.state };
  const companyKnown = called(names, row.company).some(({ type }) => type === 'company');
  return { first, last, title: row.jobTitle, company: row.company, email: row.email, ...place, match, companyKnown };
}

export const answerRoster: Answered = answer(
  documentRoster,
  { id: z.string(), sheet: z.string().optional() },
  async ({ id, sheet }, app) => {
    const file = await findFile(app, id);
    if (file instanceof Reply) return file;
    const thread = new URL('./people-thread.ts', import.meta.url);
    const rows = await inThread<object, PersonRow[]>(thread, { path: file.path, sheet }, workbookLimits).catch((error: Error) =>
      refuse(400, error.message),
    );
    if (rows instanceof Reply) return rows;
    const names = await app.use(nameIndex)();
    const people: RosterPerson[] = [];
    await eachInSteps(rows, (row) => void people.push(compare(app, names, row)));
    return { ok: true, people: people.filter(({ first, last, email, title }) => first || last || email || title) };
  },
);
