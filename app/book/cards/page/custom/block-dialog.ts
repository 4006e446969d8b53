import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, select, textArea, type Choice } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { newId } from '#core/shared/records.ts';
import { showToast } from '#core/page/toast.ts';
import { fieldsOf, SUPERSEDED } from '#book/records/shared/columns.ts';
import { fieldKey, plainField } from '#book/records/shared/field-key.ts';
import type { Block } from '../../shared/custom-card.ts';
import { _ccAiSourceChange } from './ai-field.ts';
import { _CC_RELATIONS, _ccFetchRecord, _ccRefId, _ccRelationsFor } from './bindings.ts';
import { changeBlocks } from './change-blocks.ts';
import { _ccCompPickChange, _ccComponentsFor, preselect } from './components.ts';
import { _ccAvailableFields, _ccRegisterField, _fieldDefsCache, _fieldDefSet, type AvailableField } from './field-defs.ts';

/** The fields in the two lists of the dialog, by their keys. */
let _ccExistingMeta = new Map<string, AvailableField>();
let _ccRelFieldMeta = new Map<string, AvailableField>();

const find = <Type extends HTMLElement = HTMLSelectElement>(id: string): Type | null => document.getElementById(id) as Type | null;
const valueOf = (id: string): string => find(id)?.value.trim() ?? '';

const kinds: Choice[] = [
  { value: 'existing', label: 'A field that the record has' },
  { value: 'field', label: 'A new field' },
  { value: 'bound', label: 'A field of a related record' },
  { value: 'component', label: 'A live list' },
];
/** The inputs that a new field may have, each with the kind of value that it holds. */
const inputs: Readonly<Record<string, readonly [label: string, dataType: string]>> = {
  text: ['Text', 'string'],
  number: ['Number', 'number'],
  currency: ['Money', 'currency'],
  date: ['Date', 'date'],
  select: ['Choice', 'enum'],
  checklist: ['Checklist', 'checklist'],
  links: ['Links', 'links'],
  table: ['Table', 'table'],
  ai: ['Written by AI', 'string'],
};

function fillOptions(id: string, first: string, choices: readonly Choice[], chosen = ''): void {
  const list = find(id);
  const given = choices.map(({ value, label }) => new Option(label, value, false, value === chosen));
  list?.replaceChildren(...(first ? [new Option(first, '')] : []), ...given);
}
const asChoices = (fields: readonly AvailableField[]): Choice[] =>
  fields.map(({ key, label, dataType }) => ({ value: key, label: `${label} (${dataType || 'text'})` }));

export async function _ccPopulateExisting(type: string, _id?: string, chosen = ''): Promise<void> {
  if (!find('ccbExisting')) return;
  const fields = await _ccAvailableFields(type);
  _ccExistingMeta = new Map(fields.map((one) => [one.key, one]));
  fillOptions('ccbExisting', fields.length ? 'Pick a field to surface...' : 'No existing fields found', asChoices(fields), chosen);
}

export async function _ccPopulateBound(type: string, id: string, chosen: Block['binding'] = undefined): Promise<void> {
  const record = on._entityDetailState?.record;
  if (!find('ccbRel')) return;
  const relations = record ? _ccRelationsFor(type, record) : [];
  if (!relations.length) {
    fillOptions('ccbRel', 'No related records on this entity', []);
    return fillOptions('ccbRelField', '—', []);
  }
  const choices = relations.map(({ rel, label }) => ({ value: rel, label }));
  fillOptions('ccbRel', '', choices, chosen?.relation ?? relations[0]!.rel);
  await _ccPopulateRelFields(type, id, chosen?.field);
}

/** Offers the live lists that a card of this type can show. */
export function _ccPopulateComponents(type: string, _id?: string, chosen = ''): void {
  const components = _ccComponentsFor(type).map(({ id, label }) => ({ value: id, label }));
  fillOptions('ccbComponent', components.length ? 'Pick a component...' : 'No components available', components, chosen);
}

export async function _ccPopulateRelFields(_type: string, _id?: string, chosen = ''): Promise<void> {
  if (!find('ccbRelField')) return;
  const [name, record] = [valueOf('ccbRel'), on._entityDetailState?.record];
  const relation = Object.hasOwn(_CC_RELATIONS, name) ? _CC_RELATIONS[name] : undefined;
  _ccRelFieldMeta = new Map();
  if (!relation) return fillOptions('ccbRelField', '—', []);
  fillOptions('ccbRelField', 'Loading...', []);
  const related = record ? _ccRefId(record, name) : '';
  const fields = await _ccAvailableFields(relation.targetType, related ? await _ccFetchRecord(relation.targetType, related) : null);
  if (valueOf('ccbRel') !== name) return;
  _ccRelFieldMeta = new Map(fields.map((one) => [one.key, one]));
  fillOptions('ccbRelField', fields.length ? 'Pick a field...' : 'No fields found', asChoices(fields), chosen);
}

