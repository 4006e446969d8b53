import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import { _recKey } from '#book/records/shared/cell-value.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { withTagsWritten } from '#book/records/shared/tags.ts';
import { _clHeroCell } from '../band/stats.ts';
import { type Drawn, isFilled, keptFields, placedFields, plainFields } from '../details/body.ts';
import { typeOf } from '../fields/field-type.ts';
import { _clThemeBuild } from '../design/themes.ts';
import { _edtRefWith } from '../ref-context.ts';
import { _detCellCtx } from '../fields/cell-context.ts';
import { type CoreField, coreFields, coreLabel, coreValue, hasOwnLine, isCoreType } from './core-types.ts';
import { _cardFieldHidden, splitFields } from './extra-fields.ts';

export interface CoreDrawing {
  /** The stats, one by one and as the row they stand in. */
  hero: Html[];
  heroStrip: Html | '';
  /** The rest of the card. */
  body: Html;
}

/** Every field that a design names, in lower case. */
export function placedBy(design: CardDesign | undefined): ReadonlySet<string> {
  const groups = (design?.groups ?? []).flatMap(({ fields }) => fields.map(([key]) => key));
  return new Set([...(design?.hero ?? []), ...groups].map((key) => key.toLowerCase()));
}

/** The fields that the upper half of the card leaves out because they are empty: here they wait to be filled in. */
function blankCore(type: string, record: Fields, placed: ReadonlySet<string>): string[] {
  if (!_detCellCtx()) return [];
  const isBlank = (field: CoreField): boolean =>
    coreValue(record, field) === undefined && (field.key === 'accountOwner' || !hasOwnLine(type, field.key));
  return coreFields(type)
    .filter((field) => isBlank(field) && !placed.has(field.key.toLowerCase()) && !_cardFieldHidden(type, field.key))
    .map(({ key }) => key);
}

const heading = 'Additional fields';

function draw(type: string, given: Fields): CoreDrawing {
  const { shown, system } = splitFields(type, given);
  const design = on._zvCoreCardL?.[type];
  const placed = placedBy(design);
  const core = coreFields(type).filter(({ key }) => placed.has(key.toLowerCase()));
  const record = { ...given, ...Object.fromEntries(core.map((field) => [field.key, coreValue(given, field)])) };
  const keys = [...shown, ...core.map(({ key }) => key), ...blankCore(type, given, placed)];
  const names = Object.fromEntries(keys.map((key) => [key, true]));
  const hero = (design?.hero ?? []).flatMap((key) => _recKey(names, key) ?? []);
  const cells = hero.flatMap(
    (key) => _clHeroCell(key, record[key], typeOf(key, record[key], type), design?.accent, design?.density === 'compact') || [],
  );
  // A blank one has no stat, and waits with the others to be filled in.
  const rest: Drawn = { type, record, keys: keys.filter((key) => !hero.includes(key) || !isFilled({ record }, key)) };
  return {
    hero: cells,
    heroStrip: cells.length ? html`<dl class="slim" data-cl-stats="1">${cells}</dl>` : '',
    body: html`${design ? html`<div data-zvcore="${type}">${placedFields(rest, design, heading)}</div>` : plainFields(rest, heading)}${keptFields({ type, record, keys: system })}`,
  };
}

/** The lower half of a built-in record's card: its other fields, as they were designed. Nothing for other types. */
export function _zvCoreDesign(type: string, given: Fields | null | undefined): CoreDrawing | null {
  if (!isCoreType(type)) return null;
  const record = withTagsWritten(given ?? {});
  try {
    return _edtRefWith(record, type, () => draw(type, record));
  } catch (error) {
    console.warn(`[core-design] ${type}: ${error instanceof Error ? error.message : String(error)}`);
    return null;
  }
}

/** What the card designer must know of a built-in type. */
export interface CoreDefinition {
  core: true;
  label: string;
  labelSingular: string;
  fields: string[];
  fieldTypes: { [field: string]: string };
  cardLayout: CardDesign | undefined;
  /** What a first design begins with. */
  starterLayout: CardDesign;
  coreKeys: string[];
  coreVal(record: Fields, key: string): unknown;
}

export function _zvCoreDesignDef(type: string): CoreDefinition | null {
  if (!isCoreType(type)) return null;
  const open = on._entityDetailState;
  const record = open?.type === type ? withTagsWritten(open.record) : {};
  const { shown } = splitFields(type, record);
  const cardLayout = on._zvCoreCardL?.[type];
  const core = coreFields(type).flatMap(({ key }) => (hasOwnLine(type, key) ? [] : key));
  const designed = [...(cardLayout?.hero ?? []), ...(cardLayout?.groups ?? []).flatMap(({ fields }) => fields.map(([key]) => key))];
  const known = new Set([...core, ...shown].map((key) => key.toLowerCase()));
  // A record that lacks a designed field must not cost it its place.
  const fields = [...core, ...shown, ...designed.filter((key) => !known.has(key.toLowerCase()) && known.add(key.toLowerCase()))];
  const label = coreLabel(type);
  const starter = _clThemeBuild('record', shown, {});
  return {
    core: true,
    label,
    labelSingular: label,
    fields,
    fieldTypes: {},
    cardLayout,
    starterLayout: {
      ...starter,
      hero: [],
      groups: starter.groups.map((group) => (group.label === 'Details' ? { ...group, label: heading } : group)),
    },
    coreKeys: core,
    coreVal: (of, key) =>
      coreValue(of, coreFields(type).find((field) => field.key === _recKey({ [key]: 1 }, field.key)) ?? { key, label: key }),
  };
}
