import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { CrmSignIns } from '#mail/mailbox/server/door.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import { isWon } from '#book/deals/shared/stages.ts';
import type { ObjectKind, SyncFieldType } from '../../shared/plan.ts';
import type { Values } from '../../shared/sync.ts';
import {
  addressIn,
  aNumber,
  answerOf,
  byName,
  changeOf,
  dateFor,
  labelled,
  labelOf,
  labelsOf,
  oneChoice,
  pushed,
  requestOf,
  schemaOf,
  severalChoices,
  yesOrNo,
} from './adapter.ts';
import type { Adapter, Choice, Described, DescribedObject, SourceRow, Writing } from './adapter.ts';

type Label = { UserLocalizedLabel?: { Label?: string } | null } | null;
interface TableMetadata {
  LogicalName: string;
  EntitySetName: string;
  PrimaryIdAttribute: string;
  DisplayName?: Label;
  DisplayCollectionName?: Label;
  IsIntersect?: boolean;
}
interface Attribute {
  LogicalName: string;
  DisplayName?: Label;
  AttributeType?: string;
  AttributeTypeName?: { Value?: string };
  /** Set on a column that only repeats another, such as a lookup's name. */
  AttributeOf?: string | null;
  /** Of a date; only `DateOnly` is kept without a time. */
  DateTimeBehavior?: { Value?: string };
  IsValidForRead?: boolean;
  IsValidForUpdate?: boolean;
  Targets?: string[];
  OptionSet?: { Options?: { Value: number; Label?: Label }[] } | null;
}
interface Table extends DescribedObject {
  /** Where its rows are asked for, and the column of their id. */
  set: string;
  key: string;
}

const kinds = new Map<string, ObjectKind>([
  ['account', 'company'],
  ['contact', 'contact'],
  ['lead', 'lead'],
  ['opportunity', 'deal'],
]);
const types: Record<string, SyncFieldType> = {
  String: 'string',
  Memo: 'text',
  Integer: 'number',
  BigInt: 'number',
  Decimal: 'number',
  Double: 'number',
  Money: 'currency',
  DateTime: 'date',
  Boolean: 'boolean',
  Picklist: 'enum',
  Status: 'enum',
  Lookup: 'reference',
  Customer: 'reference',
};
const bookkeeping = new Set(
  `createdon modifiedon createdby modifiedby createdonbehalfby modifiedonbehalfby ownerid owninguser owningteam owningbusinessunit
  versionnumber importsequencenumber overriddencreatedon timezoneruleversionnumber utcconversiontimezonecode exchangerate
  transactioncurrencyid processid stageid traversedpath statecode slaid slainvokedid onholdtime lastonholdtime`.split(/\s+/),
);

/** The column that carries a deal's one stage: Won or Lost by its state, else its sales stage. */
const stageColumn = 'salesstage';
/** A lead that became a contact has that in its state, which is no column of its own to carry. */
const converted: Described = { name: 'isconverted', label: 'Converted', type: 'boolean', readOnly: true, system: false, options: [] };
const qualified = 1;
const salesStages: readonly [ours: string, theirs: string][] = [
  ['Prospecting', 'Qualify'],
  ['Qualified', 'Develop'],
  ['Proposal', 'Propose'],
  ['Negotiation', 'Close'],
  ['Customer Commit', 'Close'],
];
/** What was expected of a deal stays in a column of its own, beside what came of it. */
const outcomes = [
  ['estimatedclosedate', 'actualclosedate'],
  ['estimatedvalue', 'actualvalue'],
] as const;
/** Dataverse lets no PATCH set a deal's state; these actions do, each with its usual status. */
const closings = [
  { stage: 'Closed Won', state: 1, action: 'WinOpportunity', status: 3, reason: 'wonReason' },
  { stage: 'Closed Lost', state: 2, action: 'LoseOpportunity', status: 4, reason: 'lostReason' },
];
const formatted = '@OData.Community.Display.V1.FormattedValue';
const reading = { prefer: `odata.maxpagesize=500,odata.include-annotations="${formatted.slice(1)}"` };

const wordsOf = (label: Label | undefined): string => label?.UserLocalizedLabel?.Label?.trim() ?? '';
const ourStage = (label: string): string => salesStages.find(([, theirs]) => theirs.toLowerCase() === label.toLowerCase())?.[0] ?? label;
const columnOf = ({ name, type }: Described): string => (type === 'reference' ? `_${name}_value` : name);

function typeOf({ AttributeType = '', AttributeTypeName }: Attribute): SyncFieldType {
  return AttributeTypeName?.Value === 'MultiSelectPicklistType' ? 'multienum' : (types[AttributeType] ?? '');
}

function described(attribute: Attribute, options: Choice[] = []): Described {
  const { LogicalName: name, DisplayName, IsValidForUpdate, Targets: [refTo] = [] } = attribute;
  const type = typeOf(attribute);
  const system = !type || bookkeeping.has(name) || /^entityimage|(?:_base|yominame)$/.test(name);
  const hasTime = !/^(?:DateOnly)?$/.test(attribute.DateTimeBehavior?.Value ?? '');
  return {
    name,
    label: wordsOf(DisplayName) || name,
    type,
    options,
    readOnly: !IsValidForUpdate,
    system,
    ...(refTo && { refTo }),
    ...(hasTime && { hasTime }),
  };
}

