import type { AssistantAnswer } from '#ai/models/shared/assistant.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { hasSettings } from '#core/page/settings-cards.ts';
import { askAssistant } from '../../shared/ask-routes.ts';
import { neighbours } from '../neighbours.ts';
import { takeText } from './box.ts';
import { _dashAddMsg, _dashHistory, changeConversation } from './messages.ts';

function refusal({ error, needsSetup }: Extract<AssistantAnswer, { ok: false }>): Html {
  return html`${error}${needsSetup && hasSettings('ai') && html`<div class="acts">${button({ label: 'Open Settings', small: true, kind: 'line', press: call('_zvChatSetUp') })}</div>`}`;
}

async function withConnectButtons(reply: string): Promise<Html | string> {
  return reply.includes('[[connect:') ? on._connMarker(html`${reply}`) : reply;
}

export function _zvChatSetUp(): void {
  void on.goPanel('config');
  on._cfgSub('integrations', 'ai');
}

async function askIt(text: string): Promise<void> {
  const history = [..._dashHistory];
  _dashAddMsg('user', text);
  _dashAddMsg('ai', 'Thinking…', true);
  const answer = await ask(askAssistant, { text, history, context: on._zvChatCtxLine() });
  changeConversation((list) => list.querySelector('.loading')?.remove());
  if (answer.ok) _dashHistory.push({ role: 'user', content: text }, { role: 'assistant', content: answer.text });
  _dashAddMsg('ai', answer.ok ? await withConnectButtons(answer.text) : refusal(answer));
}

/** Sends what the chat box holds to whoever the chat shows: a colleague, the help library or the assistant. */
export async function _dashSend(): Promise<void> {
  const text = takeText();
  if (!text) return;
  if (on._zvChatThread) return on._zvChatSendToThread(text);
  if (on._ZV_DOCK.view === 'support' && neighbours._zvSupAsk) return void neighbours._zvSupAsk(text);
  if ((on._ZV_DOCK.view ?? 'chat') !== 'chat') on._zvDockShow('chat');
  await askIt(text);
}

/** Asks the chat a question from elsewhere, as if it had been typed. */
export async function _dashQuick(question: string): Promise<void> {
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (!box) return;
  box.value = question;
  await on._dashSend();
}
