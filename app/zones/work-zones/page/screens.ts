import { expose } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import * as inside from './inside.ts';
import { title } from './files/chat-row.ts';
import { addToWorkZone } from './panel/state.ts';
import { load, targetsCard } from './targets/card.ts';
import { byId } from './tell.ts';
import './work-zones.css';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);
addToWorkZone({
  account: (cid, { zone }) => html`${inside._zvCompanyAboutLink(cid, zone)}${inside._zvDemoPlanLink(cid, zone)}`,
});
addToWorkZone({
  card: (id) =>
    html`${targetsCard(id)}<section class="card" aria-label="${title}"><header><h2>Chat and documents</h2></header><div id="wzAsk"></div></section>`,
  drawn: ({ zone: { id } }) => Promise.all([load(id), inside._zvWorkAskRow(byId('wzAsk'), id)]),
});

export { drawAccountZones } from './files/account-zones.ts';
export { follow, open } from './panel/panel.ts';
export { openSheet } from './sheet/sheet.ts';
export { openWalk } from './walk/walk.ts';
