import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { button } from '#core/page/kit/button.ts';
import { field, select, textArea } from '#core/page/kit/field.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { isCounted } from '#book/records/shared/columns.ts';
import { _edtIsMulti } from '#book/records/shared/long-text.ts';
import { fmtPhoneUS } from '#book/records/shared/phone-number.ts';
import { isCompanion, isRefType } from '#book/records/shared/ref-routes.ts';
import { withTagsWritten } from '#book/records/shared/tags.ts';
import { choicesOf } from '../../shared/field-choices.ts';
import { fieldLabel } from '../core/core-types.ts';
import { isSystemField } from '../core/system-field.ts';
import { _edtFieldType } from '../fields/field-type.ts';
import { moneyText } from '../fields/stored.ts';
import { writeValue } from '../fields/write-value.ts';
import { keptRows } from './extra-rows.ts';
import { _edtFieldKeys, _edtGroupKeys, isFile, keptApart, leftOut } from './field-keys.ts';
import { eyeLooks, willHide } from './hide.ts';

/** What the card of an event's public page edits, while the record has that card. */
const ofEventPage: ReadonlySet<string> = new Set(
  'date time timezone location locationurl address description capacity eventformat joinurl fromname replyto'.split(' '),
);

function isPageOwned(key: string): boolean {
  const shown = on._entityDetailState?.layout?.some(({ type, enabled }) => type === 'event_page' && enabled);
  return Boolean(shown && SECTION_REGISTRY['event_page']) && ofEventPage.has(key.toLowerCase());
}

function pageOwnedRow(label: string, value: Html): Html {
  const where = 'Edited on the Registration Page card — saving there updates this record';
  return html`<div class="cell full locked"><div class="over">${label}<span title="${where}">${icon('pencil', 'xs')}</span></div><div class="val">${value}</div></div>`;
}

function eye(type: string, key: string): Html {
  const hidden = willHide(type, key);
  const { sign, tip } = eyeLooks[hidden ? 'hidden' : 'shown'];
  return html`<button${attributes({ type: 'button', class: hidden ? 'eye late' : 'eye', title: tip, 'aria-label': tip, onclick: call('_edtHideToggle', type, key, element) })}>${sign}</button>`;
}

/** What points at another record is chosen, never typed. */
export function refCell(key: string, fieldType: string, { type, id, record }: CardContext, label?: string): Html {
  const now = String(record[key] ?? '');
  const press = { type: 'button', class: 'val', 'data-ref': key, onclick: call('_refPick', type, id, key, fieldType, now) };
  return html`<div class="cell"><div class="over">${label ?? html`${fieldLabel(type, key)}${eye(type, key)}`}</div><button${attributes(press)}>${now || 'Choose…'}</button></div>`;
}

/** One field of the form. References are not typed: they are shown as they stand. */
function row(key: string, context: CardContext): Html {
  const { type, record } = context;
  const value = record[key];
  const label = fieldLabel(type, key);
  const multi = _edtIsMulti(key, String(value ?? ''));
  const fieldType = _edtFieldType(key, value, type);
  if (isRefType(fieldType)) return refCell(key, fieldType, context);
  if (isSystemField(type, key, record) || isCounted(type, key) || isFile(value))
    return on._zvLockedRow(label, value, multi ? 'grid-column:1/-1' : '');
  if (isPageOwned(key)) return pageOwnedRow(label, writeValue(key, value, fieldType));
  const describe =
    /description/i.test(key) &&
    html`<button${attributes({ type: 'button', class: 'ai', title: 'Generate a brief with AI', onclick: call('_edtAiDescribe', key) })}>${icon('sparkle', 'xs')}Populate via AI</button>`;
  const end = html`${describe}${eye(type, key)}`;
  const options = {
    label,
    name: key,
    value: String(value ?? ''),
    over: true,
    full: /^(email|url)$/.test(fieldType),
    end,
    more: key.toLowerCase() === 'owner' ? { list: 'ownerNames' } : on._fmLabelInput(type, key),
  };
  if (typeof value === 'boolean')
    return select({
      ...options,
      choices: [
        { value: 'true', label: 'Yes' },
        { value: 'false', label: 'No' },
      ],
    });
  const choices = choicesOf(type, key, options.value, on._fmChoicesOf(type, key));
  if (choices) return select({ ...options, choices: choices.map((one) => ({ value: one, label: one || 'None' })) });
  if (multi) return textArea(options);
  if (fieldType === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(options.value)) return field({ ...options, type: 'date' });
  if (fieldType === 'phone') return field({ ...options, value: fmtPhoneUS(value), more: { class: 'num' } });
  if (fieldType === 'currency') return field({ ...options, value: moneyText(options.value), more: { class: 'num' } });
  return field(/^(number|percent)$/.test(fieldType) ? { ...options, more: { class: 'num' } } : options);
}

/** The fields of a record to type in: the declared ones, what else it holds, and what the app keeps. */
export function _edtDetailsForm(given: CardContext): Html {
  const context = { ...given, record: { ...given.record, ...withTagsWritten(given.record) } };
  const { type, record } = context;
  const left = leftOut(type);
  const own = Object.keys(record).filter(
    (key) =>
      !key.startsWith('_') &&
      key !== 'id' &&
      !/^(name|links)$/i.test(key) &&
      !isCompanion(key, record[key], record) &&
      !left.has(key.toLowerCase()),
  );
  const declared = _edtFieldKeys(type);
  const known = new Set(own.map((key) => key.toLowerCase()));
  // Lists have cards of their own: nobody types them, and the card doesn't show them either.
  const keys = [...own, ...declared.filter((key) => !known.has(key.toLowerCase()))].filter(
    (key) => !record[key] || typeof record[key] !== 'object',
  );
  const { main, more, sys } = keptApart(_edtGroupKeys(keys, type), type, record);
  return html`<div class="form" id="edtForm">
    ${field({ label: 'Name', name: 'name', value: String(record['name'] ?? ''), over: true, full: true })}
    ${[...main, ...more].map((key) => row(key, context))}
    <div id="edtNewFields"></div>
    <div class="full">${button({ label: 'Add a field', icon: 'plus', small: true, press: call('_edtAddFieldRow') })}</div>
    ${keptRows(sys.map((key) => row(key, context)))}
    <datalist id="ownerNames"></datalist>
  </div>`;
}

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** How many fields were added to the open form. */
    _edtNewFieldN: number;
  }
}
Object.assign(window, { _edtNewFieldN: 0 });

/** Adds a line for a field that the record doesn't have yet: its name and its value. */
export function _edtAddFieldRow(): void {
  const area = document.getElementById('edtNewFields');
  if (!area) return;
  const at = ++on._edtNewFieldN;
  const cell = (name: string, label: string): Html => field({ label, name: `${name}${at}`, over: true, more: { placeholder: label } });
  area.insertAdjacentHTML('beforeend', html`${cell('newName', 'New field name')}${cell('newValue', 'Value')}`.text);
  area.querySelector<HTMLElement>(`[name=newName${at}]`)?.focus();
}
