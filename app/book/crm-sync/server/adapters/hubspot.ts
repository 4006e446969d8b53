import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import type { HubspotClient } from '#book/imports/server/door.ts';
import { stageOf, stageLabel, type ObjectKind, type SyncFieldType } from '../../shared/plan.ts';
import {
  aNumber,
  answerOf,
  byName,
  changeOf,
  dayOf,
  labelled,
  labelOf,
  labelsOf,
  oneChoice,
  pushed,
  schemaOf,
  severalChoices,
  SystemTrouble,
} from './adapter.ts';
import type { Adapter, Choice, Described, DescribedObject, SourceRow, Writing } from './adapter.ts';

interface Property {
  name: string;
  label?: string;
  type?: string;
  fieldType?: string;
  options?: Partial<Choice>[];
  calculated?: boolean;
  hidden?: boolean;
  hubspotDefined?: boolean;
  modificationMetadata?: { readOnlyValue?: boolean };
}
interface Schema {
  name: string;
  objectTypeId?: string;
  fullyQualifiedName?: string;
  labels?: { singular?: string; plural?: string };
  properties?: Property[];
}
interface Stage {
  id: string;
  label: string;
  metadata?: { isClosed?: string; probability?: string };
}
interface Held {
  id: string | number;
  updatedAt?: string;
  properties?: Record<string, string | null>;
  associations?: { companies?: { results?: { id: string | number }[] } };
}

const standard: [name: string, kind: ObjectKind, label: string, one: string][] = [
  ['companies', 'company', 'Companies', 'Company'],
  ['contacts', 'contact', 'Contacts', 'Contact'],
  ['deals', 'deal', 'Deals', 'Deal'],
];
const bookkeeping = new Set(
  `hs_object_id createdate lastmodifieddate hs_lastmodifieddate hs_createdate hubspot_owner_id hubspot_team_id hs_merged_object_ids
  hs_unique_creation_key hs_pipeline pipeline`.split(/\s+/),
);
const counters = /^(?:hs_all_|hs_user_ids_|notes_|num_|hs_object_source)/;
/** HubSpot's own properties that mean something to the user. */
const meaningful = new Set(
  `hs_lead_status hs_linkedin_url hs_analytics_source hs_priority hs_deal_stage_probability hs_next_step hs_forecast_category
  hs_manual_forecast_category hs_email_optout`.split(/\s+/),
);
/** The ids of the records that were merged into one. */
const merged = 'hs_merged_object_ids';
/** The user may set it, and HubSpot does where they don't. */
const began = 'createdate';
/** Kept as a share of one, where everybody else has per cent. */
const probability = 'hs_deal_stage_probability';
/** A record's associated company, as a field. */
const company: Described = {
  name: '_company',
  label: 'Company',
  type: 'reference',
  refTo: 'companies',
  readOnly: false,
  system: false,
  options: [],
};

function typeOf({ name, type, fieldType }: Property): SyncFieldType {
  if (type === 'enumeration') return fieldType === 'checkbox' ? 'multienum' : fieldType === 'booleancheckbox' ? 'boolean' : 'enum';
  if (name === probability) return 'percent';
  if (type === 'bool') return 'boolean';
  if (type === 'number') return /amount|revenue|price|value/i.test(name) ? 'currency' : 'number';
  if (type === 'date' || type === 'datetime') return 'date';
  return fieldType === 'textarea' ? 'text' : 'string';
}

function described(property: Property): Described {
  const { name, label, options = [], calculated, hidden, hubspotDefined, modificationMetadata } = property;
  return {
    name,
    label: label?.trim() || name,
    type: typeOf(property),
    options: options.map(({ label = '', value = '' }) => ({ label: label.trim(), value: value.trim() })).filter((choice) => choice.label),
    readOnly: Boolean(calculated || modificationMetadata?.readOnlyValue),
    system: Boolean(
      bookkeeping.has(name) || counters.test(name) || (hubspotDefined && name.startsWith('hs_') && !meaningful.has(name)) || hidden,
    ),
  };
}

function valueOf(field: Described, value: string | null): unknown {
  if (!value) return value;
  if (field.name === probability) return Math.round(Number(value) * 100);
  if (field.type === 'multienum') return labelsOf(field, value);
  return field.type === 'enum' || field.type === 'boolean' ? labelOf(field, value) : value;
}

