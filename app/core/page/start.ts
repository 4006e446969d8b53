import { _bootStep } from './boot-step.ts';
import { on } from './handlers.ts';

/** Brings the page to life once every feature has joined it. */
export function start(): void {
  _bootStep('the footer', () => {
    document.getElementById('footerHome')?.addEventListener('click', () => on._inboxFooterMailClick());
    document.getElementById('dataNote')?.addEventListener('click', () => on._zvDataRefreshNow());
  });
  _bootStep('news from the server', () => on.connectSSE());
  if (new URLSearchParams(location.search).has('kit')) void import('./gallery/gallery.ts').then((gallery) => gallery.openGallery());
}
