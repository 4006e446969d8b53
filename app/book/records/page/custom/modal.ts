import { _ceEventFieldList, _evFieldKeysOf, shownTime, timeFields, zoneChoices } from '#day/calendar/shared/event-time.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { cellText } from '../../shared/cell-value.ts';
import { isCounted, labelOf } from '../../shared/columns.ts';
import { _edtIsMulti } from '../../shared/long-text.ts';
import { isRefType } from '../../shared/ref-routes.ts';
import { fields as _ceUniqueFields, heldUnder, type TypeDefinition } from '../../shared/type-definition.ts';
import { singularInSentence } from '../../shared/type-label.ts';
import { valueKindOf } from '../../shared/typed-field.ts';
import { _fmChoicesOf } from '../fields/declared.ts';
import { _fmLabelInput } from '../fields/labels.ts';
import { pressOnEnter } from '../press-on-enter.ts';
import { refField } from './ref-field.ts';
import { customDefinition, customType, editRecord } from './state.ts';

/** The fields of the form as it was opened. */
export let _ceModalFieldList: string[] = [];
/** The field that is asked as a time of day with its zone, or empty. */
export let _ceModalTimeKey = '';
/** The event that the form was opened with. */
let event: Partial<AnyRecord> = {};
/** What the form of a stored record said once it was drawn. */
let drawn: Partial<AnyRecord> | undefined;

/** A number is typed as text: of `70,25` a browser's own box for numbers makes 7025. */
const inputTypes: { readonly [kind: string]: string } = { date: 'date', email: 'email', phone: 'tel', url: 'url' };

function timeField(label: string): Html {
  const { t, z } = shownTime(event);
  return html`${field({ label, type: 'time', value: t, over: true, more: { id: 'cef_time_t' } })}
    ${select({ label: 'Time zone', value: z, choices: zoneChoices(z), over: true, more: { id: 'cef_time_z' } })}`;
}

function fieldHtml(key: string, def: TypeDefinition | null, record: Partial<AnyRecord>): Html {
  const label = def?.fieldLabels?.[key] ?? labelOf(key);
  const value = cellText(record[heldUnder(key)]);
  if (key === _ceModalTimeKey) return timeField(label);
  const declared = def?.fieldTypes?.[key] ?? '';
  const kind = valueKindOf(key, declared) === 'date' ? 'date' : declared;
  if (isRefType(kind)) return refField(customType(), key, kind, label, record);
  const given = { label, value, over: true, more: { id: `cef_${key}`, ...(key === _ceModalFieldList[0] && { autofocus: true }) } };
  const known = _fmChoicesOf(customType(), key);
  if (known) return select({ ...given, choices: [...new Set([...known, value])].map((one) => ({ value: one, label: one || 'None' })) });
  const type = inputTypes[kind] ?? 'text';
  return type === 'text' && _edtIsMulti(key, value)
    ? textArea(given)
    : field({ ...given, type: fits(type, value) ? type : 'text', more: { ...given.more, ..._fmLabelInput(customType(), key) } });
}

/** A value that the browser would not show in such a box is shown as text, so that it is not lost. */
const fits = (type: string, value: string): boolean => !value || type !== 'date' || /^\d{4}-\d\d-\d\d$/.test(value);

/** Opens the form of the type on screen: with the open record's values, or empty for a new record. */
export function _customEntityModalOpen(record: Partial<AnyRecord> | null = null): void {
  const [type, def] = [customType(), customDefinition()];
  drawn = undefined;
  editRecord(record?.id ?? '');
  const isEvent = def?.capabilities?.includes('event');
  const fields = isEvent ? _ceEventFieldList(def?.fields, record) : _ceUniqueFields(def?.fields);
  _ceModalFieldList = fields.filter((key) => !isCounted(type, key));
  _ceModalTimeKey = isEvent ? _evFieldKeysOf(record).time : '';
  event = record ?? {};
  const isOwn = !record && on._zvUiMode() === 'life';
  const dialog = openDialog({
    id: 'customEntityModal',
    width: 560,
    title: `${record ? 'Edit' : 'New'} ${singularInSentence(type, def ?? undefined)}`,
    body: html`<div class="form" id="customEntityModalFields">${_ceModalFieldList.map((key) => fieldHtml(key, def, record ?? {}))}</div>
      ${isOwn && html`<p class="hint">You are in Life: only you will see it</p>`}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_customEntitySave'), more: { id: 'customEntitySaveBtn' } }),
    ],
  });
  if (record?.id) drawn = _ceCollectModalRecord(def);
  pressOnEnter(dialog, 'customEntitySaveBtn');
  keepsTyped(dialog);
  dialog.addEventListener('close', () => editRecord(undefined));
}

export function _customEntityModalClose(): void {
  document.querySelector<HTMLDialogElement>('#customEntityModal')?.close();
}

function typed(id: string): string | undefined {
  return (document.getElementById(id) as HTMLInputElement | null)?.value.trim();
}

/** The record as the form holds it; a field that it doesn't show is left out, and keeps its stored value. */
export function _ceCollectModalRecord(def: TypeDefinition | null): Partial<AnyRecord> {
  const keys = _ceModalFieldList.length ? _ceModalFieldList : _ceUniqueFields(def?.fields);
  const values = keys.flatMap((key): [string, string | undefined][] => {
    const time = key === _ceModalTimeKey ? typed('cef_time_t') : undefined;
    return time === undefined ? [[heldUnder(key), typed(`cef_${key}`)]] : Object.entries(timeFields(event, time, typed('cef_time_z')));
  });
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

/** What is to be stored: all of a new record, and of another what was changed in the form. */
export function typedRecord(def: TypeDefinition | null): Partial<AnyRecord> {
  return changedSince(drawn, _ceCollectModalRecord(def));
}