function rowOf({ kind, fields }: DescribedObject, { id, updatedAt = '', properties = {}, associations }: Held): SourceRow {
  const carried = [...fields.values()].filter(({ name, system }) => !system && name in properties);
  const [associated] = associations?.companies?.results ?? [];
  const values = Object.fromEntries(carried.map((field) => [field.name, valueOf(field, properties[field.name] ?? null)]));
  const mergedIds = (properties[merged] ?? '').split(';').filter(Boolean);
  return {
    id: String(id),
    updatedAt,
    mergedIds,
    ...(kind === 'deal' && properties[began] && { startedAt: properties[began] }),
    fields: { ...values, ...(associated && { _company: String(associated.id) }) },
  };
}

function stageAmong(options: Choice[], given: unknown): Choice | undefined {
  const letters = (text: unknown): string =>
    String(text)
      .toLowerCase()
      .replace(/[^a-z]/g, '');
  return (
    labelled(options, given) ??
    options.find(({ label }) => letters(label) && letters(label) === letters(given)) ??
    options.find(({ label }) => stageOf(label) === given)
  );
}

/** `own` are the stages of the deal's own pipeline: others may have one of the same name. */
function stageWriting({ options }: Described, own: Choice[], given: unknown): Writing {
  const stage = stageAmong(own, given) ?? stageAmong(options, given);
  return stage ? { value: stage.value, readsAs: stage.label } : { note: `stage "${String(given)}" is not in a HubSpot pipeline` };
}

function numberWriting(field: Described, given: unknown): Writing {
  const number = aNumber(field, given);
  if (!('value' in number)) return number;
  if (number.value === null) return { value: '' };
  return field.name === probability ? { value: Number(number.value) / 100, readsAs: number.value } : number;
}

function writing({ kind, fields }: DescribedObject, ownStages: Choice[], name: string, given: unknown): Writing {
  const field = fields.get(name);
  if (name === company.name) return { note: 'the company association is changed in HubSpot' };
  if (!field || field.readOnly || field.system) return { note: `${name} is not changeable in HubSpot` };
  if (kind === 'deal' && name === 'dealstage') return stageWriting(field, ownStages, given);
  if (field.type === 'number' || field.type === 'currency' || field.type === 'percent') return numberWriting(field, given);
  if (field.type === 'enum' || field.type === 'boolean') return oneChoice(field, given);
  if (field.type === 'multienum') return severalChoices(field, given);
  if (field.type === 'date') return { value: dayOf(given) };
  return { value: typeof given === 'number' ? given : String(given ?? '') };
}

