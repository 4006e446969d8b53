import { call, checked, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { chip } from '#core/page/kit/marks.ts';
import { _lmEnsurePages, type LayoutEntry, type LayoutPage } from '../../shared/layout.ts';
import { titleOf } from '../layout/labels.ts';
import { _lmAutoSave } from './autosave.ts';
import { _layoutMgrState, entryOf } from './state.ts';

const usualAccent = '#6366f1';

/** A card's own accent, title and starting fold. They are stored without drawing the tile anew, which would take the caret out of the title. */
export function _lmChromeRow(sec: LayoutEntry, key: string): Html {
  const accent = {
    type: 'color',
    value: sec.accent || usualAccent,
    title: 'Accent colour for this card',
    'aria-label': 'Accent colour for this card',
    oninput: call('_lmSetAccent', key, value),
  };
  const clear = iconButton({
    label: 'Remove the accent',
    icon: 'close',
    small: true,
    press: call('_lmSetAccent', key, ''),
    more: { hidden: !sec.accent },
  });
  const title = {
    type: 'text',
    maxlength: 60,
    value: sec.title ?? '',
    placeholder: titleOf({ ...sec, title: '' }),
    title: 'Rename this card here — blank keeps the default',
    'aria-label': 'Title',
    oninput: call('_lmSetTitle', key, value),
  };
  const fold = { type: 'checkbox', class: 'chk', checked: sec.collapsed === true, onchange: call('_lmSetFold', key, checked) };
  return html`<div class="lm-chrome"><input${attributes(accent)} />${clear}<input${attributes(title)} />
    <label class="tick" title="Start this card folded — the reader can still open it, and that choice sticks"><input${attributes(fold)} />fold</label></div>`;
}

export function _lmSetAccent(key: string, accent: string): void {
  const entry = entryOf(key);
  if (!entry) return;
  if (accent) entry.accent = accent;
  else delete entry.accent;
  // Drawn anew, the field would close the palette in which the color is still being chosen.
  const row = document.querySelector(`.lm-tile[data-key="${CSS.escape(key)}"] .lm-chrome`);
  row?.querySelector('button')?.toggleAttribute('hidden', !accent);
  const field = row?.querySelector<HTMLInputElement>('[type=color]');
  if (field && !accent) field.value = usualAccent;
  _lmAutoSave();
}

export function _lmSetTitle(key: string, title: string): void {
  const entry = entryOf(key);
  if (!entry) return;
  entry.title = title.trim().slice(0, 60);
  _lmAutoSave();
}

export function _lmSetFold(key: string, folded: boolean): void {
  const entry = entryOf(key);
  if (!entry) return;
  entry.collapsed = folded;
  _lmAutoSave();
}

function pages(): LayoutPage[] {
  return _layoutMgrState ? _lmEnsurePages(_layoutMgrState.layout) : [];
}

/** Moves a card to another page; only a record with several has it. */
export function _lmMovePageSelect(rawKey: string, curPage: string): Html | '' {
  const all = pages();
  if (all.length < 2) return '';
  const options = all.map(
    ({ id, label }) => html`<option${attributes({ value: id, selected: id === curPage })}>${label || 'Page'}</option>`,
  );
  return html`<select${attributes({ title: 'Move card to page', 'aria-label': 'Move card to page', onchange: call('_lmMoveToPage', rawKey, value) })}>${options}</select>`;
}

/** The other pages on which a card may show as well. */
export function _lmAlsoControl(rawKey: string, sec: LayoutEntry): Html | '' {
  const all = pages();
  const others = all.filter(({ id }) => id !== (sec.page || all[0]?.id));
  if (!others.length) return '';
  const one = ({ id, label }: LayoutPage): Html => {
    const on = sec.alsoPages?.includes(id) === true;
    const more = { title: `Also show this card on ${label || 'page'}` };
    return chip({ label: `${on ? '✓' : '+'} ${label || 'Page'}`, on, press: call('_lmToggleAlso', rawKey, id), more });
  };
  return html`<div class="lm-also">also on: ${others.map(one)}</div>`;
}
