import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import { comparableName } from '../../shared/comparable.ts';
import { firstText } from '../../shared/first-text.ts';
import { displayName } from '../../shared/record-name.ts';
import { _refTypesOf, isRefType, refBeside } from '../../shared/ref-routes.ts';
import { customTypes } from '../door.ts';
import { pointRefs } from './point-refs.ts';

/** An import writes many at once, and one look is enough for all. */
const restMs = 1500;

interface LateRefs {
  noteWrite(write: Write): void;
}
/** Joins records by the names in their fields, whichever was on file first and whoever wrote them: a change order to its project. */
export const lateRefs: Service<LateRefs> = service('references to what came later');

export function makeLateRefs(app: App): LateRefs {
  /** The new names, by their type. */
  let names = new Map<string, Set<string>>();
  /** The records in which a name was written, by their type. */
  let naming = new Map<TableName, Set<string>>();

  /** The fields of each own type that may name a record of these types. */
  function fieldsNaming(types: readonly string[]): [type: string, fields: string[]][] {
    return [...app.use(customTypes).all().values()].flatMap(({ type, fieldTypes = {} }) => {
      const kinds = Object.entries(fieldTypes).filter(
        ([, kind]) => isRefType(kind) && _refTypesOf(kind).some((one) => types.includes(one)),
      );
      return kinds.length ? [[type, kinds.map(([field]) => field)]] : [];
    });
  }

  async function point(): Promise<void> {
    const [found, written] = [names, naming];
    [names, naming] = [new Map(), new Map()];
    for (const [type, ids] of written) await pointRefs(app, type, [...ids]);
    const wanted = new Set([...found.values()].flatMap((ofType) => [...ofType]));
    for (const [type, fields] of fieldsNaming([...found.keys()])) {
      const ids: string[] = [];
      await eachInSteps(
        await app.store.findLiteSoon(
          tableName(type),
          fields.flatMap((field) => [field, `${field}Ref`]),
        ),
        (row) => {
          if (fields.some((field) => !firstText(row, `${field}Ref`) && wanted.has(comparableName(firstText(row, field))))) ids.push(row.id);
        },
      );
      if (ids.length) await pointRefs(app, tableName(type), ids);
    }
  }

  /** Whether a field was just given the name of a record, and does not point at it. */
  function isNaming({ table, record, previous }: Write): boolean {
    const { fieldTypes = {} } = app.use(customTypes).all().get(table) ?? {};
    return Object.entries(fieldTypes).some(([field, kind]) => {
      const name = isRefType(kind) && firstText(record, field);
      return name && name !== firstText(previous ?? {}, field) && !refBeside(table, record, field);
    });
  }

  const later = (): void => {
    if (!names.size && !naming.size) app.after('records that were named before they were on file', restMs, point);
  };

  return {
    noteWrite(write) {
      const { table, action, record, previous, actor } = write;
      // Colleagues' installs do this themselves, and send what came of it.
      if (action === 'delete' || actor === 'sync') return;
      if (isNaming(write)) {
        later();
        const type = tableName(table);
        naming.set(type, (naming.get(type) ?? new Set()).add(record.id));
      }
      const name = displayName(table, record);
      if (!name || (previous && displayName(table, previous) === name) || !fieldsNaming([table]).length) return;
      later();
      names.set(table, (names.get(table) ?? new Set()).add(comparableName(name)));
    },
  };
}
