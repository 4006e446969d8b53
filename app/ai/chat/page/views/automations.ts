import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { empty, tryAgain, waitingRows } from '#core/page/kit/waiting.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import type { Approval } from '#ai/agents/shared/proposal.ts';
import { automations } from '#outreach/automations/shared/routes.ts';
import { messageList } from '../thread/messages.ts';

const mostShown = 30;

function draw(content: Html): void {
  const list = messageList();
  if (!list || on._ZV_DOCK.view !== 'automations') return;
  const unfoldAgain = rememberFolds(list);
  list.innerHTML = content.text;
  unfoldAgain();
}

/** What the automations want to do, and may not without a yes. */
export async function _zvDockRenderAutomations(): Promise<void> {
  if (!messageList()?.querySelector('.dock-approval')) draw(waitingRows({ rows: 2, marks: false }));
  const answer = await ask(automations, {});
  if (!answer.ok) return draw(empty({ text: answer.error, alert: true, action: tryAgain(call('_zvDockRenderAutomations')) }));
  const { pending } = answer;
  const line = (one: Approval): Html =>
    html`<div class="dock-approval"><p class="num muted sm">${on._zvAutoAgo(one.at ?? '')}</p>${on._autoApprovalRow(one)}</div>`;
  const all = on._autoApprovalList(pending, line);
  const rows = all.slice(0, mostShown);
  const label = all.length > mostShown ? `See all ${pending.length}` : 'Open the automations';
  const more =
    !on.__zvDockOnly && html`<div class="acts">${button({ label, small: true, press: call('goPanel', 'config:automations') })}</div>`;
  draw(html`${rows.length ? html`<div class="dock-approvals">${rows}</div>` : empty({ text: 'Nothing waits for your approval.' })}${more}`);
}
