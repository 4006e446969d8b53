import type { About, AssistantAnswer, PageHelp, Question, Turn } from '#ai/models/shared/assistant.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import type { SetupState } from '#frame/help/shared/docs.ts';
import { setupAnswer } from '#frame/help/shared/setup-answer.ts';
import { askAssistant, stopAnswer } from '../../shared/ask-routes.ts';
import { _nlQueryLookup, newContactIn } from '../../shared/requests.ts';
import { _dashGiveBack, chatBox, isWebSearchOn } from '../thread/box.ts';
import { _dashApplyWide, _dashHistory, changeConversation, messageList, scrollToEnd, showThread } from '../thread/messages.ts';
import { aboutOf } from './account.ts';
import { _dashActionsHtml, answerHtml } from './answer.ts';
import { _dashLocalAddContact, lookUp } from './commands.ts';
import { _dashHideMention, tagAgain, takeTagged } from './mentions.ts';
import type { Suggestion } from './state.ts';

/**
 * Adds a message; `user` stands at the right, anyone else at the left. A loading one only holds the place of an answer.
 * The text of an answer is Markdown.
 */
export function _dashAddMsg(role: string, text: string | Html, isLoading = false): HTMLElement | undefined {
  showThread(true);
  _dashApplyWide();
  const isAnswer = role !== 'user' && !isLoading;
  if (isAnswer) {
    on._hintOnce('chat_first', document.getElementById('dashThread'));
    if (!on._zvChatHomeShowing()) on._zvChatNotify(1);
  }
  if (!messageList()) return undefined;
  const message = document.createElement('div');
  message.className = role === 'user' ? 'dash-msg-user' : `dash-msg-ai${isLoading ? ' loading' : ''}`;
  message.innerHTML = html`${isAnswer && typeof text === 'string' ? on._aiAnswerHtml(text) : text}`.text;
  changeConversation((list) => list.append(message));
  on._zvChatEmptyRender();
  if (on._zvChatAiHtml === null) scrollToEnd();
  return message;
}

const ofSetup = 'data-setup';

/** The answer that told how far the setup is tells it anew, unless the conversation went on. */
export function _dashFollowSetup(state: SetupState): void {
  const { text, actions } = setupAnswer(state);
  changeConversation((list) => {
    const last = list.lastElementChild;
    if (last?.hasAttribute(ofSetup)) last.innerHTML = html`${on._aiAnswerHtml(text)}${_dashActionsHtml(actions)}`.text;
  });
}

let thinking = 0;

function think(more: 1 | -1): void {
  thinking += more;
  for (const id of ['dashInputBox', 'dashHeroLogo', 'zoviraLogo'])
    document.getElementById(id)?.classList.toggle('ai-thinking', thinking > 0);
}

/** What goes with a question of the page on screen; nothing while the user keeps it private. */
function pageFacts(): { pageHelp?: PageHelp | undefined; open?: About | undefined } {
  if (!on._zvChatCtxOn()) return {};
  const { label: page, panel, type, id, name, help } = on._zvChatPageCtx();
  return {
    pageHelp: help && { page, panel, recordType: type, title: help.t, body: help.b, tips: help.p.slice(0, 8) },
    open: id ? { type, id, label: name } : undefined,
  };
}

async function questionOf(text: string, history: Turn[], picked: Suggestion | null, mentions: About[]): Promise<Question> {
  const { pageHelp, open } = pageFacts();
  const asked = { text, history, context: on._zvChatCtxLine(), pageHelp, webSearch: isWebSearchOn() };
  return { ...asked, mentions, ...(await aboutOf(text, history, picked, open)) };
}

/** Ends the wait for an answer. What comes back then stands in its place, and the question in the box. */
export async function _dashStop(pressed: HTMLButtonElement, key: string): Promise<void> {
  pressed.disabled = true;
  const answer = await ask(stopAnswer, { key });
  pressed.disabled = answer.ok;
}

async function converse(text: string, picked: Suggestion | null, mentions: About[]): Promise<void> {
  const history = [..._dashHistory];
  const turn: Turn = { role: 'user', content: text };
  on._dashAddMsg('user', text);
  _dashHistory.push(turn);

  const person = newContactIn(text);
  if (person) return _dashLocalAddContact(person.first, person.last, person.email, person.atCo);
  const found = !picked && _nlQueryLookup(text) ? await lookUp(text) : undefined;
  // The conversation may be ended while something is looked up or thought over.
  if (!_dashHistory.includes(turn)) return;
  if (found) {
    _dashHistory.push({ role: 'assistant', content: found.content });
    return void on._dashAddMsg('ai', found.shown);
  }

  const key = crypto.randomUUID();
  const stop = button({ label: 'Stop', small: true, kind: 'line', press: call('_dashStop', element, key) });
  on._dashAddMsg('ai', html`Thinking… ${stop}`, true);
  changeConversation((list) => list.lastElementChild?.setAttribute('data-place', key));
  think(1);
  const question = { ...(await questionOf(text, history, picked, mentions)), key };
  const answer: AssistantAnswer = await ask(askAssistant, question);
  const shown = await answerHtml(answer, question).finally(() => think(-1));
  if (!_dashHistory.includes(turn)) return;
  const at = _dashHistory.indexOf(turn);
  if (answer.ok) _dashHistory.splice(at + 1, 0, { role: 'assistant', content: answer.text });
  else {
    _dashHistory.splice(at, 1);
    // The next press asks again, unless that would do again what tools did before the failure.
    if (!answer.actions?.length) {
      _dashGiveBack('', text, true);
      tagAgain(mentions);
    }
  }
  on._dashAddMsg('ai', shown);
  // Another question may have been asked meanwhile: the answer stands under its own.
  changeConversation((list) => {
    const message = list.lastElementChild;
    if (answer.ok && answer.isSetup) message?.setAttribute(ofSetup, '');
    if (message) list.querySelector(`[data-place="${key}"]`)?.replaceWith(message);
  });
  const cards = answer.actions?.flatMap((action) => (action.type === 'home_card' ? action.card : [])) ?? [];
  if (cards.length) on._dashShowCards(cards);
  // The answer moved up as its place was taken, and cards take their room from it.
  if (on._zvChatAiHtml === null) scrollToEnd();
}

/** Sends what the chat box holds to whoever the chat shows: a colleague, the help library or the assistant. */
export async function _dashSend(): Promise<void> {
  const box = chatBox();
  const text = box?.value.trim();
  if (!box || !text) return;
  // Words for a person are not the assistant's: they wait in the box until it is known whose they are.
  if (on._ZV_DOCK.view === 'messages' && !on._zvChatThread) return on._zvChatNewDm();
  const [picked, mentions] = [on._dashSelectedEntity, takeTagged(text)];
  box.value = '';
  on._dashSelectedEntity = null;
  _dashHideMention();
  if (on._zvChatThread) return on._zvChatSendToThread(text);
  if (on._ZV_DOCK.view === 'support') return on._zvSupAsk(text);
  if ((on._ZV_DOCK.view ?? 'chat') !== 'chat') on._zvDockShow('chat');
  await converse(text, picked && text.includes(picked.value) ? picked : null, mentions);
}

/** Asks the assistant a question from elsewhere, as if it had been typed. */
export async function _dashQuick(question: string): Promise<void> {
  const box = chatBox();
  if (!box) return;
  on._zvDockShow('chat');
  const typed = box.value;
  box.value = question;
  const sent = on._dashSend();
  box.value ||= typed;
  await sent;
}
