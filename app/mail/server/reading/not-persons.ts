import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { _deriveOrg } from '../../shared/own-mail.ts';

const keptMs = 5 * 60_000;
const shortest = 3;

/** Where names stand that are no person's. */
const sources: [table: Table, fields: string[]][] = [
  ['company', ['name', 'companyName']],
  [tableName('product'), ['name']],
  [tableName('competitor'), ['name']],
  ['vendor', ['name', 'companyName']],
];

/** Names of firms and products, in lower case. Answers at once with what it has, and renews it behind the caller's back. */
export function makeNotPersons(app: App): () => ReadonlySet<string> {
  const kept = { at: 0, busy: false, set: new Set<string>() };

  async function build(): Promise<void> {
    const names = new Set([_deriveOrg(app.loadConfig()).orgName.toLowerCase()]);
    for (const [table, fields] of sources) {
      await eachInSteps(await app.store.findLiteSoon(table, fields), (row) => {
        for (const field of fields) names.add(String(row[field] ?? '').trim().toLowerCase());
      });
    }
    Object.assign(kept, { at: app.now(), set: new Set([...names].filter((name) => name.length >= shortest)) });
  }
  return function _noteNotPersonSet() {
    if (!kept.busy && app.now() - kept.at > keptMs) {
      kept.busy = true;
      void build().catch(() => {}).finally(() => (kept.busy = false));
    }
    return kept.set;
  };
}
