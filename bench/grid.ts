import type { App } from '#core/server/app.ts';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import { gridRows } from '#book/records/shared/grid-rows.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { request } from '#core/shared/route.ts';
import { inTurns, ms, type Figure } from './figure.ts';

const key = 'bench';

/** What a list of all companies and a search for one cost. */
export async function gridFigures(dataDir: string): Promise<Figure[]> {
  const app = await start(features, { dataDir, port: 0, key, log: () => {} });
  try {
    await atRest(app);
    return [
      await rowsFigure(app),
      await searchFigure(app, 'a search for records', (q) => request(recordSearch, { q }).path, 'record_fts'),
      await searchFigure(app, 'a search of all mails, notes and documents', (q) => request(searchAll, { q }).path, 'search_fts'),
    ];
  } finally {
    await app.close();
  }
}

async function read({ port }: App, path: string): Promise<number> {
  const answer = await fetch(`http://127.0.0.1:${port}${path}`, { headers: { 'x-zv-key': key } });
  let bytes = 0;
  for await (const piece of answer.body ?? []) bytes += piece.length;
  return bytes;
}

/** The seconds after a start, in which the caches of a large book fill, have their own figures. */
async function atRest(app: App): Promise<void> {
  const latest = performance.now() + 60_000;
  for (let quick = 0; quick < 50 && performance.now() < latest;) {
    const from = performance.now();
    await read(app, '/api/version');
    quick = performance.now() - from < 3 ? quick + 1 : 0;
  }
}

async function rowsFigure(app: App): Promise<Figure> {
  const fields = ['companyName', 'companyIndustry', 'companyCity', 'companyState', 'companyUrl', 'accountTeam', 'rating'];
  const { path } = request(gridRows, { type: 'company', fields: JSON.stringify(fields) });
  const cells = fields.map((field) => `data -> '$.${field}'`).join(', ');
  const times = await inTurns(
    7,
    () => read(app, path),
    () => app.store.rawAll(`SELECT json_array(id, ${cells}) AS row FROM company`),
  );
  const value = times.ours / times.floor;
  return {
    what: 'the rows of all companies over HTTP, beside reading them',
    ours: ms(times.ours),
    floor: ms(times.floor),
    value,
    target: { atMost: 1.5 },
  };
}

const terms = ['ha', 'halden', 'cold', 'nora', 'an', 'marsvik', 'sea', 'trading'];

/** The floor is the bare statement and an answer that does nothing. */
async function searchFigure(app: App, what: string, pathOf: (q: string) => string, index: string): Promise<Figure> {
  const each = (work: (term: string) => Promise<unknown>) => async (): Promise<void> => {
    for (const term of terms) await work(term);
  };
  const times = await inTurns(
    25,
    each((q) => read(app, pathOf(q))),
    each(async (q) => {
      app.store.rawAll(`SELECT rid, rtype, title FROM ${index} WHERE ${index} MATCH ? ORDER BY rowid DESC LIMIT 20`, [`"${q}"*`]);
      await read(app, '/api/version');
    }),
  );
  const [ours, floor] = [times.ours / terms.length, times.floor / terms.length];
  return {
    what: `${what}, beside a bare full-text statement`,
    ours: ms(ours),
    floor: ms(floor),
    value: ours / floor,
    target: { atMost: 2 },
  };
}
