/** Says which mails wait for the user's review, and who was left off. */
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { namesakes } from '#book/records/shared/namesakes.ts';
import type { QueuedMatches } from '../../shared/matches-routes.ts';

export const queuedTitle = ({ queued: { length } }: QueuedMatches): string =>
  length ? `${length} email${length === 1 ? ' is' : 's are'} waiting for your review.` : 'Nothing new to send.';

/** Whether a mail waits for the user, from now or from before. */
export const hasMailToReview = ({ queued, already }: QueuedMatches): boolean => queued.length > 0 || already.some(({ held }) => held);

export function queuedHtml({ queued, already, skipped, note }: QueuedMatches): Html {
  const hasZone = queued.some(({ zone }) => zone);
  const sameName = namesakes(queued, ({ name }) => name);
  const mail = (one: QueuedMatches['queued'][number]): Html => {
    const { name, email, listings, zone } = one;
    const link = zone ? 'Linked to their Rudi Zadu' : 'No Rudi Zadu link';
    return row({
      title: name || email || 'A buyer',
      detail: sameName.has(one) ? `${email} · ${link}` : link,
      figure: counted(listings, 'home'),
    });
  };
  const [waiting, had] = [already.filter(({ held }) => held), already.filter(({ held }) => !held)];
  return html`<p>Nothing has been sent.${queued.length > 0 && ` Each buyer gets one email with all their homes${hasZone ? ', linked to their Rudi Zadu' : ''}.`}</p>
    ${note && html`<p class="soon">${note}</p>`}${queued.map(mail)}
    ${waiting.length > 0 && html`<p>${counted(waiting.length, 'buyer has', 'buyers have')} these homes in an email that still waits for your review.</p>`}
    ${had.length > 0 && html`<p>${counted(had.length, 'buyer')} already had these homes, so they were left off.</p>`}
    ${skipped.map(({ name, why }) => html`<p class="soon">${name}: ${why}</p>`)}`;
}

/** Stands in a layer of its own, so that whoever queued them may draw their page anew at once. */
export function _mbResult(answer: QueuedMatches): void {
  openDialog({
    id: 'mbResult',
    title: queuedTitle(answer),
    width: 520,
    body: queuedHtml(answer),
    actions: html`${button({ label: 'Close', press: call('_dialogClose', element) })}
      ${hasMailToReview(answer) && button({ label: 'Review and send', kind: 'primary', press: call('_mbReview', element) })}`,
  });
}

export function _mbReview(pressed: Element): void {
  pressed.closest('dialog')?.close();
  void on._schedHeld();
}
