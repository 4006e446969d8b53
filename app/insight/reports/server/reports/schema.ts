import type { App } from '#core/server/app.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import type { ReportJoin, ReportType } from '../../shared/data-report.ts';

const builtIn: { readonly [type: string]: string } = {
  contact: 'Contacts',
  company: 'Companies',
  opportunity: 'Opportunities',
  lead: 'Leads',
  product: 'Products',
  activity: 'Activities',
};

/** What a report can be made of. */
export function _rptSchema(app: App): ReportType[] {
  const custom = [...app.use(customTypes).all().values()].filter(({ type }) => !Object.hasOwn(builtIn, type));
  return [
    ...Object.entries(builtIn).map(([type, label]) => builtInType(app, type, label)),
    ...custom.map((definition) => customType(app, definition)),
  ];
}

function builtInType(app: App, type: string, label: string): ReportType {
  const fields = fieldsOffered(app, type);
  const ofCompany = fieldsOffered(app, 'company').map((field) => `company.${field}`);
  const company: ReportJoin = { field: 'company', target: 'company', label: 'Company', fields: ofCompany };
  return {
    type,
    label,
    vertical: '',
    builtin: true,
    fields,
    joins: type === 'company' ? [] : [company],
    dateFields: _rptDateFields(undefined, fields),
  };
}

function customType(app: App, definition: TypeDefinition): ReportType {
  const { type, label = type, labelSingular = '', vertical = '' } = definition;
  const fields = fieldsOffered(app, type);
  const joins = referencesOf(definition).map(({ field, target }) => {
    const known = app.use(customTypes).all().get(target);
    const title = known?.labelSingular || builtIn[target] || target;
    return { field, target, label: title, fields: fieldsOffered(app, target).map((inner) => `${field}.${inner}`) };
  });
  return { type, label, singular: labelSingular, vertical, builtin: false, fields, joins, dateFields: _rptDateFields(definition, fields) };
}

export function fieldsOffered(app: App, type: string): string[] {
  const fields = app.use(columns).getEntityAvailableFields(type);
  return fields.length ? fields : ['name'];
}

/** The fields of a type that name a record of another. */
export function referencesOf({ fieldTypes = {} }: TypeDefinition): { field: string; target: string }[] {
  return Object.entries(fieldTypes).flatMap(([field, kind]) => {
    const [, target] = /^ref(?::(\w+))?$/.exec(String(kind)) ?? ['', ''];
    return target === '' ? [] : [{ field, target: target ?? 'contact' }];
  });
}

/** The fields that hold dates: those declared first, the record's own stamps last. */
export function _rptDateFields(definition: TypeDefinition | undefined, fields: readonly string[]): string[] {
  const stamps = ['createdAt', 'updatedAt'];
  const declared = Object.entries(definition?.fieldTypes ?? {})
    .filter(([, kind]) => kind === 'date')
    .map(([field]) => field);
  const named = fields.filter((field) => !stamps.includes(field) && (/date$/i.test(field) || /(At|AT|[^A-Za-z]at)$/.test(field)));
  return [...new Set([...declared, ...named, ...stamps.filter((field) => fields.includes(field))])];
}

/** One line a type, for a model that builds a report from a sentence. */
export function _rptSchemaLines(schema: readonly ReportType[]): string[] {
  return schema.map(({ type, label, vertical, fields, joins, dateFields }) => {
    const pack = vertical ? `, ${vertical.replaceAll('_', ' ')} pack` : '';
    const joined = joins.flatMap((join) => join.fields);
    const more = [
      joined.length ? `; joined fields: ${joined.join(', ')}` : '',
      dateFields.length ? `; date fields: ${dateFields.join(', ')}` : '',
    ];
    return `${type} (${label}${pack}): ${fields.join(', ')}${more.join('')}`;
  });
}