function valueOf(field: Described, row: Values): unknown {
  const value = row[columnOf(field)] ?? null;
  if (field.type === 'boolean') return value ? 'Yes' : 'No';
  if (value === null) return value;
  if (field.type === 'enum') return row[field.name + formatted] ?? labelOf(field, value);
  return field.type === 'multienum' ? labelsOf(field, value, ',') : value;
}

function rowOf({ kind, key, fields }: Table, row: Values): SourceRow {
  const carried = [...fields.values()].filter((field) => !field.system && columnOf(field) in row);
  const values = Object.fromEntries(carried.map((field) => [field.name, valueOf(field, row)]));
  if (kind === 'deal') {
    const closing = closings.find(({ state }) => state === row['statecode']);
    values[stageColumn] = closing?.stage ?? ourStage(String(values[stageColumn] ?? ''));
    for (const [expected, actual] of closing ? outcomes : []) if (expected in values) values[expected] = row[actual] || values[expected];
  }
  if (kind === 'lead') values[converted.name] = row['statecode'] === qualified ? 'Yes' : 'No';
  const master = row['merged'] === true ? String(row['_masterid_value'] ?? '') : '';
  return {
    id: String(row[key]),
    ...(master && { mergedInto: master }),
    updatedAt: String(row['modifiedon'] ?? ''),
    ...(kind === 'deal' && { startedAt: String(row['createdon'] ?? '') }),
    fields: values,
  };
}

function selectionOf({ kind, key, fields }: Table): string {
  const columns = [...fields.values()].filter((field) => !field.system && field !== converted).map(columnOf);
  const hasState = kind === 'deal' || kind === 'lead';
  const times = ['modifiedon', ...(kind === 'deal' ? ['createdon'] : [])].filter((name) => fields.has(name));
  return `$select=${[key, ...columns, ...times, ...(hasState ? ['statecode'] : [])].join()}`;
}

function stageWriting({ options }: Described, given: unknown): Writing {
  const stage = labelled(options, salesStages.find(([ours]) => ours === given)?.[1] ?? given);
  return stage
    ? { value: Number(stage.value), readsAs: ourStage(stage.label) }
    : { note: `stage "${String(given)}" is not one of your Dynamics stages` };
}

function writing({ kind, fields }: Table, name: string, given: unknown): Writing {
  const field = fields.get(name);
  if (!field || field.readOnly || field.system) return { note: `${name} is not changeable in Dynamics` };
  if (kind === 'deal' && name === stageColumn) return stageWriting(field, given);
  if (field.type === 'reference') return { note: `${name} (a lookup) is changed in Dynamics` };
  if (field.type === 'boolean') return yesOrNo(given);
  if (!String(given ?? '')) return { value: null };
  if (field.type === 'multienum') return severalChoices(field, given, ',');
  if (field.type === 'number' || field.type === 'currency') return aNumber(field, given);
  if (field.type !== 'enum') return { value: field.type === 'date' ? dateFor(field, given) : String(given) };
  const choice = oneChoice(field, given);
  return 'value' in choice ? { ...choice, value: Number(choice.value) } : choice;
}

