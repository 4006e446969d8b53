import type { App } from '#core/server/app.ts';
import { contactSearch } from '#contacts/shared/contact-search.ts';
import { behindTheScenes, eachInSteps } from '#core/server/pause.ts';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import { gridRows } from '#records/shared/grid-rows.ts';
import { ms, timed, type Figure } from './figure.ts';
import { watchHolds } from './processor.ts';

/** Long jobs and large reads at once: how long they hold the server in one go, and so everybody else. */
export async function jobFigures(dataDir: string): Promise<Figure> {
  const app = await start(features, { dataDir, port: 0, log: () => {} });
  const held = watchHolds();
  const took = await timed(() => Promise.all(longWork(app)));
  const value = held();
  await app.close();
  return { what: 'the longest hold while six long jobs work at once', ours: `${ms(took)} in all`, value, unit: 'ms', target: { atMost: 15 } };
}

function longWork({ store, api }: App): Promise<unknown>[] {
  const fields = (names: string[]): string => JSON.stringify(names);
  return [
    api(gridRows, { type: 'company', fields: fields(['companyName', 'companyCity', 'accountOwner']) }),
    api(gridRows, { type: 'contact', fields: fields(['firstName', 'lastName', 'email', 'company']) }),
    api(contactSearch, { q: 'ann' }),
    store.find('opportunity', { stage: 'Proposal' }),
    store.find('note', { title: 'none' }),
    behindTheScenes(() => eachInSteps(Array(10_000).keys(), (at) => void store.patch('company', `company-${at + 1}`, { icpScore: at % 100 }))),
  ];
}
