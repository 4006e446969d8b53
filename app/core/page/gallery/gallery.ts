import '../style/gallery.css';
import { place } from '../frame.ts';
import { call, expose } from '../handlers.ts';
import { html } from '../html.ts';
import { button, cardGrid, pageHead } from '../kit.ts';
import { controls } from './controls.ts';
import { floating } from './floating.ts';
import { lists } from './lists.ts';
import { longLists, openLongLists } from './long.ts';
import { marks } from './marks.ts';

/** Shows every piece of the kit in each of its states, in place of the app's pages. */
export function openGallery(): void {
  const theme = new URLSearchParams(location.search).get('theme');
  if (theme) document.documentElement.dataset['theme'] = theme;
  const page = place('pages');
  page.classList.add('gallery');
  const actions = button({ label: 'Other theme', icon: 'palette', press: call('_kitTheme') });
  page.innerHTML = html`${pageHead({ title: 'Kit', actions })}${cardGrid([...marks(), ...controls(), ...floating(), ...lists(), ...longLists()])}`.text;
  openLongLists();
}

export function _kitTheme(): void {
  const { dataset } = document.documentElement;
  dataset['theme'] = dataset['theme'] === 'light' ? 'dark' : 'light';
}

declare module '../handlers.ts' {
  interface Handlers {
    _kitTheme: typeof _kitTheme;
  }
}
expose({ _kitTheme });
