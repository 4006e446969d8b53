import { place } from '../frame.ts';
import { html, type Html } from '../html.ts';
import { avatar, button, card, type Column, figure, logoTile, openList, openTable, row, rowsOf, stage } from '../kit.ts';
import { on } from '../handlers.ts';

interface Account {
  id: string;
  name: string;
  owner: string;
  reached: number;
  value: number;
}

const names = [
  'Corvane Cold Logistics',
  'Brightwater Orchards',
  'Marsvik Seafood',
  'Tessaly Biologics',
  'Fennimore Dairy',
  'Halden Pharma Wholesale',
];
const owners = ['Idris Kaya', 'Elin Hale', 'Callum Varga', 'Nora Moreau'];
const accounts = (count: number): Account[] =>
  Array.from({ length: count }, (_, at) => ({
    id: `Comp-${at}`,
    name: `${names[at % names.length]} ${at + 1}`,
    owner: owners[at % owners.length] ?? '',
    reached: (at % 5) + 1,
    value: 312_000 - at * 3,
  }));

const columns: Column<Account>[] = [
  {
    key: 'name',
    label: 'Company',
    width: 260,
    write: ({ name }) => html`<span class="row">${logoTile({ name, size: 20 })}<span class="strong cut">${name}</span></span>`,
  },
  {
    key: 'stage',
    label: 'Status',
    width: 130,
    filtered: true,
    write: ({ reached }) => (reached === 5 ? stage('Customer', 5, 'won') : stage('Evaluating', reached)),
  },
  {
    key: 'owner',
    label: 'Account team',
    width: 190,
    write: ({ owner }) => html`<span class="row">${avatar({ name: owner, size: 20 })}<span class="cut">${owner}</span></span>`,
  },
  {
    key: 'value',
    label: 'Open pipeline',
    width: 130,
    end: true,
    sorted: 'down',
    share: ({ value }) => Math.max(0, value / 312_000),
    write: ({ value }) => figure(`$${value.toLocaleString('en-US')}`),
  },
];

export function longLists(): Html[] {
  const slot = (id: string): Html => html`<div id="${id}"></div>`;
  return [
    card({ title: 'A table of 100,000 rows', size: { columns: 8, cells: 4 }, body: slot('kit-table') }),
    card({ title: 'A list', size: { columns: 4, cells: 4 }, body: slot('kit-list') }),
    card({ title: 'An empty table', size: { columns: 8, cells: 2 }, body: slot('kit-empty') }),
  ];
}

/** Fills the slots once they stand in the page. */
export function openLongLists(): void {
  const find = (id: string): HTMLElement => place('pages').querySelector(`#${id}`) as HTMLElement;
  const empty = html`<span><b class="strong">No companies yet.</b> Start with the list you already keep.</span>${button({ label: 'Import a spreadsheet', kind: 'primary' })}`;
  const open = ({ name }: Account): string => on.showToast({ title: name, kind: 'info' });
  openTable(find('kit-table'), { label: 'Companies', columns, rows: rowsOf(accounts(100_000)), empty, open, selected: () => {} });
  openTable(find('kit-empty'), { label: 'No companies', columns, rows: rowsOf<Account>([]), empty });
  openList(find('kit-list'), {
    label: 'Accounts',
    rows: rowsOf(accounts(200)),
    empty,
    open,
    write: ({ name, owner, value }) => row({ title: name, detail: owner, mark: logoTile({ name }), detailFigure: `$${value}` }),
  });
}
