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
  if (theme) wear(theme === 'light');
  const page = place('pages');
  page.classList.add('gallery');
  const actions = button({ label: 'Other theme', icon: 'palette', press: call('_kitTheme') });
  page.innerHTML =
    html`${pageHead({ title: 'Kit', actions })}${cardGrid([...marks(), ...controls(), ...floating(), ...lists(), ...longLists()])}`.text;
  openLongLists();
}

function wear(light: boolean): void {
  const { dataset } = document.documentElement;
  dataset['theme'] = light ? 'light' : 'dark';
  if (light) dataset['light'] = '1';
  else delete dataset['light'];
}

export function _kitTheme(): void {
  wear(document.documentElement.dataset['theme'] !== 'light');
}

declare module '../handlers.ts' {
  interface Handlers {
    _kitTheme: typeof _kitTheme;
  }
}
expose({ _kitTheme });
