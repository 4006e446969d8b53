import { on } from './handlers.ts';
import { comesInTwo } from './whole-page.ts';

/** Brings the page to life once every feature has joined it. */
export function start(): void {
  comesInTwo(() => import('./second-halves.ts'));
  document.getElementById('footerHome')?.addEventListener('click', () => on._inboxFooterMailClick());
  document.getElementById('dataNote')?.addEventListener('click', () => on._zvDataRefreshNow());
  on.connectSSE();
  if (new URLSearchParams(location.search).has('kit')) void import('./gallery/gallery.ts').then((gallery) => gallery.openGallery());
}
