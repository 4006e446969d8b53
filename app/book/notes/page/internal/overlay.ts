import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';

const prefix = 'custom_entity';

function content(): Html {
  try {
    return on._aiInsightsCardHtml(prefix);
  } catch (error) {
    console.error('[ai insights]', error);
  }
  return html`<p>AI insights unavailable.</p>`;
}

/** Shows the whole AI assistant of a record over its page. */
export function _aiInsightsModal(): void {
  const earlier = document.querySelector<HTMLDialogElement>('#aiInsightsOverlay');
  earlier?.close();
  earlier?.remove();
  const close = button({ label: 'Close', press: call('_dialogClose', element) });
  const opened = openDialog({ id: 'aiInsightsOverlay', title: 'AI insights', width: 700, body: content(), actions: close });
  opened.addEventListener('click', (press) => press.target === opened && opened.close());
  on._aiRenderPinnedPrompts(prefix);
}