/** Shows the part of the dialog that belongs to what was picked. */
export function _ccBlockKindChange(type: string, id: string): void {
  const kind = valueOf('ccbKind');
  const shown = { ccbExistingWrap: 'existing', ccbFieldWrap: 'field', ccbBoundWrap: 'bound', ccbComponentWrap: 'component' };
  for (const [part, of] of Object.entries(shown)) find<HTMLElement>(part)?.toggleAttribute('hidden', of !== kind);
  find<HTMLElement>('ccbLabel')
    ?.closest('.field')
    ?.toggleAttribute('hidden', kind === 'existing');
  if (kind === 'bound' && !find('ccbRel')?.options.length) void _ccPopulateBound(type, id);
  _ccBlockInputChange();
}

export function _ccBlockInputChange(): void {
  const input = valueOf('ccbInput');
  find<HTMLElement>('ccbOptions')
    ?.closest('.field')
    ?.toggleAttribute('hidden', input !== 'select' && input !== 'table');
  find<HTMLElement>('ccbAiWrap')?.toggleAttribute('hidden', input !== 'ai');
  if (input === 'ai') _ccAiSourceChange();
}

const kindOf = ({ binding, component, key }: Block): string => (binding ? 'bound' : component ? 'component' : key ? 'field' : 'existing');

function bodyOf(type: string, id: string, block: Block): Html {
  const { label, input = 'text', options, columns, display, prompt, promptName } = block;
  const inputChoices = Object.entries(inputs).map(([value, [name]]) => ({ value, label: name }));
  const sources = [
    { value: 'custom', label: 'My own instruction' },
    { value: 'saved', label: 'A saved prompt' },
  ];
  const styles = ['pills', 'list', 'table'].map((value) => ({ value, label: value.charAt(0).toUpperCase() + value.slice(1) }));
  return html`${select({ label: 'Shows', value: kindOf(block), choices: kinds, change: call('_ccBlockKindChange', type, id), disabled: Boolean(block.key), more: { id: 'ccbKind' } })}
    ${field({ label: 'Label', value: label, more: { id: 'ccbLabel' } })}
    <div id="ccbExistingWrap">${select({ label: 'Field', choices: [], more: { id: 'ccbExisting' } })}</div>
    <div id="ccbFieldWrap">
      ${select({ label: 'Kind', value: input, choices: inputChoices, change: call('_ccBlockInputChange'), disabled: Boolean(block.key), more: { id: 'ccbInput' } })}
      ${field({ label: 'Names', value: (columns?.length ? columns : options)?.join(', '), more: { id: 'ccbOptions', placeholder: 'With commas between them' } })}
      <div id="ccbAiWrap">${select({ label: 'Prompt', value: promptName ? 'saved' : 'custom', choices: sources, change: call('_ccAiSourceChange'), more: { id: 'ccbAiSource' } })}
        ${textArea({ label: 'Instruction', value: prompt, rows: 4, more: { id: 'ccbPrompt' } })}
        ${select({ label: 'Saved prompt', choices: [], more: { id: 'ccbPromptName', 'data-sel': promptName } })}
        <p class="hint" id="ccbAiSavedHint">Saved prompts stand in Settings → Integrations → AI.</p></div>
    </div>
    <div id="ccbBoundWrap">${select({ label: 'Of the', choices: [], change: call('_ccPopulateRelFields', type), more: { id: 'ccbRel' } })}${select({ label: 'Field', choices: [], more: { id: 'ccbRelField' } })}</div>
    <div id="ccbComponentWrap">${select({ label: 'List', choices: [], change: call('_ccCompPickChange'), more: { id: 'ccbComponent' } })}
      <div id="ccbCompStyleWrap">${select({ label: 'Shown as', value: display?.style ?? 'pills', choices: styles, more: { id: 'ccbCompStyle' } })}</div>
      <div id="ccbCompFields"></div></div>`;
}

