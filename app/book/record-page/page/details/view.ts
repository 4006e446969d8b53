import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { empty } from '#core/page/kit/waiting.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { isCompanion } from '#book/records/shared/ref-routes.ts';
import { withTagsWritten } from '#book/records/shared/tags.ts';
import { designOf } from '../band/design.ts';
import { _cardFieldHidden } from '../core/extra-fields.ts';
import { _edtRefWith } from '../ref-context.ts';
import { type Drawn, keptFields, placedFields, plainFields } from './body.ts';
import { _edtFieldKeys, _edtGroupKeys, definitionOf, type FieldGroups, isFile, keptApart, leftOut } from './field-keys.ts';

/** What the card shows of a record: the fields of its type, filled or not, and what else the record holds. */
export function groupsOf(type: string, record: Fields): FieldGroups {
  const left = leftOut(type);
  const seen = new Set(['name', 'links']);
  const take = (key: string): boolean => key !== 'id' && !seen.has(key.toLowerCase()) && Boolean(seen.add(key.toLowerCase()));
  const held = Object.keys(record).filter((key) => {
    const value = record[key];
    return (
      !key.startsWith('_') &&
      !isCompanion(key, value, record) &&
      !isFile(value) &&
      !left.has(key.toLowerCase()) &&
      value !== undefined &&
      value !== null &&
      typeof value !== 'object'
    );
  });
  const keys = [...held, ..._edtFieldKeys(type)].filter((key) => !_cardFieldHidden(type, key) && take(key));
  return keptApart(_edtGroupKeys(keys, type), type, record);
}

/** A record's card through a layout; fields that the layout doesn't place come after its groups. */
export function _clRenderCardInner(
  record: Fields,
  type: string,
  _definition: TypeDefinition | undefined,
  layout: CardDesign,
  visible: readonly string[],
  system: readonly string[] = [],
): Html {
  return html`${placedFields({ type, record, keys: visible }, layout)}${keptFields({ type, record, keys: system })}`;
}

/** The same with the record as the context in which its fields find what belongs to them. */
export function _clRenderCard(...given: Parameters<typeof _clRenderCardInner>): Html {
  return _edtRefWith(given[0], given[1], () => _clRenderCardInner(...given));
}

function plainCard(drawn: Omit<Drawn, 'keys'>, { main, more, sys }: FieldGroups): Html {
  const others = more.filter((key) => String(drawn.record[key]).trim() !== '');
  return html`${plainFields({ ...drawn, keys: main })}${others.length > 0 && plainFields({ ...drawn, keys: others }, main.length ? 'Additional fields' : '')}${keptFields({ ...drawn, keys: sys })}`;
}

/** The fields of a record to read, as its type's card was arranged. */
export function detailsView({ type, record: given, ...context }: CardContext): Html {
  const record = withTagsWritten(given);
  const groups = groupsOf(type, record);
  const layout = designOf(type);
  const visible = [...groups.main, ...groups.more];
  const drawn = layout
    ? _clRenderCard(record, type, definitionOf(type), layout, visible, groups.sys)
    : _edtRefWith(record, type, () => plainCard({ type, record }, groups));
  if (visible.length || on._isMirror(context)) return drawn;
  const fields = button({ label: 'Fields', small: true, press: call('_ceDvManageFieldsFromEngine') });
  return html`${empty({ text: 'No visible fields. Click "Fields" to add or unhide some.', action: fields })}${drawn}`;
}
