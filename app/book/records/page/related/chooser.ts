import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, iconButton, openDialog } from '#core/page/kit.ts';
import { groupsOf } from './groups.ts';
import { _rrColLabel, columnsOf, keepChoice, offeredKeys } from './columns.ts';

interface Chooser {
  type: string;
  recordId: string;
  offered: string[];
  /** The ticked columns in their order. */
  keys: string[];
  dialog: HTMLDialogElement;
}
let open: Chooser | undefined;

function line({ type, keys }: Chooser, key: string): Html {
  const at = keys.indexOf(key);
  const up = at > 0 && iconButton({ label: 'Further left', icon: 'arrowup', small: true, press: call('_rrColsUp', key) });
  return html`<div class="column-line">${checkbox({ label: _rrColLabel(key, type), checked: at >= 0, change: call('_rrColsTick', key, checked) })}<span class="grow"></span>${up}</div>`;
}

function draw(chooser: Chooser): void {
  const { keys, offered, dialog } = chooser;
  const place = dialog.querySelector('#rrColumns');
  if (place) place.innerHTML = html`${[...keys, ...offered.filter((key) => !keys.includes(key))].map((key) => line(chooser, key))}`.text;
}

/** Offers the columns of a group of linked records. */
export function _rrColsOpen(type: string): void {
  const page = on._entityDetailState;
  const records = groupsOf(type)?.map(({ record }) => record) ?? [];
  if (!page) return;
  const dialog = openDialog({
    title: 'Columns',
    width: 320,
    body: html`<div id="rrColumns" class="column-lines"></div>${checkbox({ label: 'Use them in every list', more: { id: 'rrEverywhere' } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('_rrColsSave', type) }),
    ],
    closed: () => (open = undefined),
  });
  open = {
    type,
    recordId: page.id,
    dialog,
    offered: offeredKeys(type, records),
    keys: columnsOf(type, page.id, records).map(({ key }) => key),
  };
  draw(open);
}

export function _rrColsTick(key: string, ticked: boolean): void {
  if (!open) return;
  open.keys = ticked ? [...open.keys, key] : open.keys.filter((one) => one !== key);
  draw(open);
}

export function _rrColsUp(key: string): void {
  const at = open?.keys.indexOf(key) ?? -1;
  if (!open || at < 1) return;
  open.keys.splice(at - 1, 0, ...open.keys.splice(at, 1));
  draw(open);
}

/** Keeps the chosen columns, for this record or for every one. */
export async function _rrColsSave(type: string): Promise<void> {
  if (!open) return;
  const { recordId, keys, dialog } = open;
  keepChoice(type, recordId, keys, dialog.querySelector<HTMLInputElement>('#rrEverywhere')?.checked === true);
  dialog.close();
  await on._entityDetailRefresh();
}
