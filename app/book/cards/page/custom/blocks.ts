import { call, element, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, type Choice, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { offerUndo } from '#core/page/way-back.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { closesDeal } from '#book/deals/shared/stages.ts';
import { choicesOf } from '#book/record-page/shared/field-choices.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { isCounted } from '#book/records/shared/columns.ts';
import { _edtIsMulti } from '#book/records/shared/long-text.ts';
import { isRefType, ownIdOf } from '#book/records/shared/ref-routes.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { blocksOf, type Block } from '../../shared/custom-card.ts';
import { _CC_RELATIONS, type Bound } from './bindings.ts';
import { _ccAiFieldControl } from './ai-field.ts';
import { _ccBlockModal } from './block-dialog.ts';
import { changeBlocks } from './change-blocks.ts';
import { _ccComponentRender, type ComponentData } from './components.ts';
import { _ccFlattenValue, moneyText, readable } from './flatten.ts';
import { openRecord } from './registry.ts';
import { storeValue } from './save.ts';
import { _ccChecklistControl, _ccTableControl, linksControl, type Place } from './structured.ts';

/** What the cards of a page show beside the record's own fields. */
export interface Around {
  _ccBoundRecords: Bound;
  _ccComponentData: ComponentData;
}

/** A card on the page of a record. */
interface Shown {
  cardId: string;
  type: string;
  record: AnyRecord;
  around: Around;
  /** Whether its lines can be changed now. */
  isEdited: boolean;
}

const wide: Readonly<Record<string, typeof _ccChecklistControl>> = {
  checklist: _ccChecklistControl,
  links: linksControl,
  table: _ccTableControl,
  ai: _ccAiFieldControl,
};

/** A value that is read here and not typed. */
const fact = (label: string, shown: Html): Html => html`<div class="cc-fact"><span class="muted cut">${label}</span>${shown}</div>`;
const bound = (value: string, press: Call, title = ''): Html =>
  html`<button type="button" class="cc-bound"${title && html` title="${title}"`} onclick="${press}">${value}</button>`;

function boundValue({ binding, label = '', dataType }: Block, { _ccBoundRecords }: Around): Html {
  const { relation, field: key } = binding!;
  const related = _ccBoundRecords[relation];
  const { targetType = '', label: of = relation } = _CC_RELATIONS[relation] ?? {};
  if (!related) return fact(label, html`<span class="muted">No ${of.toLowerCase()}</span>`);
  return fact(label, bound(readable(key, related[key], dataType) || '—', call('_openEntityPage', targetType, related.id), of));
}

/** An input that shows the value: one of days would stay empty over any other text, and of `70,25` one of numbers makes 7025. */
function inputFor(dataType: string, value: string): { type: string; value: string } {
  const day = dataType === 'date' && (_cfDayOf(value) || readDay(value));
  if (day || (dataType === 'date' && !value)) return { type: 'date', value: day || '' };
  return { type: 'text', value };
}

/** What a field's value is chosen from, where nobody types it. */
function choicesFor({ key = '', options = [] }: Block, type: string, stored: unknown, value: string): (Choice | string)[] | undefined {
  if (typeof stored === 'boolean')
    return [
      { value: 'true', label: 'Yes' },
      { value: 'false', label: 'No' },
    ];
  if (options.length) return [...new Set(['', ...options, value])];
  const known = choicesOf(type, key, value);
  return known && [...known];
}

/** A field that holds one plain value: an input, or the value alone where the app keeps it itself. */
function plainField(block: Block, { type, record }: Shown, change: Call): Html {
  const { key = '', label = '' } = block;
  const stored = record[key];
  // The type may say by now what its field holds, or say something else.
  const dataType = on._fmKindOf(type, key) ?? block.dataType ?? '';
  // One in small letters may be the user's own, whatever the app calls so by now.
  const isKeptByApp = /[A-Z]/.test(key) && (on.isSystemField(type, key, record) || isCounted(type, key));
  if (isKeptByApp) return fact(label, html`<span>${readable(key, stored, dataType) || '—'}</span>`);
  const value = _ccFlattenValue(stored, dataType);
  const own = ownIdOf(type, key);
  const kind = own ? `ref:${own.type}` : on._edtFieldType(key, stored, type);
  // What names another record is chosen: a name typed over it would leave the deal with the contact from before.
  if (isRefType(kind)) return fact(label, bound(value || 'Choose…', call('_refPick', type, record.id, key, kind, value)));
  const choices = choicesFor(block, type, stored, value);
  if (choices) return select({ label, value, choices, change });
  const money = dataType === 'number' ? undefined : moneyText(key, stored, dataType);
  if (money !== undefined) return field({ label, value: money, change });
  // A day is picked here as on the record's other cards, whatever the card knows of the field; a moment is more than a day.
  const isDay = kind === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(value);
  const given = inputFor(isDay ? 'date' : dataType, value);
  return given.type === 'text' && _edtIsMulti(key, value) ? textArea({ label, value, change }) : field({ label, ...given, change });
}

/** What a line of a card shows, by what it holds. */
function drawBlock(block: Block, shown: Shown): Html {
  const { id, key = '', label = '', input = 'text', dataType = '', component, binding } = block;
  const { cardId, type, record, around, isEdited } = shown;
  if (component)
    return html`${label && html`<h4>${label}</h4>`}${_ccComponentRender(component, around._ccComponentData[component] ?? [], block.display)}`;
  if (binding) return boundValue(block, around);
  const control = wide[input] ?? wide[dataType];
  const place: Place = [cardId, id, type, record.id, key];
  if (control) return html`<h4>${label}</h4>${control(block, record[key], ...place, isEdited)}`;
  // What is no plain value can't be edited as text.
  if (typeof record[key] === 'object' && record[key] !== null)
    return html`<h4>${label}</h4><p class="cc-text">${readable(key, record[key], dataType)}</p>`;
  return plainField(block, shown, call('_ccFieldSave', element, ...place));
}

/** One line of a fields card, with its controls while the card is edited. */
function blockRow(block: Block, shown: Shown): Html {
  const { cardId, isEdited } = shown;
  const { id } = block;
  const tools =
    isEdited &&
    html`<span class="cc-tools">
    ${iconButton({ label: 'Edit this field', icon: 'pencil', small: true, press: call('_ccBlockEdit', element, cardId, id) })}
    ${iconButton({ label: 'Move up', icon: 'up', small: true, press: call('_ccBlockMove', element, cardId, id, -1) })}
    ${iconButton({ label: 'Move down', icon: 'down', small: true, press: call('_ccBlockMove', element, cardId, id, 1) })}
    ${iconButton({ label: 'Take off this card', icon: 'close', small: true, press: call('_ccBlockRemove', element, cardId, id) })}</span>`;
  return html`<div class="cc-block"><div class="grow">${drawBlock(block, shown)}</div>${tools}</div>`;
}

export function fieldsCard(blocks: readonly Block[], shown: Shown): Html {
  const add = button({ label: 'Add a field', icon: 'plus', small: true, press: call('_ccBlockAdd', shown.cardId) });
  const rows = blocks.map((block) => blockRow(block, shown));
  return html`<div class="cc-blocks">${rows}${(shown.isEdited || !rows.length) && add}</div>`;
}

/** Stores a plain field as it was typed, on the record that it was typed for. */
export async function _ccFieldSave(
  input: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement,
  _cardId: string,
  _blockId: string,
  type: string,
  id: string,
  key: string,
): Promise<void> {
  if (!key) return;
  const { value = '' } = input;
  const before = openRecord(type, id)?.record[key];
  const closes = closesDeal(type, key, before, value);
  const box = input instanceof HTMLTextAreaElement ? input : undefined;
  const textThen = box?.defaultValue;
  // What is typed while this is being saved goes over these words.
  if (box) box.defaultValue = value;
  const isDone = closes ? await on._oppMove(id, value) : await storeValue(type, id, key, value, textThen);
  // What was typed stays to be put right; a choice that wasn't taken would pass for the deal's own.
  if (!isDone && input instanceof HTMLSelectElement) input.value = _ccFlattenValue(before);
  if (!isDone && box) box.defaultValue = textThen ?? '';
  if (!isDone || closes) return;
  const line = input.closest('.field');
  line?.classList.add('cc-saved');
  setTimeout(() => line?.classList.remove('cc-saved'), 700);
}

const openType = (): string => on._entityDetailState?.type ?? '';

/** The fields cards whose lines can be changed, each by its record and its own id. */
export const editing: Set<string> = new Set();

/** The card then stays open to changes: a table is filled there, and another field may follow. */
export function _ccBlockAdd(cardId: string): void {
  const open = on._entityDetailState;
  if (!open) return;
  editing.add(`${open.id} ${cardId}`);
  _ccBlockModal(cardId, open.type, open.id);
}

export async function _ccBlockEdit(_control: Element, cardId: string, blockId: string): Promise<void> {
  const open = on._entityDetailState;
  if (!open) return;
  const layout = await on.loadEntityLayout(open.type);
  const block = layout
    .filter(({ type }) => type === cardId)
    .flatMap(blocksOf)
    .find(({ id }) => id === blockId);
  if (block) _ccBlockModal(cardId, open.type, open.id, block);
}

export async function _ccBlockMove(_control: Element, cardId: string, blockId: string, direction: number): Promise<void> {
  if (!openType()) return;
  await changeBlocks(openType(), cardId, (blocks) => {
    const from = blocks.findIndex(({ id }) => id === blockId);
    const to = from + (direction < 0 ? -1 : 1);
    if (!blocks[from] || !blocks[to]) return undefined;
    return blocks.with(from, blocks[to]).with(to, blocks[from]);
  });
}

/** Takes a line off the card; its values stay on the records. */
export async function _ccBlockRemove(_control: Element, cardId: string, blockId: string): Promise<void> {
  const type = openType();
  if (!type) return;
  let at = -1;
  let taken: Block | undefined;
  const isOff = await changeBlocks(type, cardId, (blocks) => {
    at = blocks.findIndex((block) => block?.id === blockId);
    taken = blocks[at];
    return blocks.filter((block) => block && block !== taken);
  });
  const putBack = (): Promise<boolean> => changeBlocks(type, cardId, (blocks) => taken && blocks.toSpliced(at, 0, taken));
  if (isOff && taken) offerUndo({ kind: 'info', title: `${taken.label || 'The field'} was taken off this card` }, putBack);
}
