import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Table } from '#core/shared/records.ts';
import { _COMP_ALIAS_KEYS, isCompetitorType } from '#insight/competitors/shared/competitor.ts';
import { customTypes } from '#book/records/server/door.ts';
import { _deriveOrg } from '../../shared/own-mail.ts';

const keptMs = 5 * 60_000;
const shortest = 3;

/** Where names stand that are no person's. */
function sources({ use }: App): Table[] {
  const competitors = [...use(customTypes).all()].filter(([type, definition]) => isCompetitorType(type, definition));
  return ['company', 'product', ...competitors.map(([type]) => type as Table)];
}

/** Other names stand in one text, or in a list, which is read as its JSON. */
const betweenNames = /[,;|\n"[\]]+/;

/** Names of firms and products, in lower case. Answers at once with what it has, and renews it behind the caller's back. */
export function makeNotPersons(app: App): () => ReadonlySet<string> {
  const kept = { at: 0, busy: false, set: new Set<string>() };

  async function build(): Promise<void> {
    const names = new Set([_deriveOrg(app.loadConfig()).orgName.toLowerCase()]);
    for (const table of sources(app)) {
      const rows = await app.store.findLiteSoon(table, ['name', 'companyName', 'deleted', ..._COMP_ALIAS_KEYS]).catch(() => []);
      await eachInSteps(rows, (row) => {
        const { name, companyName, deleted } = row;
        const others = _COMP_ALIAS_KEYS.flatMap((key) => String(row[key] ?? '').split(betweenNames));
        const all = deleted ? [] : [name, companyName, ...others];
        for (const each of all)
          names.add(
            String(each ?? '')
              .trim()
              .toLowerCase(),
          );
      });
    }
    Object.assign(kept, { at: app.now(), set: new Set([...names].filter((name) => name.length >= shortest)) });
  }
  return function _noteNotPersonSet() {
    if (!kept.busy && app.now() - kept.at > keptMs) {
      kept.busy = true;
      void build()
        .catch(() => {})
        .finally(() => (kept.busy = false));
    }
    return kept.set;
  };
}
