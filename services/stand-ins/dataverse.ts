import { startStandIn, type Given, type StandIn } from './stand-in.ts';

type Values = Record<string, unknown>;
export interface DataverseTable {
  /** Its rows are asked for under this name; their id is the table's name with `id`. */
  set: string;
  /** By column its type; a list stands for choices, whose values count from 0, and `>table` for a lookup. */
  columns: Record<string, string | string[]>;
  rows: Values[];
}
/** One Dynamics environment with its sign-in and the list of environments. It gives two rows a page, whatever is preferred. */
export interface Dataverse extends StandIn {
  /** What the close actions were sent. */
  closed: Values[];
}

const label = (Label: string): object => ({ UserLocalizedLabel: { Label } });
const listOf = (value: unknown[], more = {}): Given => ({ json: { value, ...more } });

function attribute([LogicalName, type]: [string, string | string[]]): object {
  const named = { LogicalName, DisplayName: label(LogicalName), IsValidForUpdate: true };
  if (Array.isArray(type))
    return { ...named, AttributeType: 'Picklist', OptionSet: { Options: type.map((words, Value) => ({ Value, Label: label(words) })) } };
  if (type === 'DateTime') return { ...named, AttributeType: type, DateTimeBehavior: { Value: 'UserLocal' } };
  return type.startsWith('>') ? { ...named, AttributeType: 'Lookup', Targets: [type.slice(1)] } : { ...named, AttributeType: type };
}

export async function startDataverse(tables: Record<string, DataverseTable>): Promise<Dataverse> {
  const closed: Values[] = [];
  const tableAt = (set: string): [string, DataverseTable] | undefined =>
    Object.entries(tables).find(([, table]) => set.split('(')[0] === table.set);
  function rowAt(path: string): Values | undefined {
    const [name, table] = tableAt(path) ?? [];
    return table?.rows.find((row) => path.endsWith(`(${row[`${name}id`]})`));
  }
  function formatted({ columns }: DataverseTable, row: Values): Values {
    const choices = Object.entries(columns).filter(([name, type]) => Array.isArray(type) && typeof row[name] === 'number');
    return {
      ...row,
      ...Object.fromEntries(choices.map(([name, type]) => [`${name}@OData.Community.Display.V1.FormattedValue`, type[Number(row[name])]])),
    };
  }
  const standIn: StandIn = await startStandIn([
    [/^POST \/\w+\/oauth2\/v2\.0\/token$/, () => ({ json: { access_token: 'access', expires_in: 3600 } })],
    [/^GET \/discovery\/Instances$/, () => listOf([{ FriendlyName: 'Sales', Url: standIn.url }])],
    [
      /^GET \S+\/EntityDefinitions$/,
      () =>
        listOf(
          Object.entries(tables).map(([name, { set }]) => ({
            LogicalName: name,
            EntitySetName: set,
            PrimaryIdAttribute: `${name}id`,
            DisplayName: label(name),
            DisplayCollectionName: label(set),
          })),
        ),
    ],
    [
      /^GET \S+\/EntityDefinitions\(LogicalName='(\w+)'\)\/Attributes/,
      ({ path }, name) => {
        const isAsked = ([, type]: [string, unknown]): boolean =>
          path.endsWith('/Attributes') || (path.includes('.Picklist') && Array.isArray(type));
        return listOf(
          Object.entries(tables[name]?.columns ?? {})
            .filter(isAsked)
            .map(attribute),
        );
      },
    ],
    [
      /^POST \S+\/(Win|Lose)Opportunity$/,
      ({ body }, outcome) => {
        const { OpportunityClose: close } = JSON.parse(body) as { OpportunityClose: Values };
        const deal = rowAt(String(close['opportunityid@odata.bind']).slice(1)) ?? {};
        if (deal['statecode']) return { status: 400, json: { error: { message: 'The opportunity has already been closed.' } } };
        closed.push({ outcome, ...close });
        Object.assign(deal, { statecode: outcome === 'Win' ? 1 : 2, actualvalue: close['actualrevenue'] ?? null });
        return { status: 204 };
      },
    ],
    [
      /^PATCH \S+\/(\w+\(.+\))$/,
      ({ body }, path) => {
        const change = JSON.parse(body) as Values;
        if ('statecode' in change) return { status: 400, json: { error: { message: 'The state can not be set directly.' } } };
        return rowAt(path) && (Object.assign(rowAt(path) ?? {}, change), { status: 204 });
      },
    ],
    [
      /^GET \S+\/([^/]+)$/,
      ({ query, path: whole }, path) => {
        const [, table] = tableAt(path) ?? [];
        if (!table) return undefined;
        if (path.includes('(')) return rowAt(path) && { json: formatted(table, rowAt(path) ?? {}) };
        const from = Number(query.get('$skiptoken'));
        const next = from + 2 < table.rows.length && { '@odata.nextLink': `${standIn.url}${whole}?$skiptoken=${from + 2}` };
        return listOf(
          table.rows.slice(from, from + 2).map((row) => formatted(table, row)),
          { ...next },
        );
      },
    ],
  ]);
  return Object.assign(standIn, { closed });
}
