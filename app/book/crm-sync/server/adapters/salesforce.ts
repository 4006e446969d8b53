import type { App } from '#core/server/app.ts';
import type { CrmSignIns } from '#mail/mailbox/server/door.ts';
import { stageOf, stageLabel, type ObjectKind, type SyncFieldType } from '../../shared/plan.ts';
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
import type { Adapter, Described, DescribedObject, SourceRow, Writing } from './adapter.ts';

interface Field {
  name: string;
  label?: string;
  type: string;
  updateable?: boolean;
  calculated?: boolean;
  referenceTo?: string[];
  picklistValues?: { label?: string | null; value: string; active?: boolean }[];
}
interface Listed {
  name: string;
  custom?: boolean;
  queryable?: boolean;
  updateable?: boolean;
}

const kinds = new Map<string, ObjectKind>([
  ['Account', 'company'],
  ['Contact', 'contact'],
  ['Lead', 'lead'],
  ['Opportunity', 'deal'],
]);
const types: readonly [RegExp, SyncFieldType][] = [
  [/^(?:string|email|phone|url|combobox|time)$/, 'string'],
  [/^textarea$/, 'text'],
  [/^(?:int|double|long)$/, 'number'],
  [/^currency$/, 'currency'],
  [/^percent$/, 'percent'],
  [/^date(?:time)?$/, 'date'],
  [/^boolean$/, 'boolean'],
  [/^picklist$/, 'enum'],
  [/^multipicklist$/, 'multienum'],
  [/^reference$/, 'reference'],
];
const bookkeeping = new Set(
  `Id IsDeleted MasterRecordId CreatedDate CreatedById LastModifiedDate LastModifiedById SystemModstamp LastActivityDate LastViewedDate
  LastReferencedDate OwnerId RecordTypeId PhotoUrl CleanStatus ConnectionReceivedId ConnectionSentId IsPrivate ForecastCategory
  HasOpenActivity HasOverdueTask PushCount LastAmountChangedHistoryId LastCloseDateChangedHistoryId ExpectedRevenue IsClosed IsWon
  FiscalQuarter FiscalYear Fiscal ContactId IsExcludedFromTerritory2Filter Territory2Id SyncedQuoteId CampaignId Pricebook2Id`.split(/\s+/),
);

function described({ name, label, type: foreign, updateable, calculated, referenceTo = [], picklistValues = [] }: Field): Described {
  const type = types.find(([test]) => test.test(foreign))?.[1] ?? '';
  return {
    name,
    label: label?.trim() || name,
    type,
    options: picklistValues.filter(({ active }) => active !== false).map(({ label, value }) => ({ label: label || value, value })),
    readOnly: !updateable || Boolean(calculated),
    system: !type || bookkeeping.has(name) || name.startsWith('Jigsaw'),
    ...(referenceTo[0] && { refTo: referenceTo[0] }),
    ...(foreign === 'datetime' && { hasTime: true }),
  };
}

function valueOf(field: Described, value: unknown): unknown {
  if (field.type === 'boolean') return value === true ? 'Yes' : 'No';
  if (value === null) return value;
  return field.type === 'enum' ? labelOf(field, value) : field.type === 'multienum' ? labelsOf(field, value) : value;
}

/** What says of a deal that it is over, and how. */
const ending = ['IsClosed', 'IsWon'] as const;

function rowOf({ kind, fields }: DescribedObject, record: Values): SourceRow {
  const carried = [...fields.values()].filter(({ name, system }) => !system && name in record);
  const values = Object.fromEntries(carried.map((field) => [field.name, valueOf(field, record[field.name])]));
  if (kind === 'deal' && typeof values['StageName'] === 'string')
    values['StageName'] = stageLabel(values['StageName'], record['IsClosed'] === true && (record['IsWon'] === true ? 'won' : 'lost'));
  return {
    id: String(record['Id']),
    updatedAt: String(record['LastModifiedDate'] ?? ''),
    ...(kind === 'deal' && { startedAt: String(record['CreatedDate'] ?? '') }),
    fields: values,
  };
}

function selectionOf({ kind, fields }: DescribedObject): string[] {
  const besides: readonly string[] = kind === 'deal' ? ['Id', 'CreatedDate', ...ending] : ['Id'];
  const names = [...fields.values()].filter(({ name, system }) => !system || besides.includes(name)).map(({ name }) => name);
  return [...(fields.has('Id') ? [] : ['Id']), ...names, ...(fields.has('LastModifiedDate') ? ['LastModifiedDate'] : [])];
}

