/** Who clicked, opened or replied, and whom a rule marked hot. */
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, iconButton, row } from '#core/page/kit.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { takeOff } from '#core/page/take-off.ts';
import { showToast } from '#core/page/toast.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Refused } from '#core/shared/route.ts';
import type { EngagementSignal } from '#outreach/tracking/shared/track.ts';
import { clearHot, dismissSignal, type HotPerson } from '../shared/routes.ts';

/** Draws a part of the page anew; the focus stays where it was, and what was unfolded stays so. */
export function fill(id: string, content: Html): void {
  const place = document.getElementById(id);
  if (!place) return;
  const focusAgain = place.contains(document.activeElement) && rememberFocus();
  const unfoldAgain = rememberFolds(place);
  place.innerHTML = content.text;
  unfoldAgain();
  if (focusAgain) focusAgain(place);
}

const dot = (kind: string): Html => html`<i class="signal-dot of-${kind}"></i>`;
const when = (at = ''): string => (at ? new Date(at).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' }) : '');

function signalRow({ id, kind, who, email, subject, ruleName, entityType, entityId, createdAt }: EngagementSignal): Html {
  const did = kind === 'click' ? 'clicked a link' : kind === 'reply' ? 'replied to your email' : 'opened your email';
  return row({
    mark: dot(kind),
    title: `${who || email || 'Someone'} ${did}${phrase(' · ', subject)}`,
    detail: [ruleName, when(createdAt)].filter(Boolean).join(' · '),
    actions: iconButton({ label: 'Remove this signal', icon: 'close', small: true, press: call('_engDismiss', id) }),
    ...(entityType && entityId && { press: call('_openEntityPage', entityType, entityId) }),
  });
}

export function _engRenderSignals(signals: readonly EngagementSignal[]): void {
  fill(
    'engSignals',
    signals.length ? html`${signals.map(signalRow)}` : empty({ text: 'No signals yet. They appear here when a rule fires on a sync.' }),
  );
}

function hotRow({ type, id, name, email, company, hotAt, hotReason }: HotPerson): Html {
  return row({
    mark: dot('hot'),
    title: html`<span class="cut">${name || email || 'Someone'}<span class="muted">${phrase(' · ', company)}</span></span>`,
    detail: `${hotReason || 'Engaged'}${phrase(' · ', when(hotAt))}`,
    press: call('_openEntityPage', type, id),
    actions: iconButton({ label: 'Not hot any more', icon: 'close', small: true, press: call('_engUnhot', type, id) }),
  });
}

export function _engRenderHot(hot: readonly HotPerson[]): void {
  fill('engHot', hot.length ? html`${hot.map(hotRow)}` : empty({ text: 'Nobody hot yet. People show up here when a rule marks them.' }));
}

async function removed(answer: { ok: true } | Refused): Promise<void> {
  if (!answer.ok) showToast({ kind: 'error', title: 'Not removed', msg: answer.error });
  await on._engLoad();
}

export function _engDismiss(id: string): Promise<void> {
  return takeOff(id, async () => removed(await ask(dismissSignal, { id })));
}

export function _engUnhot(type: HotPerson['type'], id: string): Promise<void> {
  return takeOff(id, async () => removed(await ask(clearHot, { type, id })));
}
