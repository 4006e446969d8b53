import type { AiAction } from '#ai/tools/shared/tool.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { checkbox } from '#core/page/kit/field.ts';
import { registerSection } from '#core/page/sections.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { About, Turn } from '../../shared/assistant.ts';
import { _aiAnswerHtml } from '../answer.ts';

export type Mode = 'empty' | 'content' | 'chat';
export interface CardState {
  mode: Mode;
  /** The last summary or suggestion, and the record that it and the chat are about. */
  lastSummary: string;
  lastEntityId: string;
  lastPromptName: string;
  /** What stands in the block of the text: the last one, what is being done, or why it failed; and below it, when and by which model. */
  body: Html | string;
  timestamp: string;
  modelLabel: string;
  messages: Turn[];
  /** What the last reply made or prepared; each has a button below it. */
  actions: readonly AiAction[];
  /** The records that were tagged for the next question. */
  mentions: About[];
}

/** Stands for a reply that is still being written. */
export const writing = '…';

const prefixes = { company: 'company', contact: 'contact', custom_entity: 'ce' };
type Variant = keyof typeof prefixes;
export const variantOf = (et: string): Variant => (et === 'contact' || et === 'custom_entity' ? et : 'company');

const texts = { lastSummary: '', lastEntityId: '', lastPromptName: '', body: '', timestamp: '', modelLabel: '' };
const fresh = (): CardState => ({ mode: 'empty', ...texts, messages: [], actions: [], mentions: [] });
export const _aiState: Record<Variant, CardState> = { company: fresh(), contact: fresh(), custom_entity: fresh() };
export const _aiWebSearch: Record<Variant, boolean> = { company: false, contact: false, custom_entity: false };

const suffixes = {
  summarizeBtn: 'AiSummarizeBtn',
  nextActionBtn: 'AiNextActionBtn',
  chatBtn: 'AiChatBtn',
  empty: 'AiInsightsEmpty',
  content: 'AiInsightsContent',
  body: 'AiInsightsBody',
  timestamp: 'AiInsightsTimestamp',
  modelLabel: 'AiInsightsModelLabel',
  chat: 'AiChatPanel',
  messages: 'AiChatMessages',
  input: 'AiChatInput',
  sendBtn: 'AiChatSendBtn',
  status: 'AiChatStatus',
  webSearch: 'AiWebSearchToggle',
  pinnedPrompts: 'AiPinnedPrompts',
  mount: 'AiInsightsMount',
};
type Part = keyof typeof suffixes;

export function _aiIds(et: string): Record<Part, string> {
  const ids = Object.entries(suffixes).map(([part, suffix]) => [part, prefixes[variantOf(et)] + suffix]);
  return Object.fromEntries(ids) as Record<Part, string>;
}

/** While the card stands over the page as well as on it, the one in front is meant. */
export function partOf<Kind extends HTMLElement>(et: string, part: Part): Kind | undefined {
  return [...document.querySelectorAll<Kind>(`[id="${_aiIds(et)[part]}"]`)].at(-1);
}

export function write(et: string, part: Part, content: Html | string): void {
  const place = partOf(et, part);
  if (place) place.innerHTML = html`${content}`.text;
}

/** Writes a line of the generated text's block, and keeps it for when the card is drawn anew. */
export function show(et: string, id: string, part: 'body' | 'timestamp' | 'modelLabel', content: Html | string): void {
  Object.assign(stateOf(et, id), { [part]: content });
  write(et, part, content);
}

export interface Subject {
  entityType: string;
  id: string;
  name: string;
}

/** The record of the open page, when this card is one for its type. */
export function _aiGetEntity(et: string): Subject | null {
  const page = on._entityDetailState;
  if (!page?.id || (et !== 'custom_entity' && page.type !== variantOf(et))) return null;
  return { entityType: page.type, id: page.id, name: displayName(page.type, page.record) || (et === 'custom_entity' ? page.id : '') };
}

/** What was typed about each record and is not sent; the card is drawn anew whenever its record opens. */
const unsent = new Map<string, string>();

export function _aiChatTyped(recordId: string, text: string): void {
  if (text) unsent.set(recordId, text);
  else unsent.delete(recordId);
}

/** The card's state, begun anew when its record is another than the last time. */
export function stateOf(et: string, id: string | undefined = _aiGetEntity(et)?.id): CardState {
  const variant = variantOf(et);
  if (id && _aiState[variant].lastEntityId !== id)
    _aiState[variant] = { ...fresh(), lastEntityId: id, mode: unsent.has(id) ? 'chat' : 'empty' };
  return _aiState[variant];
}

export function _aiSetMode(et: string, mode: Mode, id?: string): void {
  stateOf(et, id).mode = mode;
  for (const block of ['empty', 'content', 'chat'] as const) partOf(et, block)?.toggleAttribute('hidden', block !== mode);
}

