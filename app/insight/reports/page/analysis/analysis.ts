import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import './analysis.css';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export async function openAnalysis(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#epMount'))
    place.innerHTML =
      html`<div id="epMount"></div><section id="epSends" class="card" hidden><header><h2>All tracked sends</h2></header><div id="trkBody"></div></section>`.text;
  await Promise.all([handlers._epLoad(), on._trackListRender('trkBody', '')]);
  // Any sooner, the figures above would push it down.
  place.querySelector<HTMLElement>('#epSends')!.hidden = false;
}
