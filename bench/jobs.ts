import { bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import { gridRows } from '#book/records/shared/grid-rows.ts';
import { request } from '#core/shared/route.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { ms, timed, type Figure } from './figure.ts';
import { runMeasured } from './run-measured.ts';

const fields = (...names: string[]): string => JSON.stringify(names);

/** Lists that nobody has read yet, a search through all people, and an edit of many records. */
const longWork = [
  request(gridRows, { type: 'company', fields: fields('companyName', 'companyCity', 'accountOwner') }),
  request(gridRows, { type: 'contact', fields: fields('firstName', 'lastName', 'email', 'company') }),
  request(gridRows, { type: 'opportunity', fields: fields('name', 'stage', 'value') }),
  request(contactSearch, { q: 'ann' }),
  request(tasksDue, {}),
  request(bulkUpdate, {
    type: 'company',
    ids: Array.from({ length: 5000 }, (_, at) => `company-${at + 1}`),
    field: 'companyIndustry',
    mode: 'set',
    value: 'Cold storage',
  }),
];

/** Long jobs and large reads at once: how long they hold the server in one go, and so everybody else. */
export async function jobFigures(dataDir: string): Promise<Figure> {
  const { address, key, stop } = await runMeasured(dataDir);
  const headers = { 'x-zv-key': key };
  const ask = async ({ path, body }: { path: string; body?: string | undefined }): Promise<void> => {
    const answer = await fetch(address + path, { headers, ...(body && { method: 'POST', body }) });
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
    await answer.body?.pipeTo(new WritableStream());
  };
  const took = await timed(() => Promise.all(longWork.map(ask)));
  const value = Number(await (await fetch(`${address}/api/bench/hold`, { headers })).text());
  await stop('SIGKILL');
  return {
    what: 'the longest hold while six long jobs work at once',
    ours: `${ms(took)} in all`,
    value,
    unit: 'ms',
    target: { atMost: 15 },
  };
}