function writing({ kind, fields }: DescribedObject, name: string, given: unknown): Writing {
  const field = fields.get(name);
  if (!field || field.readOnly || field.system) return { note: `${name} is not changeable in Salesforce` };
  if (kind === 'deal' && name === 'StageName') {
    const stage = labelled(field.options, given) ?? field.options.find(({ label }) => stageOf(label) === given);
    return stage ? { value: stage.value, readsAs: stage.label } : { note: `stage "${String(given)}" is not one of your Salesforce stages` };
  }
  switch (field.type) {
    case 'reference':
      return { note: `${name} (a lookup) is changed in Salesforce` };
    case 'enum':
      return oneChoice(field, given);
    case 'multienum':
      return severalChoices(field, given);
    case 'boolean':
      return yesOrNo(given);
    case 'number':
    case 'currency':
    case 'percent':
      return aNumber(field, given);
    case 'date':
      return { value: dateFor(field, given) || null };
    default:
      return { value: given === null ? null : String(given) };
  }
}

export function makeSalesforceAdapter({
  token,
  fetch,
  version = 'v59.0',
}: {
  token: CrmSignIns['_sfToken'];
  fetch: App['fetch'];
  version?: string;
}): Adapter {
  const _meta = new Map<string, DescribedObject>();
  const api = `/services/data/${version}`;

  /** An access token that has ended is renewed once. */
  function call<Answer>(path: string, method = 'GET', body?: object): Promise<Answer> {
    const send = async (force: boolean): Promise<Response> => {
      const { accessToken, instanceUrl } = await token(force);
      const response = await fetch(
        'Keeping Salesforce in step',
        addressIn(instanceUrl.replace(/\/+$/, ''), path),
        requestOf(accessToken, method, body),
      );
      return response.status === 401 && !force ? send(true) : response;
    };
    return answerOf('Salesforce', send(false));
  }

  async function load(name: string): Promise<DescribedObject> {
    const kept = _meta.get(name);
    if (kept) return kept;
    const {
      label,
      labelPlural,
      fields = [],
    } = await call<{ label?: string; labelPlural?: string; fields?: Field[] }>(`${api}/sobjects/${name}/describe`);
    const object = {
      label: labelPlural || name,
      one: label || name,
      kind: kinds.get(name) ?? 'custom',
      fields: byName(fields.map(described)),
    };
    _meta.set(name, object);
    return object;
  }

  async function objectsList(): Promise<string[]> {
    const { sobjects = [] } = await call<{ sobjects?: Listed[] }>(`${api}/sobjects`);
    const own = sobjects.filter(({ name, custom, queryable, updateable }) => custom && queryable && updateable && name.endsWith('__c'));
    return [...kinds.keys(), ...own.map(({ name }) => name)];
  }

  const recordAt = (name: string, extId: string): string => `${api}/sobjects/${name}/${encodeURIComponent(extId)}`;

  return {
    id: 'salesforce',
    label: 'Salesforce',
    hint: 'your Salesforce sign-in',
    idField: 'sfId',
    connected: ({ sfOAuth }) => Boolean(sfOAuth?.refreshToken || sfOAuth?.accessToken),
    async describe() {
      _meta.clear();
      const names = await objectsList();
      const told = ({ refTo = '', ...field }: Described): Described => {
        if (field.type !== 'reference') return { ...field, type: field.type || 'string' };
        return names.includes(refTo) && field.name !== 'OwnerId' ? { ...field, refTo } : { ...field, system: true };
      };
      const objects = [];
      for (const name of names) {
        const object = await load(name).catch(() => undefined);
        if (object) objects.push(schemaOf(name, object, told));
      }
      return { objects };
    },
    async list(_, name, { cursor }) {
      const object = await load(name);
      const query = `SELECT ${selectionOf(object).join(', ')} FROM ${name}`;
      const page = await call<{ records?: Values[]; nextRecordsUrl?: string }>(cursor || `${api}/query?q=${encodeURIComponent(query)}`);
      return { rows: (page.records ?? []).map((record) => rowOf(object, record)), next: page.nextRecordsUrl ?? null };
    },
    read: async (_, name, extId) => rowOf(await load(name), await call(recordAt(name, extId))),
    push: (_, name, extId, fields) =>
      pushed(async () => {
        const object = await load(name);
        const change = changeOf(fields, (field, given) => writing(object, field, given));
        if (Object.keys(change.body).length) await call(recordAt(name, extId), 'PATCH', change.body);
        return change;
      }),
  };
}
