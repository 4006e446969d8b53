// The controls of each kind of block.
import { call, checked, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, pill, textArea } from '#core/page/kit.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { _rbTaskId } from '../shared/blocks.ts';
import { editors, type KindEditor } from './kinds.ts';
import { _rbFind, _roomState } from './state.ts';

type Draw = KindEditor['draw'];
type Column = [name: string, label: string, type?: 'date' | 'checkbox' | 'lines'];

function line(name: string, label: string): Draw {
  return (block, id) => field({ label, value: String(block[name] ?? ''), input: call('_rbSet', id, name, value) });
}

function rows(add: string, columns: Column[], fresh: () => BlockRow = () => ({})): Draw {
  return (block, id) => {
    const cell = (row: BlockRow, at: number, [name, label, type]: Column): Html => {
      if (type === 'checkbox') return checkbox({ label, checked: row[name] === true, change: call('_rbRow', id, at, name, checked) });
      const held = { label, value: String(row[name] ?? ''), input: call('_rbRow', id, at, name, value) };
      return type === 'lines' ? textArea(held) : field({ ...held, type });
    };
    const drawn = (block.rows ?? []).map(
      (row, at) => html`<div class="rb-row"><div class="grow">${columns.map((column) => cell(row, at, column))}</div>
        ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`,
    );
    const more = button({ label: add, icon: 'plus', small: true, press: call('_rbRowAdd', id, fresh()) });
    // Beside the row that it brings.
    return block.kind === 'updates' ? html`${more}${drawn}` : html`${drawn}${more}`;
  };
}

export function _rbPick(id: string, list: 'autoOff' | 'audIds', key: string, isIn: boolean): void {
  const block = _rbFind(id);
  if (block) block[list] = [...(block[list] ?? []).filter((other) => other !== key), ...(isIn ? [key] : [])];
}

export function _rbAutoToggle(id: string, stepId: string, isOn: boolean): void {
  _rbPick(id, 'autoOff', stepId, !isOn);
}

function autoSteps({ autoOff = [] }: Block, id: string): Html {
  return html`${_roomState.pf.autoSteps.map((step) => {
    const day = new Date(`${step.at}T12:00`).toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });
    return html`<label class="tick rb-step"><input type="checkbox" class="chk" ${!autoOff.includes(step.id) && 'checked'} onchange="${call('_rbAutoToggle', id, step.id, checked)}" />
      ${step.kind === 'intake' && pill('ZONE', 'green')}<span class="grow">${step.title || 'Meeting'}</span><time class="sm muted">${day}</time></label>`;
  })}`;
}

const link: Column[] = [
  ['label', 'Label'],
  ['url', 'Address'],
];
const controls: Record<string, Draw[]> = {
  tasks: [
    rows(
      'Add a step',
      [
        ['label', 'Step'],
        ['due', 'Due', 'date'],
        ['done', 'Done', 'checkbox'],
      ],
      () => ({ id: _rbTaskId(), label: '', due: '', done: false }),
    ),
    autoSteps,
  ],
  links: [rows('Add a link', [...link, ['blurb', 'Description'], ['image', 'Picture']])],
  video: [line('url', 'Address')],
  updates: [rows('Add an update', [['label', 'Update', 'lines']], () => ({ label: `${_zvTodayLocal()} · ` }))],
  schedule: [rows('Add a time', [['label', 'Time']]), line('calUrl', 'Booking link'), line('note', 'Note')],
};
for (const [kind, parts] of Object.entries(controls))
  editors.set(kind, { draw: (block, id) => html`${parts.map((draw) => draw(block, id))}` });
