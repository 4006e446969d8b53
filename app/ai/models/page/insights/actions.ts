import { askAssistant } from '#ai/chat/shared/ask-routes.ts';
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { taggedIn, type About, type Turn } from '../../shared/assistant.ts';
import { saveChat, summarizeEntity, type InsightTask } from '../../shared/summarize.ts';
import {
  _aiChatTyped,
  _aiGetEntity,
  _aiRenderChat,
  _aiSetMode,
  _aiState,
  _aiWebSearch,
  partOf,
  show,
  stateOf,
  variantOf,
  write,
  writing,
  type Subject,
} from './card.ts';

const time = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

function subjectOrToast(et: string): Subject | null {
  const subject = _aiGetEntity(et);
  if (!subject) showToast({ kind: 'error', title: `No ${et} loaded` });
  return subject;
}

const tasks = {
  summarize: {
    name: 'Summary',
    control: 'summarizeBtn',
    busy: 'Generating…',
    waiting: 'Gathering context and writing summary…',
    stamp: '',
  },
  next_action: {
    name: 'Next Best Action',
    control: 'nextActionBtn',
    busy: 'Thinking…',
    waiting: 'Analyzing and suggesting next action…',
    stamp: ' · next best action',
  },
} as const;

async function generate(et: string, { entityType, id: entityId }: Subject, task: InsightTask): Promise<void> {
  const { name, control, busy, waiting, stamp } = tasks[task];
  const isSummary = task === 'summarize';
  _aiSetMode(et, 'content');
  show(et, entityId, 'body', waiting);
  if (isSummary) show(et, entityId, 'timestamp', '');
  const done = atWork(partOf<HTMLButtonElement>(et, control), busy);
  const answer = await ask(summarizeEntity, { entityType, entityId, task });
  done();
  // Another record has the card now. Who only looked at a page without it finds the answer when they come back.
  const state = _aiState[variantOf(et)];
  if (state.lastEntityId !== entityId) return;
  if (state.mode === 'empty') _aiSetMode(et, 'content', entityId);
  if (!answer.ok) {
    const hint = isSummary && 'hint' in answer && html`<br /><span class="muted sm">${answer.hint}</span>`;
    return show(et, entityId, 'body', html`<span class="insight-failed">✗ ${answer.error}</span>${hint}`);
  }
  const { text = '', provider, model, contextStats } = answer;
  Object.assign(state, { lastSummary: text, lastPromptName: name });
  show(et, entityId, 'body', text);
  show(et, entityId, 'timestamp', new Date().toLocaleString(undefined, time) + stamp);
  const documents = contextStats.documents > 0 && counted(contextStats.documents, 'doc');
  if (isSummary && model) show(et, entityId, 'modelLabel', `· ${provider} / ${model}${phrase(' · ', documents, ' in context')}`);
}

export async function aiSummarize(et: string): Promise<void> {
  const subject = subjectOrToast(et);
  if (subject) await generate(et, subject, 'summarize');
}

export async function aiSuggestNextAction(et: string): Promise<void> {
  const subject = _aiGetEntity(et);
  if (subject) await generate(et, subject, 'next_action');
}

export function aiOpenChat(et: string): void {
  if (!subjectOrToast(et)) return;
  _aiSetMode(et, 'chat');
  _aiRenderChat(et);
  partOf(et, 'input')?.focus();
}

export function aiContinueFromInsights(et: string): void {
  const state = stateOf(et);
  if (state.lastSummary) Object.assign(state, { messages: [{ role: 'assistant', content: state.lastSummary }], actions: [] });
  aiOpenChat(et);
}

export function _aiToggleWebSearch(et: string): void {
  const isOn = (_aiWebSearch[variantOf(et)] = !_aiWebSearch[variantOf(et)]);
  const control = partOf<HTMLInputElement>(et, 'webSearch');
  if (control) control.checked = isOn;
}

/** Lets the box tag records, from its first focus on. */
export function _aiChatWire(et: string, box: HTMLTextAreaElement): void {
  box.onfocus = null;
  on.initMentionInput(box);
  box.addEventListener('mention', (told) => stateOf(et).mentions.push((told as CustomEvent<About>).detail));
}

export function _aiChatKey(et: string, press: KeyboardEvent): void {
  if (press.key !== 'Enter' || press.shiftKey) return;
  press.preventDefault();
  void aiChatSend(et);
}

