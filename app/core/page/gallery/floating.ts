import { call, element, expose } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { button, card, field, openDialog, openFloat, openMenu, type MenuEntry } from '../kit.ts';
import { line } from './marks.ts';

const entries: MenuEntry[] = [
  { label: 'Open', icon: 'external' },
  { label: 'Move to folder', icon: 'folder', items: [{ label: 'Harbor accounts', on: true }, { label: 'Clinics', on: false }, 'line', { label: 'New group…', icon: 'plus' }] },
  { label: 'Group', icon: 'tag', hint: 'G' },
  { label: 'Favourite', icon: 'star', disabled: true },
  'line',
  { label: 'Archive', icon: 'archive', hint: 'E' },
  { label: 'Delete', icon: 'trash', danger: true },
];

export function _kitOpen(what: 'menu' | 'popover' | 'dialog' | 'drawer', from: HTMLElement): void {
  const actions = [button({ label: 'Cancel', press: call('_dialogClose', element) }), button({ label: 'Delete', kind: 'primary', press: call('_dialogClose', element) })];
  const body = html`<p>Its mail returns to the folders it came from.</p>`;
  if (what === 'menu') openMenu(from, entries, 'Sample');
  else if (what === 'popover') openFloat(from, { label: 'New folder', content: html`<h3>New folder</h3>${field({ label: 'Name', value: 'Audits' })}` });
  else openDialog({ title: 'Delete this folder?', body, actions, look: what });
}

export function floating(): Html[] {
  const one = (label: string, what: Parameters<typeof _kitOpen>[0]): Html => button({ label, kind: 'line', press: call('_kitOpen', what, element), more: { id: `kit-${what}` } });
  const body = line(one('Menu', 'menu'), one('Popover', 'popover'), one('Dialog', 'dialog'), one('Drawer', 'drawer'));
  return [card({ title: 'What floats', size: { columns: 4, cells: 1 }, body })];
}

declare module '../handlers.ts' {
  interface Handlers {
    _kitOpen: typeof _kitOpen;
  }
}
expose({ _kitOpen });
