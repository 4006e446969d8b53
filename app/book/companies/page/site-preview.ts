import { ask } from '#core/page/ask.ts';
import { show } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, openDialog } from '#core/page/kit.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';
import { siteFraming } from '../shared/site-text.ts';

export function showSiteBlocked(): void {
  show('sitePreviewFrame', false);
  show('sitePreviewBlocked', true);
}

/** Shows a website inside the app. A page can't tell whether a foreign one came in its frame, so the server asks the site. */
export async function showSitePreview(given: string): Promise<void> {
  const url = normalizeUrl(given).replace(/^http:/i, 'https:');
  const link = (label: string): Html =>
    html`<a class="btn small" href="${normalizeUrl(given)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
  const dialog = openDialog({
    id: 'sitePreviewPanel',
    title: 'Website',
    width: 1100,
    body: html`<p class="row"><span id="sitePreviewUrl" class="muted cut grow">${url}</span>${link('Open in the browser')}</p>
      <iframe id="sitePreviewFrame" title="Website" sandbox="allow-scripts" referrerpolicy="no-referrer" src="${url}"></iframe>
      <div id="sitePreviewBlocked" hidden>${empty({ text: 'This site can’t be shown inside the app.', action: link('Open the site') })}</div>`,
  });
  const answer = await ask(siteFraming, { url });
  if (dialog.open && !(answer.ok && answer.allowed)) showSiteBlocked();
}
