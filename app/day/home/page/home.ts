import { on } from '#core/page/handlers.ts';
import { openSidePanels, sidePanel } from './side-panel.ts';
import { html } from '#core/page/html.ts';
import { showNext } from './next.ts';

/** Draws the page once: what stands on it, the chat above all, may be in use elsewhere. */
export function openHome(place: HTMLElement): void {
  if (!place.childElementCount) {
    const recent = sidePanel('left', html`<h2>Recently viewed</h2>`, html`<div class="dash-rv-live"></div>`);
    place.innerHTML = html`<div id="dashCenter" style="--right-panel-width:0px">${recent}
      <div id="dashMain"><h1 id="dashHeroHead">What are you working on?</h1>${on._dashChatHtml()}<div id="dashNext"></div></div>
    </div>`.text;
    openSidePanels();
    on.renderQuickActions();
    on._zvChatSetInputMode();
  }
  on.renderRecentlyViewed();
  void refreshHome();
}

export async function refreshHome(): Promise<void> {
  const next = document.getElementById('dashNext');
  if (next) await showNext(next);
}