export function makeHubspotAdapter({ send }: HubspotClient): Adapter {
  let _meta: Map<string, DescribedObject> | undefined;
  let pipelines: Choice[][] = [];

  async function call<Answer>(config: Config, path: string, method = 'GET', body?: object): Promise<Answer> {
    if (!config.hubspotToken?.trim()) throw new SystemTrouble('add your HubSpot private-app token in Settings first');
    const response = await send(`/crm/v3/${path}`, method, body).catch((error: unknown) => {
      throw new SystemTrouble(reasonOf(error));
    });
    if (response.status !== 403) return answerOf('HubSpot', Promise.resolve(response));
    const scope = method === 'GET' ? 'read' : 'write';
    throw new SystemTrouble(
      `HubSpot refused (403): the private app needs the ${scope} scope for this object (crm.objects.*.${scope}, crm.schemas.*.read for custom objects)`,
    );
  }
  const results = async <Item>(config: Config, path: string): Promise<Item[]> =>
    (await call<{ results?: Item[] }>(config, path)).results ?? [];

  /** A deal's stages are those of all pipelines, not the choices of its property. */
  async function stageField(config: Config): Promise<Described> {
    const read = await results<{ stages?: Stage[] }>(config, 'pipelines/deals').catch(() => []);
    pipelines = read.map(({ stages = [] }) =>
      stages.map(({ id, label, metadata }) => {
        const ended = metadata?.isClosed === 'true' && (Number(metadata.probability) === 1 ? 'won' : 'lost');
        return { value: id, label: stageLabel(label, ended) };
      }),
    );
    return { name: 'dealstage', label: 'Stage', type: 'enum', readOnly: false, system: false, options: pipelines.flat() };
  }

  /** The stages of the pipeline that a deal is in. */
  async function stagesOf(config: Config, extId: string): Promise<Choice[]> {
    if (pipelines.length < 2) return [];
    const { properties } = await call<Held>(config, `objects/deals/${encodeURIComponent(extId)}?properties=dealstage`);
    return pipelines.find((stages) => stages.some(({ value }) => value === properties?.['dealstage'])) ?? [];
  }

  /** A stage that was added there since would come in as a number. */
  async function withStages(config: Config, object: DescribedObject, rows: Held[]): Promise<DescribedObject> {
    const known = new Set(object.fields.get('dealstage')?.options.map(({ value }) => value));
    const isNew = ({ properties }: Held): boolean => Boolean(properties?.['dealstage'] && !known.has(properties['dealstage']));
    if (object.kind !== 'deal' || !rows.some(isNew)) return object;
    const before = pipelines;
    const stages = await stageField(config);
    if (stages.options.length) object.fields.set(stages.name, stages);
    else pipelines = before;
    return object;
  }

  async function describeAll(config: Config): Promise<Map<string, DescribedObject>> {
    const objects = new Map<string, DescribedObject>();
    for (const [name, kind, label, one] of standard) {
      const fields = (await results<Property>(config, `properties/${name}`)).map(described);
      if (kind === 'deal') fields.push(await stageField(config));
      objects.set(name, { label, one, kind, fields: byName(kind === 'company' ? fields : [...fields, company]) });
    }
    for (const { name, objectTypeId, fullyQualifiedName, labels, properties = [] } of await results<Schema>(config, 'schemas').catch(
      () => [],
    )) {
      const fields = byName([...properties.map(described), company]);
      objects.set(objectTypeId || fullyQualifiedName || name, {
        label: labels?.plural || name,
        one: labels?.singular || name,
        kind: 'custom',
        fields,
      });
    }
    return (_meta = objects);
  }

  async function known(config: Config, name: string): Promise<DescribedObject> {
    const object = (_meta ?? (await describeAll(config))).get(name);
    if (!object) throw new Error(`unknown HubSpot object ${name}`);
    return object;
  }

  function queryOf({ kind, fields }: DescribedObject): Record<string, string> {
    const names = [...fields.values()].filter((field) => !field.system && field !== company).map(({ name }) => name);
    return {
      archived: 'false',
      properties: [...names, merged, ...(kind === 'deal' ? [began] : [])].join(),
      ...(kind !== 'company' && { associations: 'companies' }),
    };
  }

  return {
    id: 'hubspot',
    label: 'HubSpot',
    hint: 'private-app token',
    idField: 'hubspotId',
    connected: ({ hubspotToken }) => Boolean(hubspotToken?.trim()),
    async describe(config) {
      const withoutStages = (field: Described): Described => (field.name === 'dealstage' ? { ...field, options: [] } : field);
      return { objects: [...(await describeAll(config))].map(([name, object]) => schemaOf(name, object, withoutStages)) };
    },
    async list(config, name, { cursor }) {
      const object = (_meta ?? (await describeAll(config))).get(name);
      if (!object) return { rows: [], next: null };
      const query = new URLSearchParams({ limit: '100', ...queryOf(object), ...(cursor && { after: cursor }) });
      const page = await call<{ results?: Held[]; paging?: { next?: { after?: string } } }>(config, `objects/${name}?${query}`);
      const { results: held = [], paging } = page;
      const present = await withStages(config, object, held);
      return { rows: held.map((one) => rowOf(present, one)), next: paging?.next?.after ?? null };
    },
    async read(config, name, extId) {
      const object = await known(config, name);
      const held = await call<Held>(config, `objects/${name}/${encodeURIComponent(extId)}?${new URLSearchParams(queryOf(object))}`);
      return rowOf(await withStages(config, object, [held]), held);
    },
    push: (config, name, extId, fields) =>
      pushed(async () => {
        const object = await known(config, name);
        const ownStages = object.kind === 'deal' && 'dealstage' in fields ? await stagesOf(config, extId) : [];
        const change = changeOf(fields, (field, given) => writing(object, ownStages, field, given));
        if (Object.keys(change.body).length)
          await call(config, `objects/${name}/${encodeURIComponent(extId)}`, 'PATCH', { properties: change.body });
        return change;
      }),
  };
}
