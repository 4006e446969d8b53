import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { CardDesign } from '#book/records/shared/card-design.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { saveCardDesign, typeList } from '#book/records/shared/type-routes.ts';
import { noteDesign } from '../band/design.ts';
import { fieldLabel, isCoreType } from '../core/core-types.ts';
import { isKey, mostStats } from '../design/edits.ts';
import { designingOf } from '../design/field-list.ts';
import { _clThemeBuild } from '../design/themes.ts';

function tell(title: string, msg = '', kind: 'info' | 'error' = 'info'): void {
  on.showToast({ kind, title, ...(msg && { msg }) });
}

/** The type as the server holds it now: another window may have arranged it. */
async function readType(type: string): Promise<TypeDefinition | undefined> {
  const answer = await ask(typeList, {});
  if (!answer.ok) throw new Error(answer.error);
  return Object.hasOwn(answer.types, type) ? answer.types[type] : unstoredType(type);
}

/** Leads, products and often partners have the same card as own types, but no definition that is stored. */
function unstoredType(type: string): TypeDefinition | undefined {
  if (isCoreType(type)) return undefined;
  const { fields, fieldTypes } = designingOf(type);
  const cardLayout = on._zvCoreCardL?.[type];
  return { type, fields, fieldTypes, ...(cardLayout && { cardLayout }) };
}

/** Stores how the cards of a type are arranged, shows the open record so and says it. Fails with a sentence. */
export async function _detLayoutSave(type: string, layout: CardDesign, title = 'Card updated', msg = ''): Promise<void> {
  const answer = await ask(saveCardDesign, { type, cardLayout: layout });
  if (!answer.ok) throw new Error(answer.error || 'could not save the layout');
  noteDesign(type, answer.cardLayout ?? layout);
  on.showToast({ kind: 'success', title, ...(msg && { msg }) });
  await on._entityDetailRefresh();
}

async function pin(type: string, key: string): Promise<void> {
  const definition = await readType(type);
  if (!definition) return tell('This card cannot be arranged', 'Company and Contact have a designed layout of their own.');
  const { cardLayout, fields = [], fieldTypes = {} } = definition;
  const layout = structuredClone(cardLayout ?? _clThemeBuild('record', fields, fieldTypes));
  layout.hero ??= [];
  if (layout.hero.some(isKey(key))) return tell('Already at the top');
  if (layout.hero.length >= mostStats) return tell('Four is the limit up there', 'Take one down first — hover it and click ×.');
  layout.hero.push(key);
  await _detLayoutSave(
    type,
    layout,
    `${fieldLabel(type, key)} is at the top`,
    cardLayout ? '' : 'The rest was grouped for you — Design rearranges it.',
  );
}

/** Moves a field up among the stats of every record of its type. */
export async function _detPin(type: string, key: string): Promise<void> {
  await pin(type, key).catch((error: Error) => tell('Could not move that up', error.message, 'error'));
}

async function unpin(type: string, key: string): Promise<void> {
  const layout = structuredClone((await readType(type))?.cardLayout);
  if (!layout) return;
  layout.hero = layout.hero.filter((one) => !isKey(key)(one));
  await _detLayoutSave(type, layout, `${fieldLabel(type, key)} moved back down`);
}

/** Takes a field out of the stats; it stands in the card again. */
export async function _detUnpin(type: string, key: string): Promise<void> {
  await unpin(type, key).catch((error: Error) => tell('Could not move that down', error.message, 'error'));
}
