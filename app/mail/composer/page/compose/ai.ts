/** What the AI writes into the composer and the quick reply. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { say } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { mailIn } from '#ai/models/shared/own-words.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';
import { threadSummary } from '#mail/inbox/shared/summaries.ts';
import { _mailDirOf } from '#mail/inbox/shared/turns/threads.ts';
import { accountKey } from '../../shared/compose.ts';
import { quoteMarkers } from '../../shared/quoting.ts';
import { mailVariants } from '../../shared/routes.ts';
import { _inboxTextToHtml } from '../../shared/text.ts';
import { announceInput, byId, caretAtEnd, signatureIn } from '../editor/dom.ts';
import { _zvQuoteFindIsland, noteOf } from '../quote/island.ts';
import { composer, envelopeOf, fieldOf, statusLine, type Writing } from '../state.ts';

/** Writes a text in place of the user's own; the signature and the quote stay under it. */
export function _emailFieldWriteKeepQuote(body: HTMLElement | null, given: string): void {
  const text = given.trim();
  if (body instanceof HTMLTextAreaElement || body instanceof HTMLInputElement) {
    const quote = body.value.search(quoteMarkers);
    body.value = quote < 0 ? text : `${text}\n\n${body.value.slice(quote)}`;
  } else if (body) {
    const below = [signatureIn(body), _zvQuoteFindIsland(body)].filter((part) => part instanceof Element);
    body.innerHTML = _inboxTextToHtml(text) + (below.length ? '<br><br>' : '');
    body.append(...below);
  }
  announceInput(body);
}

export async function _mailGenerate(_hash: string, pressed: HTMLButtonElement): Promise<void> {
  const { writing } = composer;
  if (!writing) return;
  const { to, subject } = envelopeOf(writing);
  if (!to) return say(statusLine, 'Add a recipient first', 'late');
  const typed = noteOf(writing.editor).textContent.trim();
  if (typed && !(await mayReplace('The AI’s text takes the place of what you wrote above your signature.'))) return;
  const rest = atWork(pressed, 'Writing…');
  const answer = await ask(mailVariants, { subject, body: '', to });
  rest();
  if (composer.writing !== writing) return;
  const [variant] = answer.ok ? answer.variants : [];
  if (!variant?.body) return say(statusLine, (!answer.ok && answer.error !== noServer && answer.error) || 'Could not generate', 'late');
  const subjectField = fieldOf(writing, 'Subj');
  if (subjectField && !subjectField.value.trim()) subjectField.value = variant.subject;
  // What was typed while the AI wrote is nowhere else.
  if (noteOf(writing.editor).textContent.trim() === typed) _emailFieldWriteKeepQuote(writing.editor, variant.body);
  else writeAbove(writing.editor, variant.body);
  say(statusLine, '');
}

const mayReplace = (line: string): Promise<boolean> => showConfirm('Replace what you typed?', [line], 'Replace');

function writeAbove(editor: HTMLElement, text: string): void {
  editor.insertAdjacentHTML('afterbegin', `<div>${_inboxTextToHtml(text)}<br><br></div>`);
  announceInput(editor);
}

/** The one prompt for a reply. */
export function _zvAiReplyInstr(summary: string, history: string): string {
  const rules = [
    'Draft a brief, friendly reply (under 90 words) to the latest message in this email thread, moving the agreed next step forward.',
    `Today is ${new Date().toDateString()}. Every date or time you mention MUST be in the future — never propose, reference as upcoming, or invite anyone to a date that has already passed; if an event from the history is now in the past, treat it as done and move to the next step.`,
    'Do not repeat things YOU already sent. End with a short sign-off using only the sender’s first name — no signature block, it is appended automatically.',
    'Return only the email body, no subject line.',
  ];
  const known = summary && `Thread summary (context + agreed next step):\n${summary}`;
  return [rules.join(' '), known, `Thread (oldest→newest, dates in brackets):\n${history}`].filter(Boolean).join('\n\n');
}

