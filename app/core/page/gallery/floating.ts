import { capital } from '#core/shared/capital.ts';
import { call, element, expose, on } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { button, card, field, openDialog, openFloat, openMenu, type MenuEntry } from '../kit.ts';
import { line } from './marks.ts';

const entries: MenuEntry[] = [
  { label: 'Open', icon: 'external' },
  {
    label: 'Move to folder',
    icon: 'folder',
    items: [
      { heading: 'Group' },
      { label: 'Harbor accounts', on: true },
      { label: 'Clinics', on: false },
      'line',
      { label: 'New group…', icon: 'plus' },
    ],
  },
  { label: 'Group', icon: 'tag', hint: 'G' },
  { label: 'Favourite', icon: 'star', disabled: true },
  'line',
  { label: 'Archive', icon: 'archive', hint: 'E' },
  { label: 'Delete', icon: 'trash', danger: true },
];

function openSample(look: 'dialog' | 'drawer'): void {
  const close = call('_dialogClose', element);
  const actions = [button({ label: 'Cancel', press: close }), button({ label: 'Delete', kind: 'primary', press: close })];
  openDialog({ title: 'Delete this folder?', body: html`<p>Its mail returns to the folders it came from.</p>`, actions, look });
}

function showToasts(): void {
  const undo = { label: 'Undo', js: call('_zvFooterEcho', 'success', 'Folder is back') };
  on.showToast({ kind: 'success', title: 'Folder deleted', msg: '3 messages released.', actions: [undo] });
  on.showToast({ kind: 'error', title: 'Could not open Ledger', msg: 'The application was not found.' });
  on.showToast({ kind: 'loading', title: 'Reading 14 price lists' });
  on.showToast({ kind: 'warning', title: 'Quote Q-2291 ends tomorrow', msg: 'Dana has opened it twice.' });
}

type Sample = 'menu' | 'popover' | 'dialog' | 'drawer' | 'confirm' | 'prompt' | 'toasts' | 'status';
const samples: Record<Sample, (from: HTMLElement) => unknown> = {
  menu: (from) => openMenu(from, entries, 'Sample'),
  popover: (from) =>
    openFloat(from, { label: 'New folder', content: html`<h3>New folder</h3>${field({ label: 'Name', value: 'Audits', bare: true })}` }),
  dialog: () => openSample('dialog'),
  drawer: () => openSample('drawer'),
  confirm: () => on.showConfirm('Delete 5 companies?', ['Their contacts stay.', 'Deals go with them.'], 'Delete'),
  prompt: () => on._zvAskP('Type WIPE to confirm', '', { ok: 'Reset', danger: true, hint: 'Nothing can bring the book back.' }),
  toasts: showToasts,
  status: () => on._procStatus('Checking price list 2027').done('Audit complete'),
};

export function _kitOpen(what: Sample, from: HTMLElement): void {
  samples[what](from);
}

export function floating(): Html[] {
  const names = Object.keys(samples) as Sample[];
  const one = (what: Sample): Html => {
    const label = capital(what);
    return button({ label, kind: 'line', press: call('_kitOpen', what, element), more: { id: `kit-${what}` } });
  };
  return [
    card({
      title: 'What floats',
      size: { columns: 4, cells: 2 },
      body: [line(...names.slice(0, 4).map(one)), line(...names.slice(4).map(one))],
    }),
  ];
}

declare module '../handlers.ts' {
  interface Handlers {
    _kitOpen: typeof _kitOpen;
  }
}
expose({ _kitOpen });
