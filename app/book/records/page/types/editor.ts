import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { _etRenderIconPicker } from '#core/page/icons/picker.ts';
import { button, checkbox, field, icon, openDialog, openFloat, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { singularOf } from '../../shared/entity-type.ts';
import { _ceSlug } from '../../shared/slug.ts';
import { type Capability, capabilities, type TypeDefinition } from '../../shared/type-definition.ts';
import { typeList, type TypeRequest } from '../../shared/type-routes.ts';
import { _builtinEntityDef } from '../types.ts';
import { customCardBoxes, customCards } from './custom-cards.ts';
import { drawKinds, fieldsIn, readKinds } from './field-kinds.ts';
import { type CardOfType, editRelatedCards, type Target, targetsOf } from './related-cards.ts';

/** The editor shows a type that is there already. */
export let _etEditing = false;
/** The related cards that the next save sends; null leaves a new type with the usual ones. */
export let _etAiRelatedCards: CardOfType[] | null = null;
/** What the fields of the open type are known to hold. */
let kinds: { [field: string]: string } = {};
let targets: Target[] = [];
/** The fields of the open type, as its records hold them. */
let stored: readonly string[] = [];
/** The field by which an import finds the records of the open type. */
let matchKey = '';

/** As for a company, so that a new type's records have the same cards. */
const usual = capabilities.filter((each) => each !== 'related_records' && each !== 'event');
const words: { readonly [Word in Capability]: string } = {
  contacts: 'Contacts',
  notes: 'Notes',
  activities: 'Activities',
  email_history: 'Email history',
  opportunities: 'Opportunities',
  documents: 'Documents',
  ai_insights: 'AI insights',
  email_oneoff: 'One-off email',
  sequences: 'Sequences',
  related_records: 'Related records',
  event: 'Invitations and guests',
};

export function find<Kind extends HTMLElement = HTMLInputElement>(id: string): Kind | null {
  return document.getElementById(id) as Kind | null;
}

function draftLine(): Html {
  const draft = button({ label: 'Draft with AI', icon: 'sparkle', small: true, press: call('_etAiDraft'), more: { id: 'etAiBtn' } });
  return html`${field({ label: 'In a sentence', end: draft, more: { id: 'etAiDesc', placeholder: 'Boats we service, by harbor' } })}
    <p class="hint" id="etAiStatus" role="status"></p>`;
}

function capabilityBox(word: Capability): Html {
  return checkbox({ label: words[word], value: word, more: { name: 'etCapability' } });
}

function keyField(type: string): Html {
  const more = { id: 'etType', placeholder: 'boats', readonly: Boolean(type), title: 'By which imports and exports know the type' };
  return field({ label: 'Key', value: type, over: true, more });
}

function iconCell(stored: string | undefined): Html {
  const key = isIcon(stored) && stored !== 'logo' ? stored : 'grid';
  return html`<div class="cell"><div class="over">Icon</div>
    <button type="button" id="etIconCurrent" aria-label="Choose an icon" aria-haspopup="dialog" onclick="${call('_etChooseIcon', element)}">${icon(key, 20)}</button>
    <input type="hidden" id="etIcon" value="${key}" /></div>`;
}

function bodyOf(def: TypeDefinition | null): Html {
  const { type = '', label, labelPlural, labelSingular, description, fields = [] } = def ?? {};
  const list = { id: 'etFields', placeholder: 'harbor, length, engine, next service date' };
  return html`${!def && draftLine()}
    <div class="form">
      ${field({ label: 'Plural name', value: label ?? labelPlural, over: true, input: call('_etSuggest'), more: { id: 'etLabel', placeholder: 'Boats', autofocus: true } })}
      ${field({ label: 'Singular name', value: labelSingular, over: true, more: { id: 'etLabelSingular', placeholder: 'Boat' } })}
      ${textArea({ label: 'Fields, parted by commas', value: fields.join(', '), over: true, input: call('_etShowKinds'), more: list })}
      <div id="etKinds" role="group" aria-label="What each field holds"></div>
      <div id="etMatch"></div>
      ${iconCell(def?.icon)}${keyField(type)}
      ${textArea({ label: 'Description', value: description, over: true, more: { id: 'etDesc' } })}
    </div>
    <h3>Cards on a record’s page</h3>
    <div class="boxes" id="etCapabilities">${capabilities.map(capabilityBox)}</div>
    <h3>Cards that list related records</h3>
    <div id="etRelated"></div>
    <div id="etCcWrap"><h3>Custom cards</h3><div class="boxes" id="etCcCards"></div></div>
    <p class="failed" id="etError" role="alert" hidden></p>`;
}

/** Opens the icons to choose from beside the present one. */
export function _etChooseIcon(present: Element): void {
  const choice = openFloat(present, { label: 'Icons', content: html`<div id="etIconGrid"></div>` });
  _etRenderIconPicker();
  choice.addEventListener('click', ({ target }) => (target as Element).closest('[data-key]') && choice.hidePopover());
}

/** Ticks these capabilities and no others. */
export function tickCapabilities(chosen: readonly string[]): void {
  for (const box of document.querySelectorAll<HTMLInputElement>('[name=etCapability]')) box.checked = chosen.includes(box.value);
}

export function setRelatedCards(cards: readonly CardOfType[] | null | undefined): void {
  _etAiRelatedCards = cards ? cards.map((card) => ({ ...card })) : null;
  const place = find<HTMLElement>('etRelated');
  const edited = _etAiRelatedCards ?? [];
  if (place)
    editRelatedCards(
      place,
      edited,
      targets,
      'Such a card shows, say, the invoices of a job on the page of that job.',
      () => (_etAiRelatedCards = edited),
    );
}

/** Offers what follows from the plural name; what the user types goes before it. */
export function _etSuggest(): void {
  const label = find('etLabel')?.value.trim() ?? '';
  const [key, singular] = [find('etType'), find('etLabelSingular')];
  if (key && !_etEditing) key.placeholder = label ? _ceSlug(label) : 'boats';
  if (singular) singular.placeholder = label ? singularOf(label) : 'Boat';
}

/** The fields as the list names them. One that only has other capitals is the one that records hold already. */
function typedFields(): string[] {
  const known = new Map(stored.map((field) => [field.toLowerCase(), field]));
  return fieldsIn(find('etFields')?.value ?? '').map((field) => known.get(field.toLowerCase()) ?? field);
}

export function _etShowKinds(): void {
  const place = find<HTMLElement>('etKinds');
  const fields = typedFields();
  if (place) drawKinds(place, fields, kinds, targets);
  const match = find<HTMLElement>('etMatch');
  const chosen = match?.querySelector('select')?.value ?? matchKey;
  const title = 'Two machines may have one name, but not one serial number';
  const choice = {
    label: 'Imports know a record by',
    value: fields.includes(chosen) ? chosen : fields[0]!,
    choices: fields,
    over: true,
    more: { title },
  };
  if (match) match.innerHTML = select(choice).text;
}

/** The custom cards that a new type's pages start with; those of a type that is there are arranged on its pages. */
export async function _etPopulateCcCards(def?: TypeDefinition | null): Promise<void> {
  const [wrap, place] = [find<HTMLElement>('etCcWrap'), find<HTMLElement>('etCcCards')];
  if (!wrap || !place) return;
  wrap.hidden = Boolean(def);
  place.replaceChildren();
  if (def) return;
  const [cards, answer] = await Promise.all([customCards(), ask(typeList, {})]);
  place.innerHTML = customCardBoxes(cards, (answer.ok && answer.pageDefault?.ccCards) || [], () => ({ name: 'etCcCard' })).text;
}

function ticked(name: string): string[] {
  return [...document.querySelectorAll<HTMLInputElement>(`[name=${name}]:checked`)].map(({ value }) => value);
}

/** What the user typed, else what the editor offered for it. */
function said(id: string): string {
  const control = find(id);
  return control?.value.trim() || (find('etLabel')?.value.trim() && control?.placeholder) || '';
}

/** What the editor says of the type. */
export function typedType(type: string): TypeRequest {
  const kinds = find<HTMLElement>('etKinds');
  return {
    type,
    label: find('etLabel')?.value.trim() || type,
    labelSingular: said('etLabelSingular'),
    icon: find('etIcon')?.value ?? 'grid',
    description: find('etDesc')?.value.trim() ?? '',
    fields: typedFields(),
    fieldTypes: onlyFilled(kinds ? readKinds(kinds) : {}),
    matchKey: find<HTMLElement>('etMatch')?.querySelector('select')?.value ?? '',
    capabilities: ticked('etCapability') as Capability[],
    ...(_etAiRelatedCards && { relatedCards: _etAiRelatedCards }),
    ...(_etEditing ? { edit: true } : { ccCards: ticked('etCcCard') }),
  };
}

/** The type as the editor was opened on it: meanwhile a sync or another window may add to its fields. */
export let _etShown: TypeRequest | undefined;

/** Opens the editor: on a type, or empty for a new one. */
export async function _etModalOpen(def?: TypeDefinition | null): Promise<void> {
  const answer = await ask(typeList, {});
  targets = targetsOf(answer.ok ? answer.types : {});
  _etEditing = Boolean(def);
  kinds = { ...def?.fieldTypes };
  matchKey = def?.matchKey ?? '';
  stored = def?.fields ?? [];
  const opened = openDialog({
    id: 'entityTypeModal',
    look: 'drawer',
    width: 520,
    title: def ? 'Edit Entity Type' : 'New Entity Type',
    body: bodyOf(def ?? null),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: def ? 'Save Changes' : 'Create Entity Type', kind: 'primary', press: call('_etSave'), more: { id: 'etSaveBtn' } }),
    ],
  });
  tickCapabilities(def ? (def.capabilities ?? []) : usual);
  setRelatedCards(def?.relatedCards);
  _etSuggest();
  _etShowKinds();
  _etShown = def ? structuredClone(typedType(def.type)) : undefined;
  keepsTyped(opened);
  await _etPopulateCcCards(def);
}

/** Opens the editor on a type by its key, or says why it has none. */
export async function _etEditType(type: string): Promise<void> {
  const answer = await ask(typeList, {});
  if (!answer.ok) return void showToast({ kind: 'error', title: `Error: ${answer.error}` });
  if (Object.hasOwn(answer.types, type)) return _etModalOpen(answer.types[type]);
  const fixed = _builtinEntityDef(type);
  if (!fixed) return void showToast({ kind: 'error', title: 'Entity type not found', msg: `No custom type named "${type}".` });
  showToast({
    kind: 'info',
    title: `${fixed.label} is a built-in type`,
    msg: 'Its type definition is fixed. Use Columns to add, hide or reorder its fields.',
  });
}