export function makeDynamicsAdapter({ token, fetch }: { token: CrmSignIns['_dynToken']; fetch: App['fetch'] }): Adapter {
  let _meta: { environment: string | undefined; tables: Map<string, Table> } | undefined;

  async function call<Answer>(
    config: Config,
    path: string,
    method = 'GET',
    body?: object,
    more: Record<string, string> = {},
  ): Promise<Answer> {
    const environment = config.dynOrgUrl?.replace(/\/+$/, '');
    if (!environment) throw new Error('pick your Dynamics environment first');
    const headers = { 'odata-maxversion': '4.0', 'odata-version': '4.0', ...more };
    const send = async (): Promise<Response> => {
      const request = requestOf(await token(config, environment), method, body, headers);
      return fetch('Keeping Dynamics 365 in step', addressIn(`${environment}/api/data/v9.2/`, path), request);
    };
    return answerOf('Dynamics', send());
  }
  const listed = async <Item>(config: Config, path: string): Promise<Item[]> => (await call<{ value?: Item[] }>(config, path)).value ?? [];

  async function load(config: Config, table: TableMetadata): Promise<Table> {
    const { LogicalName: name, EntitySetName: set, PrimaryIdAttribute: key } = table;
    const attributes = `EntityDefinitions(LogicalName='${name}')/Attributes`;
    const choicesOf = (kind: string): Promise<Attribute[]> =>
      listed(config, `${attributes}/Microsoft.Dynamics.CRM.${kind}AttributeMetadata?$select=LogicalName&$expand=OptionSet`);
    const [all, ...withChoices] = await Promise.all([
      listed<Attribute>(config, attributes),
      ...['Picklist', 'MultiSelectPicklist', 'Status'].map(choicesOf),
    ]);
    const choices = new Map(
      withChoices
        .flat()
        .map(({ LogicalName, OptionSet }) => [
          LogicalName,
          OptionSet?.Options?.map(({ Value, Label }) => ({ value: String(Value), label: wordsOf(Label) })),
        ]),
    );
    const columns = all.filter(({ AttributeOf, IsValidForRead }) => !AttributeOf && IsValidForRead !== false);
    const fields = byName(columns.map((column) => described(column, choices.get(column.LogicalName))));
    if (kinds.get(name) === 'lead') fields.set(converted.name, converted);
    return {
      set,
      key,
      fields,
      kind: kinds.get(name) ?? 'custom',
      label: wordsOf(table.DisplayCollectionName) || name,
      one: wordsOf(table.DisplayName) || name,
    };
  }

  async function describeAll(config: Config): Promise<Map<string, Table>> {
    const wanted = ['IsCustomEntity eq true', ...[...kinds.keys()].map((name) => `LogicalName eq '${name}'`)].join(' or ');
    const told = 'LogicalName,EntitySetName,PrimaryIdAttribute,DisplayName,DisplayCollectionName,IsIntersect';
    const all = await listed<TableMetadata>(config, `EntityDefinitions?$select=${told}&$filter=${encodeURIComponent(wanted)}`);
    // The platform's own apps bring hundreds of tables that it calls custom too.
    const isUsers = ({ LogicalName, IsIntersect }: TableMetadata): boolean =>
      !kinds.has(LogicalName) && !IsIntersect && /^(?!ms[a-z]+_)[a-z\d]+_/.test(LogicalName);
    const standard = [...kinds.keys()].flatMap((name) => all.filter(({ LogicalName }) => LogicalName === name));
    const tables = new Map<string, Table>();
    for (const table of [...standard, ...all.filter(isUsers)]) tables.set(table.LogicalName, await load(config, table));
    _meta = { environment: config.dynOrgUrl, tables };
    return tables;
  }

  async function known(config: Config, name: string): Promise<Table> {
    const table = (_meta && _meta.environment === config.dynOrgUrl ? _meta.tables : await describeAll(config)).get(name);
    if (!table) throw new Error(`unknown Dynamics table ${name}`);
    return table;
  }

  const rowAt = ({ set }: Table, extId: string): string => `${set}(${encodeURIComponent(extId)})`;

  return {
    id: 'dynamics',
    label: 'Dynamics 365',
    hint: 'your Microsoft sign-in',
    connected: ({ dynOAuth, dynOrgUrl }) => Boolean(dynOAuth?.refreshToken && dynOrgUrl),
    async describe(config) {
      const tables = await describeAll(config);
      const told = (field: Described): Described => {
        if (field.name === stageColumn) return { ...field, label: 'Stage', options: [] };
        return field.type === 'reference' && !tables.has(field.refTo ?? '') ? { ...field, system: true } : field;
      };
      return { objects: [...tables].map(([name, table]) => schemaOf(name, table, told)) };
    },
    async list(config, name, { cursor }) {
      const table = await known(config, name);
      const page = await call<{ value?: Values[]; '@odata.nextLink'?: string }>(
        config,
        cursor || `${table.set}?${selectionOf(table)}`,
        'GET',
        undefined,
        reading,
      );
      return { rows: (page.value ?? []).map((row) => rowOf(table, row)), next: page['@odata.nextLink'] ?? null };
    },
    async read(config, name, extId) {
      const table = await known(config, name);
      return rowOf(table, await call(config, `${rowAt(table, extId)}?${selectionOf(table)}`, 'GET', undefined, reading));
    },
    push: (config, name, extId, fields, values) =>
      pushed(async () => {
        const table = await known(config, name);
        const closing = table.kind === 'deal' ? closings.find(({ stage }) => stage === fields[stageColumn]) : undefined;
        const change = changeOf(fields, (field, given) => (closing && field === stageColumn ? {} : writing(table, field, given)));
        // Without `if-match`, a PATCH would make anew a row that was deleted there.
        if (Object.keys(change.body).length) await call(config, rowAt(table, extId), 'PATCH', change.body, { 'if-match': '*' });
        if (!closing) return change;
        const description = String(values[closing.reason] || values['closeReason'] || '');
        const actualrevenue = isWon(closing) && amountOf(values);
        const OpportunityClose = {
          subject: closing.stage,
          description,
          // Without it, the deal was won for nothing there.
          ...(actualrevenue && { actualrevenue }),
          'opportunityid@odata.bind': `/${rowAt(table, extId)}`,
        };
        // One that is closed there already, perhaps by a request whose answer got lost, can't be closed again.
        const { statecode } = await call<Values>(config, `${rowAt(table, extId)}?$select=statecode`);
        if (statecode !== closing.state) await call(config, closing.action, 'POST', { Status: closing.status, OpportunityClose });
        return { ...change, sent: { ...change.sent, [stageColumn]: closing.stage } };
      }),
  };
}
