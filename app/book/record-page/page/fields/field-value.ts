import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { isCounted, labelOf } from '#book/records/shared/columns.ts';
import { isSystemField } from '../core/system-field.ts';
import { statsOf } from '../band/stats.ts';
import { upButton } from '../details/pin-buttons.ts';
import { _detCellCtx } from './cell-context.ts';
import { writeValue } from './write-value.ts';

/** A value can be changed where it stands on the record's own page, when it is a plain one that people set. */
function isEditable(key: string, value: unknown): boolean {
  const here = _detCellCtx();
  // How an event is held is chosen on its page card, beside the link to join by.
  if (here === null || key === 'eventFormat' || typeof value === 'object') return false;
  return !isSystemField(here.t, key, on._edtRefCtx ?? {}) && !isCounted(here.t, key);
}

/** The marks by which a value is changed where it stands, for the element that holds it. */
export function editMarks(key: string, value: unknown, type: string): Record<string, unknown> {
  // As text: an attribute that is just `true` or `false` would say neither.
  return { 'data-fk': key, 'data-ftype': type, 'data-fraw': String(value ?? ''), 'data-fedit': '1', onclick: call('_zvInlineOpen', event) };
}

/** It doesn't stand among the stats yet. */
function canGoUp(key: string): boolean {
  return !statsOf(on._edtRefCtx?._type ?? '').some((stat) => stat.key.toLowerCase() === key.toLowerCase());
}

const longText = 60;

/** One line of a card: what the field is called, and its value. A long text takes a few. */
export function _edtRenderFieldVal(key: string, value: unknown, type: string, label: string = labelOf(key)): Html {
  const text = type === 'text' ? String(value) : '';
  const own = { class: text.length > longText || text.includes('\n') ? 'long' : 'cut' };
  const editable = isEditable(key, value);
  const edit =
    editable &&
    html`<span class="tools">${canGoUp(key) && upButton(on._edtRefCtx?._type ?? '', key)}${iconButton({ label: `Edit ${label}`, icon: 'pencil', small: true })}</span>`;
  return html`<div data-fk="${key}"><dt class="cut" data-flabel="1">${label}</dt><dd${attributes({ ...own, ...(editable && editMarks(key, value, type)) })}>${writeValue(key, value, type)}${edit}</dd></div>`;
}
