import { html, type Html } from '#core/page/html.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { _zvCoreDesign } from '../core/core-design.ts';
import { coreFields, coreValue } from '../core/core-types.ts';
import { _entityExtraKeys } from '../core/extra-fields.ts';
import { isSystemField } from '../core/system-field.ts';
import { _edtFieldType } from '../fields/field-type.ts';
import { _edtRenderFieldVal } from '../fields/field-value.ts';
import { _edtRefWith } from '../ref-context.ts';

/** The fields that a built-in type is known by, each under its usual name. */
function coreLines({ type, record }: CardContext): Html[] {
  return coreFields(type).flatMap((field) => {
    const value = coreValue(record, field);
    return value === undefined ? [] : [_edtRenderFieldVal(field.key, value, field.type ?? 'text', field.label)];
  });
}

function ownLines({ type, record }: CardContext): Html[] {
  const keys = _entityExtraKeys(type, record).filter((key) => !isSystemField(type, key, record));
  return keys.map((key) => _edtRenderFieldVal(key, record[key], _edtFieldType(key, record[key], type)));
}

const core = ['company', 'contact', 'opportunity'];
for (const type of ['entity_details', ...core.map((name) => `${name}_details`)]) {
  registerSection({
    type,
    label: 'Details',
    desc: 'The fields of the record',
    category: 'core',
    scope: 'record',
    provenance: 'core',
    defaultSize: { w: 3, h: 6 },
    ...(type !== 'entity_details' && { fits: [type.replace('_details', '')] }),
    renderEntity(context) {
      const lines = _edtRefWith(context.record, context.type, () => (coreFields(context.type).length ? coreLines(context) : ownLines(context)));
      const rest = _zvCoreDesign(context.type, context.record)?.body;
      return lines.length || rest ? html`<dl class="facts">${lines}</dl>${rest}` : '';
    },
  });
}
