import { thisWindow } from '#core/page/data-change.ts';
import { expose, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { shownPanel, touches } from '#core/page/panels.ts';
import { TABLE } from '../shared/website.ts';
import { followOthers, load } from './builder/load.ts';
import { saveNow, touch } from './builder/saving.ts';
import { mount, S } from './builder/state.ts';
import * as inside from './inside.ts';
import { refreshStatus } from './launch/deeds.ts';
import './websites.css';

export { wizard } from './launch/deeds.ts';

/** What the walkthrough works on, and scripts of the page. */
interface BuilderPage {
  S: typeof S;
  mount: typeof mount;
  get(path: string): Promise<unknown>;
  saveNow: typeof saveNow;
  touch: typeof touch;
}
const _wsBuilder: BuilderPage = { S, mount, get: async (path) => (await fetch(path)).json(), saveNow, touch };

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    readonly _wsBuilder: BuilderPage;
  }
}
expose({ ...inside, _wsBuilder });

// At once, also while a field has the focus: the next key would store this window's older copy.
wrap('_zvDataChanged', 'websites', (before) => (tables = {}, by = {}) => {
  before(tables, by);
  if (shownPanel() === 'website' && by[TABLE] !== thisWindow && touches(new Set(Object.keys(tables)), [TABLE])) void followOthers();
});

/** Shows the builder with the site that was open last. */
export async function openWebsites(place: HTMLElement): Promise<void> {
  if (!mount()) place.innerHTML = html`<div id="wsMount"></div>`.text;
  // The walkthrough may have sent the user to Settings, and tells what was done there.
  await (S.wiz ? refreshStatus() : load(true));
}