function historyLine(message: InboxMessage): string {
  const words = on._zvStripSignature(on._zvStripEmbeddedHistory(message.body || message.summary || message.bodyText || ''));
  const who = _mailDirOf(message) === 'in' ? 'THEM' : 'YOU';
  return `[${localDayOf(message.at) || '?'}] ${who}: ${words.replace(/\s+/g, ' ').trim().slice(0, 600)}`;
}

interface Drafted {
  text: string;
  /** The AI stopped before the end. */
  cut?: boolean | undefined;
}

/** A reply to a thread; empty when none came back. Throws with the reason when the AI can't be asked. */
export async function _zvAiReplyText(hash: string): Promise<string> {
  return (await replyTo(hash)).text;
}

async function replyTo(hash: string): Promise<Drafted> {
  const thread = on._inboxThreadData[hash];
  if (!thread?.msgs.length) return { text: '' };
  const newest = thread.msgs.toSorted((a, b) => b.at.localeCompare(a.at));
  const messageIds = thread.ids?.length ? thread.ids : newest.map(({ id }) => id);
  const stored = await ask(threadSummary, { messageIds, threadKey: thread.key, generate: false });
  const summary = stored.ok ? _shareStripInternal(stored.summary ?? '').slice(0, 600) : '';
  const userPrompt = _zvAiReplyInstr(summary, newest.slice(0, 4).toReversed().map(historyLine).join('\n'));
  // The inbox's open account counts only for its own threads: another's facts have no place in this reply.
  const entityId = on._mailCtx?.hash === hash ? accountKey(on._mailCtx.companyId) : on._inboxOpenAccount();
  const about = { entityType: 'company', entityId, promptName: 'Quick reply' };
  const answer = await ask(runPrompt, { ...about, userPrompt, maxTokens: 500, toOthers: true });
  if (!answer.ok) throw new Error(answer.error);
  return { text: mailIn(answer.text).body, cut: answer.cut };
}

/** Drafts a reply and tells the status line how it went. One that comes after the user moved on is dropped. */
async function draftReply(hash: string, line: string, isWanted: () => boolean, write: (text: string) => void): Promise<void> {
  say(line, 'Drafting…', 'soon');
  const drafted = await replyTo(hash).catch((error: Error) => error);
  if (!isWanted()) return;
  if (drafted instanceof Error) return say(line, `Draft failed: ${drafted.message}`, 'late');
  if (!drafted.text) return say(line, 'No draft came back — try again.', 'late');
  write(drafted.text);
  if (drafted.cut) return say(line, 'The AI broke off before the end: finish it before you send.', 'soon');
  say(line, 'Drafted — edit as you like, then Send.');
}

/** The first draft of a composer that was opened for one. What the user typed meanwhile stays under it. */
export function draftIntoComposer(writing: Writing): Promise<void> {
  const { editor, context } = writing;
  const write = (text: string): void => {
    if (noteOf(editor).textContent.trim()) writeAbove(editor, text);
    else _emailFieldWriteKeepQuote(editor, text);
  };
  return draftReply(context.hash, statusLine, () => composer.writing === writing, write);
}

export async function _msgvAiDraft(hash: string): Promise<void> {
  const box = (): HTMLElement | null => byId(`msgv_${hash}`);
  if (!box()) return;
  const typed = on._msgvBody(hash).html;
  if (typed && !(await mayReplace('The AI draft will replace the text in the reply box.'))) return;
  const pressed = byId<HTMLButtonElement>(`msgvai_${hash}`);
  if (pressed) pressed.disabled = true;
  const write = (text: string): void => {
    const editor = box();
    if (!editor) return;
    if (on._msgvBody(hash).html !== typed) return writeAbove(editor, text);
    editor.innerHTML = _inboxTextToHtml(text);
    caretAtEnd(editor);
    announceInput(editor);
  };
  await draftReply(hash, `msgvst_${hash}`, () => box() !== null, write);
  if (pressed) pressed.disabled = false;
}