/** Opens the dialog in which a line of a fields card is made or changed. */
export function _ccBlockModal(cardId: string, type: string, id: string, block?: Block): void {
  const start: Block = block ?? { id: '' };
  let isTyped = false;
  const dialog = openDialog({
    id: 'ccBlockModal',
    title: block ? 'Edit the field' : 'Add to the card',
    width: 500,
    body: bodyOf(type, id, start),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_ccBlockSave', cardId, type, start) }),
    ],
  });
  dialog.addEventListener('input', () => (isTyped = true));
  keepsTyped(dialog, () => isTyped);
  void _ccPopulateExisting(type, id);
  if (start.binding) void _ccPopulateBound(type, id, start.binding);
  _ccPopulateComponents(type, id, start.component);
  preselect(start.display?.fields);
  void _ccCompPickChange();
  _ccBlockKindChange(type, id);
}

/** Names that a new field may not take: the app keeps something of its own there. */
const reserved = ['id', 'createdAt', 'updatedAt', 'owner', 'createdBy'].map((key) => ({ key }));

/** What else shows the field, such as a list, heads it by its key: that keeps every letter of the label. */
function freeKey(type: string, label: string, taken: readonly { key: string }[]): string {
  const key = fieldKey(label) || 'field';
  // Nor one that older records keep something under: lists would leave it out as a copy.
  const used = new Set([...taken.map((one) => one.key), ...(fieldsOf(SUPERSEDED, type) ?? [])].map(plainField));
  if (on.isSystemField(type, key, {})) used.add(plainField(key));
  let free = key;
  for (let count = 2; used.has(plainField(free)); count += 1) free = `${key}_${count}`;
  return free;
}

async function newField(type: string, label: string, known: Block): Promise<Block | string> {
  if (!label) return 'Give the field a label.';
  const input = known.input ?? (valueOf('ccbInput') || 'text');
  const names = valueOf('ccbOptions')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);
  const dataType = known.dataType ?? inputs[input]?.[1] ?? 'string';
  const isSaved = input === 'ai' && valueOf('ccbAiSource') === 'saved';
  const key = known.key ?? freeKey(type, label, [...(await _ccAvailableFields(type)), ...reserved]);
  const own = {
    ...(input === 'select' && { options: names }),
    ...(input === 'table' && names.length > 0 && { columns: names }),
    ...(input === 'ai' && (isSaved ? { promptName: valueOf('ccbPromptName') } : { prompt: valueOf('ccbPrompt') })),
  };
  const { promptName: _promptName, prompt: _prompt, ...rest } = known;
  const listed = own.options ?? own.columns;
  const options = listed && { options: listed };
  if (!known.key) await _ccRegisterField(type, key, { label, dataType, input, comp: 'field', origin: 'local', ...options });
  // Other cards that show the field take its choices and columns from there.
  const defined = known.key && options && _fieldDefsCache[`${type}:${key}`];
  if (defined) await _fieldDefSet(type, key, { ...defined, ...options });
  return { ...rest, key, label, input, dataType, ...own };
}

/** The block that the dialog describes, or what is missing. */
async function blockFrom(type: string, known: Block): Promise<Block | string> {
  const [kind, label] = [valueOf('ccbKind'), valueOf('ccbLabel')];
  const id = known.id || newId('b');
  if (kind === 'existing') {
    const chosen = _ccExistingMeta.get(valueOf('ccbExisting'));
    return chosen ? { id, ...chosen } : 'Pick a field first.';
  }
  if (kind === 'bound') {
    const [relation, chosen] = [valueOf('ccbRel'), _ccRelFieldMeta.get(valueOf('ccbRelField'))];
    return chosen
      ? { id, label: label || chosen.label, dataType: chosen.dataType, binding: { relation, field: chosen.key } }
      : 'Pick a field first.';
  }
  if (kind === 'component') {
    const component = valueOf('ccbComponent');
    const fields = [...document.querySelectorAll<HTMLInputElement>('#ccbCompFields .ccb-cf:checked')].map((tick) => tick.value);
    return component ? { id, label, component, display: { style: valueOf('ccbCompStyle') || 'pills', fields } } : 'Pick a component first.';
  }
  return newField(type, label, { ...known, id });
}

/** A double click on Save means one line, and one new field. */
let isSaving = false;

export async function _ccBlockSave(cardId: string, type: string, known: Block): Promise<void> {
  if (isSaving) return;
  isSaving = true;
  try {
    const block = await blockFrom(type, known);
    if (typeof block === 'string') return void showToast({ kind: 'warning', title: block });
    const isSaved = await changeBlocks(type, cardId, (blocks) =>
      known.id ? blocks.map((one) => (one.id === known.id ? block : one)) : [...blocks, block],
    );
    if (isSaved) document.querySelector<HTMLDialogElement>('#ccBlockModal')?.close();
  } finally {
    isSaving = false;
  }
}
