import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { card } from '#core/page/kit.ts';
import * as handlers from './handlers.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

export async function openLock(place: HTMLElement): Promise<void> {
  place.innerHTML = card({ title: 'App Lock', body: html`<div id="lockCardBody"></div>` }).text;
  await on._lockRenderCard();
}
