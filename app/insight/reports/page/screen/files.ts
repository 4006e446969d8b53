import { ask } from '#core/page/ask.ts';
import { download } from '#core/page/download.ts';
import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { copyText } from '#core/page/copy-text.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { request, type Refused, type Route } from '#core/shared/route.ts';

/** Asks the server for a file and hands it to the user. Gives the sentence that says why there is none. */
export async function saveFile<Sent>(from: Route<Sent, never>, sent: Sent, name: string): Promise<string> {
  const { path, body = '' } = request(from, sent);
  // A PDF takes some seconds, in which the button would seem dead.
  const working = showToast({ kind: 'loading', id: 'report-file', title: `Writing ${name}…`, persistent: true });
  try {
    const answer = await fetch(path, { method: from.method, body, headers: { 'content-type': 'application/json' } });
    if (answer.ok) {
      await download(name, await answer.blob());
      return '';
    }
    const { error } = (await answer.json().catch(() => ({}))) as Partial<Refused>;
    return error || String(answer.status);
  } catch (error) {
    return (error as Error).message;
  } finally {
    dismissToast(working);
  }
}

/** Keeps a copy for a day and shows the link to it in a status line. */
export async function shareIn<Sent>(line: HTMLElement, at: Route<Sent, { ok: true; url: string }>, sent: Sent): Promise<void> {
  line.textContent = 'Generating share link...';
  const answer = await ask(at, sent);
  if (!answer.ok) return void (line.textContent = `✗ ${answer.error || 'Share failed'}`);
  const link = `${location.origin}${answer.url}`;
  line.innerHTML = html`<span>🔗</span> Share link (valid 24h): <a href="${link}" target="_blank" rel="noopener noreferrer">${link}</a>
    ${button({ label: 'Copy', small: true, press: call('_rptCopyLink', link, element) })}`.text;
}

export async function _rptCopyLink(link: string, inside: Element): Promise<void> {
  const line = inside.closest('[role=status]');
  if (!(await copyText(link)) || !line) return;
  line.firstElementChild?.replaceChildren('✓');
  inside.replaceWith('Copied!');
}

/** A name that any disk takes. */
export const fileName = (title: string): string => title.replace(/[^\p{L}\p{M}\p{N}_.-]/gu, '_');