export function _aiResetCard(et: string): void {
  _aiState[variantOf(et)] = fresh();
  _aiSetMode(et, 'chat');
  _aiRenderChat(et);
  write(et, 'modelLabel', '');
}

function turnHtml({ role, content }: Turn): Html {
  if (role === 'user') return html`<p class="insight-asked">${content}</p>`;
  return content === writing ? html`<p class="muted">${writing}</p>` : _aiAnswerHtml(content);
}

const chatHtml = ({ messages, actions }: CardState): Html =>
  html`${messages.map(turnHtml)}${actions.length > 0 && on._dashActionsHtml(actions)}`;

export function _aiRenderChat(et: string): void {
  write(et, 'messages', chatHtml(stateOf(et)));
  partOf(et, 'messages')?.scrollTo({ top: Number.MAX_SAFE_INTEGER });
}

/** Saved prompts live in the record's menu; a row of them that an older layout holds stays empty. */
export function _aiRenderPinnedPrompts(et: string): void {
  write(et, 'pinnedPrompts', '');
  partOf(et, 'pinnedPrompts')?.toggleAttribute('hidden', true);
}

export function _aiInsightsMountAll(_force?: boolean): void {
  for (const et of Object.keys(prefixes)) write(et, 'mount', '');
}

export function _aiInsightsCardHtml(et: string, recordId: string = _aiGetEntity(et)?.id ?? ''): Html {
  const ids = _aiIds(et);
  const state = stateOf(et, recordId);
  const { mode, body, timestamp, modelLabel } = state;
  const block = (name: Mode): Html => attributes({ id: ids[name], hidden: mode !== name });
  const small = { small: true, kind: 'line' } as const;
  const findPeople = iconButton({
    label: 'Find new contacts in this',
    icon: 'useradd',
    small: true,
    press: call('_aiInsightsFindContacts', et),
  });
  return html`<div class="insights">
    <div class="acts">
      ${button({ ...small, label: 'Summarize', icon: 'sparkle', press: call('aiSummarize', et), more: { id: ids.summarizeBtn } })}
      ${button({ ...small, label: 'Next best action', icon: 'target', press: call('aiSuggestNextAction', et), more: { id: ids.nextActionBtn } })}
      ${button({ ...small, label: 'Chat', icon: 'message', press: call('aiOpenChat', et), more: { id: ids.chatBtn } })}
    </div>
    <p class="muted"${block('empty')}>Have this record summed up, ask what to do next, or talk it through.</p>
    <div${block('content')}>
      <p id="${ids.body}" class="insight-text" aria-live="polite">${body}</p>
      <div class="acts">
        ${button({ label: 'Continue in chat', small: true, press: call('aiContinueFromInsights', et) })}${findPeople}
        <span class="muted sm cut"><span id="${ids.timestamp}">${timestamp}</span> <span id="${ids.modelLabel}">${modelLabel}</span></span>
      </div>
    </div>
    <div${block('chat')}>
      <div id="${ids.messages}" class="insight-turns" role="log" aria-label="Conversation" tabindex="0">${chatHtml(state)}</div>
      <div class="insight-box">
        <textarea id="${ids.input}" rows="1" aria-label="Ask about this record" placeholder="Ask about this record; @ names another"
          onfocus="${call('_aiChatWire', et, element)}" onkeydown="${call('_aiChatKey', et, event)}" oninput="${call('_aiChatTyped', recordId, value)}">${unsent.get(recordId)}</textarea>
        ${iconButton({ label: 'Send', icon: 'send', small: true, press: call('aiChatSend', et), more: { id: ids.sendBtn } })}
      </div>
      <div class="acts">
        ${checkbox({ label: 'Search the web', checked: _aiWebSearch[variantOf(et)], change: call('_aiToggleWebSearch', et), more: { id: ids.webSearch, role: 'switch', class: 'switch' } })}
        <span id="${ids.status}" class="muted sm grow" role="status"></span>${findPeople}
        ${iconButton({ label: 'Copy the chat', icon: 'copy', small: true, press: call('aiCopyChat', et) })}
        ${iconButton({ label: 'Save the chat as a note', icon: 'note', small: true, press: call('aiSaveChatAsNote', et) })}
      </div>
    </div>
  </div>`;
}

const cardFor = (recordType: string): Variant => (recordType === 'company' || recordType === 'contact' ? recordType : 'custom_entity');

registerSection({
  type: 'ai_insights',
  label: 'AI insights',
  desc: 'A summary, the next best action, and a chat about the record',
  category: 'ai',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 4 },
  headerActions: ({ type, mode }) =>
    mode === 'room' || cardFor(type) !== 'custom_entity'
      ? ''
      : iconButton({ label: 'Open it large', icon: 'expand', small: true, press: call('_aiInsightsModal') }),
  renderEntity: ({ type, id }) => _aiInsightsCardHtml(cardFor(type), id),
});