export async function aiChatSend(et: string): Promise<void> {
  const [subject, state, box] = [_aiGetEntity(et), stateOf(et), partOf<HTMLTextAreaElement>(et, 'input')];
  const { messages, mentions } = state;
  const text = box?.value.trim();
  if (!subject || !box || !text || messages.at(-1)?.content === writing) return;
  const [history, webSearch] = [[...messages], _aiWebSearch[variantOf(et)]];
  const reply: Turn = { role: 'assistant', content: writing };
  messages.push({ role: 'user', content: text }, reply);
  state.actions = [];
  box.value = '';
  _aiChatTyped(subject.id, '');
  _aiRenderChat(et);
  write(et, 'status', webSearch ? 'Searching the web…' : 'Thinking…');

  const record = { type: subject.entityType, id: subject.id, label: subject.name };
  // A tag that was taken out again names nobody.
  const tagged = taggedIn(text, mentions, (label) => `@${label.replace(/\s/g, '')}`);
  const answer = await ask(askAssistant, { text, history, context: '', about: [record], mentions: tagged, webSearch });
  state.actions = ('actions' in answer && answer.actions) || [];
  if (answer.ok) [reply.content, state.mentions] = [answer.text, []];
  else {
    messages.length = history.length;
    _aiChatTyped(subject.id, text);
  }
  if (_aiGetEntity(et)?.id !== subject.id) return;
  _aiRenderChat(et);
  write(et, 'status', answer.ok ? '' : html`<span class="insight-failed">${answer.error}</span>`);
  const shownBox = partOf<HTMLTextAreaElement>(et, 'input');
  if (!answer.ok && shownBox) shownBox.value ||= text;
}

/** The chat without a reply that is still being written. */
const said = (et: string): Turn[] => stateOf(et).messages.filter(({ content }) => content !== writing);

export function _aiFormatChatTranscript(et: string): string {
  const messages = said(et);
  if (!messages.length) return '';
  const label = _aiGetEntity(et)?.name || (et === 'company' ? 'Company' : 'Contact');
  const turns = messages.map(({ role, content }) => `${role === 'user' ? 'You' : 'AI'}:\n${content.trim()}`);
  return [`AI Chat — ${label} — ${new Date().toLocaleString(undefined, { ...time, year: 'numeric' })}`, ...turns].join('\n\n').trim();
}

export async function aiCopyChat(et: string): Promise<void> {
  const text = _aiFormatChatTranscript(et);
  if (!text) showToast({ kind: 'error', title: 'Nothing to copy', msg: 'Chat is empty.' });
  else if (await copyText(text)) showToast({ kind: 'success', title: 'Chat copied', msg: `${text.length} chars` });
  else showToast({ kind: 'error', title: 'Copy failed', msg: 'The clipboard did not take it.' });
}

export async function aiSaveChatAsNote(et: string): Promise<void> {
  const text = _aiFormatChatTranscript(et);
  if (!text) return void showToast({ kind: 'error', title: 'Nothing to save', msg: 'Chat is empty.' });
  const subject = subjectOrToast(et);
  if (!subject) return;
  const saved = await ask(saveChat, {
    entityType: subject.entityType,
    entityId: subject.id,
    text,
    messageCount: said(et).length,
  });
  showToast(saved.ok ? { kind: 'success', title: 'Chat saved as note' } : { kind: 'error', title: 'Save failed', msg: saved.error });
}

/** Offers the people whom the AI named and who are no contacts yet. */
export async function _aiInsightsFindContacts(et: string): Promise<void> {
  const replies = said(et).flatMap(({ role, content }) => (role === 'assistant' ? content : []));
  const text = [stateOf(et).lastSummary, ...replies].join('\n\n').trim();
  if (!text) return void showToast({ kind: 'warning', title: 'Run an AI insight first', msg: 'There is no AI text to scan yet.' });
  const { record = {}, id = '', type = et === 'company' ? et : 'custom_entity' } = on._entityDetailState ?? {};
  const [companyId, domain] = [firstText(record, 'companyId', 'partnerId', 'id') || id, firstText(record, 'companyUrl', 'url')];
  try {
    await on._autoExtractContactsFromNote(text, companyId, domain, { notify: true, entityType: type });
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not scan for contacts', msg: (error as Error).message });
  }
}
