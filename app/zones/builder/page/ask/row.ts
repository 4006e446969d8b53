// The line of the builder's form from which a zone gets its chat and its business case.
import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, toggle } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { askCase, askSet, askStatus, type AskStatus } from '../../shared/ask/routes.ts';
import { customerZone, short } from '../../shared/ask/rules.ts';
import { byId, tell } from '../state.ts';

const place = (id: string): HTMLElement | null => document.querySelector(`.zv-ask[data-id="${CSS.escape(id)}"]`);

function drawn(id: string, state: AskStatus): Html {
  const { on: isOn, live, needsPublish, sections, chars, docs, docsUnread, docsOver, hasProductInfo } = state;
  const { caseOn, caseAvail, caseNeedsPublish } = state;
  const sources = [counted(sections.length, 'part') + ' of the page', docs.length > 0 && counted(docs.length, 'document')];
  const what = !chars
    ? 'Readers ask, and it answers from the page. There is nothing to answer from yet: write something, or tick documents.'
    : `Readers ask, and it answers from ${sources.filter(Boolean).join(' and ')} (${short(chars)} characters).`;
  const news = (waits: boolean, comes: boolean): Html | false =>
    waits && html` <b class="soon">${comes ? 'Goes live' : 'Changes'} with the next Publish.</b>`;
  const missing =
    caseOn && !caseAvail && html` <span class="soon">The page has nothing to make it from yet: add examples, prices or data.</span>`;
  return html`${toggle({ label: 'Ask the zone', checked: isOn, change: call('_zvZoneAskSet', id, checked) })}
    <p class="hint">${what}${news(needsPublish && (chars > 0 || live), isOn && !live)}</p>
    ${docsUnread.length > 0 && html`<p class="sm soon">Without text to read: ${docsUnread.join(', ')}.</p>`}
    ${docsOver.length > 0 && html`<p class="sm soon">No room left for: ${docsOver.join(', ')}.</p>`}
    ${isOn && !hasProductInfo && html`<p class="hint">It would answer better if your organization’s product information said what you sell.</p>`}
    <div class="rb-choices">${button({ label: `Documents it answers from${phrase(' (', docs.length > 0 && docs.length, ')')}`, kind: 'line', small: true, press: call('_zvZoneAskDocs', id) })}</div>
    ${toggle({ label: 'Business case', checked: caseOn, change: call('_zvZoneAskCase', id, checked) })}
    <p class="hint">What it changes, who has done it, the price and the next steps, in short.${missing}${news(caseNeedsPublish, caseOn)}</p>`;
}

/** Draws the row from an answer, unless the form has gone on to another zone. */
export function drawAsk(id: string, state: AskStatus): void {
  const row = place(id);
  if (row) row.innerHTML = state.eligible ? drawn(id, state).text : '';
}

async function fill(id: string): Promise<void> {
  const answer = await ask(askStatus, { id });
  if (answer.ok) drawAsk(id, answer);
}

/** Fills itself once it stands in the page. */
export function _zvZoneAskRow(room: Pick<Zone, 'id' | 'variant' | 'entityType'> | undefined, state?: AskStatus): Html {
  if (!room?.id || !customerZone(room)) return html``;
  if (!state) void fill(room.id);
  return html`<div class="zv-ask" data-id="${room.id}">${state ? drawn(room.id, state) : html`<p class="muted">Ask the zone...</p>`}</div>${on._zvZoneHlRow(room.id)}`;
}

async function change(route: typeof askSet, id: string, isOn: boolean): Promise<void> {
  const answer = await ask(route, { id, on: isOn });
  if (answer.ok) {
    drawAsk(id, answer);
    return on._rbLiveKick(true);
  }
  tell('error', 'Ask the zone', answer.error);
  await fill(id);
}

export function _zvZoneAskSet(id: string, isOn: boolean): Promise<void> {
  return change(askSet, id, isOn);
}

export function _zvZoneAskCase(id: string, isOn: boolean): Promise<void> {
  return change(askCase, id, isOn);
}

export const closeShelf = (): unknown => byId<HTMLDialogElement>('zvZaModal')?.close();
