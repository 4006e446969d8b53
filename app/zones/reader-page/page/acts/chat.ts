// The chat that answers from the page and the owner's documents.
import { attributes, html } from '#core/page/html.ts';
import type { ChatTurn } from '#zones/hub/shared/extras.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { act, element } from '../base/act.ts';
import { send } from '../base/api.ts';
import { busy, byId, clear, say, submitOf, typedIn } from '../base/controls.ts';
import { asLink, button, errorLine, form, inRow, input, mdHtml, noteLine, submit, type Markup } from '../base/markup.ts';
import { redraw } from '../base/state.ts';

const turns: ChatTurn[] = [];
let isOpen = false;

export function chatPanel({ ask }: ZonePayload): Markup {
  if (!ask?.on) return '';
  const name = ask.name || 'zovira assistant';
  const said = turns.map(
    ({ role, content }) => html`<div class="zp-turn-of" data-role="${role}">${role === 'user' ? content : mdHtml(content)}</div>`,
  );
  return html`<div class="zp-chat">
    <section aria-label="${name}"${attributes({ hidden: !isOpen })}>
      <div class="zp-title"><b>${name}</b>${button('Close', act('toggleChat'), asLink)}</div>
      <div id="chatLog" role="log">${noteLine(`Answers come from this page and ${ask.owner ? `${ask.owner}’s` : 'its'} documents. An AI writes them, so check what matters.`)}${said}</div>
      ${form(act('askChat', element), [inRow(input('text', 'Ask about anything here…', { id: 'chatText', maxlength: 1000 }), submit('Ask')), errorLine()])}
    </section>
    ${button('Ask this page', act('toggleChat'), { id: 'chatOpen', class: 'zp-button zp-main', hidden: isOpen })}
  </div>`;
}

export function toggleChat(): void {
  isOpen = !isOpen;
  redraw();
  byId(isOpen ? 'chatText' : 'chatOpen').focus();
}

export async function askChat(box: HTMLFormElement): Promise<void> {
  const { text } = typedIn(box, 'text');
  if (!text) return;
  say(box, '');
  const answer = await busy(submitOf(box), 'Thinking…', send('roomAsk', { text, history: turns.slice(-8) }));
  if (!answer.ok) return say(box, answer.error);
  turns.push({ role: 'user', content: text }, { role: 'assistant', content: answer.answer });
  clear(box, { text });
  redraw();
  byId('chatLog').lastElementChild?.previousElementSibling?.scrollIntoView({ block: 'nearest' });
}
