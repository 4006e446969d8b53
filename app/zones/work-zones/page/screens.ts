import { expose } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import * as inside from './inside.ts';
import { addToWorkZone } from './panel/state.ts';
import './work-zones.css';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);
addToWorkZone({
  account: (cid, { zone }) => html`${inside._zvCompanyAboutLink(cid, zone)}${inside._zvDemoPlanLink(cid, zone)}`,
});

export { open } from './panel/panel.ts';
export { openSheet } from './sheet/sheet.ts';
export { openWalk } from './walk/walk.ts';
