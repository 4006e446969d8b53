import { on } from '#core/page/handlers.ts';
import { _recKey } from '#book/records/shared/cell-value.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { designOf } from '../band/design.ts';
import { placedBy } from '../core/core-design.ts';
import { definitionOf } from '../details/field-keys.ts';
import { groupsOf } from '../details/view.ts';
import type { Designing } from './state.ts';
import { _clThemeBuild } from './themes.ts';

/** What the designer begins with for a type: its arrangement so far, or a first one, and every field that can be placed. */
export function designingOf(type: string): Designing {
  const core = on._zvCoreDesignDef(type);
  if (core) {
    const { fields, fieldTypes, label, cardLayout, starterLayout } = core;
    return { type, label, core: true, fields, fieldTypes, L: structuredClone(cardLayout ?? starterLayout) };
  }
  const definition = definitionOf(type);
  const { fieldTypes = {} } = definition ?? {};
  const cardLayout = designOf(type);
  const page = on._entityDetailState;
  const { main, more } = groupsOf(type, page?.type === type ? page.record : { id: '' });
  const names = Object.fromEntries([...main, ...more].map((key) => [key, true]));
  const designed = [...(cardLayout?.hero ?? []), ...(cardLayout?.groups ?? []).flatMap(({ fields }) => fields.map(([key]) => key))];
  // A record that lacks a designed field must not cost it its place.
  const fields = [...new Set([...main, ...more, ...designed.filter((key) => !_recKey(names, key))])];
  return {
    type,
    label: singularLabel(type, definition),
    core: false,
    fields,
    fieldTypes,
    L: structuredClone(cardLayout ?? _clThemeBuild('record', fields, fieldTypes)),
  };
}

/** The fields that the arrangement being made leaves to the end of the card. */
export function _clUnplaced(): string[] {
  const { L, fields } = on._clS ?? {};
  const placed = placedBy(L);
  return (fields ?? []).filter((key) => key.toLowerCase() !== 'name' && !placed.has(key.toLowerCase()));
}
