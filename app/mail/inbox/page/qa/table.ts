/** The questions of a mail as a table: answered by the user, drafted by the AI where they left blanks, and kept. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { uploadDocument } from '#book/documents/shared/document.ts';
import { unwrapped } from '#mail/mailbox/shared/reading/plain-body.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { extractQuestions, type QaCategory, readQaDraft, saveQaDraft } from '../../shared/qa.ts';
import { _inboxLiveHash, _inboxThreadData, messagesOf, openAccount } from '../conversation/context.ts';
import { _zvMailBodyText, withBullets } from '../conversation/mail-html.ts';
import { inbox } from '../state.ts';

/** The table on screen, and the mail that it came from. */
export let _qaData: { cat: string; qs: string[] }[] = [];
export let _qaCid = '';
export let _qaSubj = '';
export let _qaSrcId = '';
export let _qaSrcText = '';
export let _qaAnswers: string[] = [];
export let _qaLoaded = false;
/** The stored answers could not be read, so saving would write over them. */
let isUnread = '';

const shortestPassage = 40;

/** A highlighted passage, in the page or in a mail's frame; empty for a short one. */
function _qaSelection(): string {
  const frames = [...document.querySelectorAll('iframe')].map((frame) => frame.contentDocument?.getSelection());
  const texts = [getSelection(), ...frames].map((selection) => String(selection ?? '').trim());
  return texts.find(({ length }) => length >= shortestPassage) ?? '';
}

const _qaKey = (id: string, companyId: string, subject: string): string => id || `cs|${companyId}|${subject}`.slice(0, 180);

/** The newest received mail of a conversation, whose questions are answered. */
export function sourceOf(hash: string): InboxMessage | undefined {
  const messages = messagesOf(hash);
  const received = messages.filter(({ dir }) => dir === 'in');
  return received.toSorted((a, b) => b.at.localeCompare(a.at))[0] ?? inbox._inboxOpenMsgObj ?? messages[0];
}

export function accountOfQuestions(message: InboxMessage | undefined): string {
  return message?.companyId || openAccount();
}

export function _qaThreadKey(hash: string): string {
  const message = sourceOf(hash);
  return message ? _qaKey(message.id, accountOfQuestions(message), message.subject) : '';
}

function textOf(message: InboxMessage | undefined): string {
  const text = message && (message.segments?.[0]?.text || message.bodyText || message.body || _zvMailBodyText(message));
  return text ? withBullets(unwrapped(text), message.bodyHtml) : '';
}

export async function _inboxQaTable(given: string): Promise<void> {
  const hash = _inboxLiveHash(given);
  const message = sourceOf(hash);
  const passage = _qaSelection();
  const about = { id: message?.id ?? '', companyId: accountOfQuestions(message), subject: message?.subject ?? '' };
  await _qaOpen(passage || textOf(message), hash, about, passage !== '');
}

/** Opens the table of one message of a list. */
export async function _zvCtxQa(id: string): Promise<void> {
  const message = [...inbox._inboxFlatMsgs, ...inbox._inboxThreadMsgs].find((one) => one.id === id);
  if (textOf(message)) return _qaOpen(textOf(message), '', { id, companyId: message!.companyId ?? '', subject: message!.subject }, false);
  await on._inboxOpenMsg(id);
  const hash = Object.keys(_inboxThreadData).find((key) => messagesOf(key).some((one) => one.id === id));
  await _inboxQaTable(hash ?? inbox._inboxCurThreadHash);
}

let openings = 0;

/** Shows the questions of a text, or what was saved of the same mail's before. */
export async function _qaOpen(
  text: string,
  hash: string,
  { id, companyId, subject }: { id: string; companyId: string; subject: string },
  isPassage = true,
): Promise<void> {
  const opening = ++openings;
  const answer = await ask(readQaDraft, { key: _qaKey(id, companyId, subject) });
  if (opening !== openings) return;
  const saved = answer.ok ? (answer.draft?.cats ?? []) : [];
  [_qaCid, _qaSubj, _qaSrcId, _qaSrcText] = [companyId, subject, id, text];
  _qaLoaded = saved.length > 0;
  _qaData = _qaLoaded
    ? saved.map(({ cat, items }) => ({ cat, qs: items.map(({ q }) => q) }))
    : extractQuestions(isPassage ? unwrapped(text) : text, isPassage);
  const [before, questions] = [typed.get(_qaKey(id, companyId, subject)), _qaData.flatMap(({ qs }) => qs)];
  const answers = saved.flatMap(({ items }) => items.map(({ a }) => a));
  _qaAnswers = questions.map((question, at) => before?.get(question) ?? answers[at] ?? '');
  isUnread = answer.ok ? '' : answer.error;
  _qaShowModal(hash);
}

/**
 * Answers that were typed and not saved yet, by their mail and question: closing the table loses none, and another passage
 * of the mail asks other questions.
 */
const typed = new Map<string, Map<string, string>>();

export function _qaTyped(at: number, text: string): void {
  const [key, question = ''] = [_qaKey(_qaSrcId, _qaCid, _qaSubj), _qaData.flatMap(({ qs }) => qs)[at]];
  _qaAnswers[at] = text;
  typed.set(key, (typed.get(key) ?? new Map<string, string>()).set(question, text));
}

const fieldAt = (at: number): HTMLTextAreaElement | null => document.querySelector(`#qaAns${at}`);

function _qaShowModal(hash: string): void {
  let at = -1;
  const line = (question: string): Html => {
    at += 1;
    const own = {
      id: `qaAns${at}`,
      rows: 2,
      'aria-label': question,
      placeholder: 'Your answer',
      autofocus: at === 0,
      oninput: call('_qaTyped', at, value),
    };
    return html`<tr><th scope="row">${question}</th><td><textarea${attributes(own)}>${_qaAnswers[at]}</textarea></td></tr>`;
  };
  const rows = _qaData.map(({ cat, qs }) => html`${cat && html`<tr class="qa-cat"><th colspan="2">${cat}</th></tr>`}${qs.map(line)}`);
  const none = empty({ text: 'No question was found. Highlight the part of the email that asks, and open the table again.' });
  const unread =
    isUnread &&
    html`<p class="late" role="alert">What you saved of this email before could not be read, so this can’t be saved over it. ${isUnread}</p>`;
  document.querySelector<HTMLDialogElement>('#qaModal')?.close();
  openDialog({
    id: 'qaModal',
    title: `Questions and answers${_qaSubj && ` — ${_qaSubj}`}`,
    width: 860,
    body: html`${unread}${_qaData.length ? html`<table class="qa-table">${rows}</table>` : none}`,
    actions: [
      button({ label: 'Close', press: call('_dialogClose', element) }),
      ...(_qaData.length
        ? [
            button({ label: 'Copy', press: call('_qaCopy') }),
            button({ label: 'Draft answers', icon: 'sparkle', press: call('_qaDraftAnswers', hash, element) }),
            button({ label: 'Save', disabled: isUnread !== '', press: call('_qaSaveDoc', hash, element) }),
            button({ label: 'Insert', kind: 'primary', press: call('_qaInsert') }),
          ]
        : []),
    ],
  });
}

/** The table with what is typed in it. */
export function _qaCaptureCats(): QaCategory[] {
  let at = 0;
  return _qaData.map(({ cat, qs }) => ({ cat, items: qs.map((q) => ({ q, a: fieldAt(at++)?.value.trim() ?? '' })) }));
}

export function plainTable(cats: readonly QaCategory[]): string {
  const lines = cats.flatMap(({ cat, items }) => [
    ...(cat ? ['', cat.toUpperCase()] : []),
    ...items.flatMap(({ q, a }) => [`Q: ${q}`, `A: ${a}`, '']),
  ]);
  return lines.join('\n').trim();
}
export const _qaCollect = (): string => plainTable(_qaCaptureCats());

const longestPart = /https?:\/\/[^\s<>"’]+|www\.[^\s<>"’]+/gi;

/** Text for a mail or a document, its web addresses as links. The end of a sentence is no part of an address. */
export function _qaLinkify(text: string): Html {
  const pieces: Html[] = [];
  let from = 0;
  for (const { 0: found, index } of text.matchAll(longestPart)) {
    const address = found.replace(/[.,;:!?)\]}]+$/, '');
    const href = /^www/i.test(address) ? `https://${address}` : address;
    pieces.push(html`${text.slice(from, index)}<a href="${href}" style="color:#2563eb">${address}</a>`);
    from = index + address.length;
  }
  return html`${pieces}${text.slice(from)}`;
}

export const answerHtml = (answer: string): Html =>
  answer ? html`${answer.split('\n').map((line, at) => html`${at > 0 && html`<br>`}${_qaLinkify(line)}`)}` : html`[answer]`;

/** The table in a reply: no font of its own, so that the message's text style holds. */
export function replyTable(cats: readonly QaCategory[]): string {
  const item = ({ q, a }: { q: string; a: string }): Html =>
    html`<p style="margin:8px 0 2px"><b>${q}</b></p><p style="margin:0 0 8px;color:#c81e1e">${answerHtml(a)}</p>`;
  return html`${cats.map(({ cat, items }) => html`${cat && html`<p style="margin:12px 0 4px"><b>${cat}</b></p>`}${items.map(item)}`)}`.text;
}
export const _qaInsertHtml = (): string => replyTable(_qaCaptureCats());

export function _qaBuildDocHtml(): string {
  const cell = 'border:1px solid #ddd;padding:8px;vertical-align:top;text-align:left';
  const row = ({ q, a }: { q: string; a: string }): Html =>
    html`<tr><td style="${cell};width:45%"><b>${q}</b></td><td style="${cell};color:#c81e1e">${answerHtml(a)}</td></tr>`;
  const title = `Q&A${_qaSubj && ` — ${_qaSubj}`}`;
  const rows = _qaCaptureCats().map(
    ({ cat, items }) =>
      html`${cat && html`<tr><td colspan="2" style="${cell};background:#f1f1f6"><b>${cat}</b></td></tr>`}${items.map(row)}`,
  );
  return `<!doctype html><html><head><meta charset="utf-8"></head>${html`<body style="font-family:sans-serif"><h1>${title}</h1><table style="border-collapse:collapse;width:100%">${rows}</table></body>`.text}</html>`;
}

const instruction = `You are a solutions engineer drafting answers to a customer procurement questionnaire. Ground every answer in the facts in your context — especially any KNOWLEDGE sections (product details, pricing, terms, policies) and the account history. For EACH numbered item below, write a concise, professional 1-2 sentence DRAFT answer for the rep to review. CRITICAL: if the context does not contain the specific fact needed (a price, a tier, a policy, a number), do NOT invent it — give the best partial answer you can and append "[confirm: <what is missing>]" so the rep knows exactly what to fill in. Never state a price or commitment that is not in the context. Return ONLY the answers, one per line, each prefixed with its number and a period, and nothing else.`;

/** Has the blank answers drafted. What the user typed stays theirs. */
export async function _qaDraftAnswers(_hash: string, pressed: HTMLButtonElement): Promise<void> {
  const questions = _qaData.flatMap(({ qs }) => qs);
  if (!questions.length) return;
  const [opening, rest] = [openings, atWork(pressed, 'Drafting…')];
  const numbered = questions.map((question, at) => `${at + 1}. ${question}`).join('\n');
  const answer = await ask(runPrompt, {
    ...(_qaCid && { entityType: 'company', entityId: _qaCid }),
    promptName: 'Q&A draft answers',
    userPrompt: `${instruction}\n\n${numbered}`,
    toOthers: true,
  });
  rest();
  if (!answer.ok || !answer.text) {
    const msg = (!answer.ok && answer.error) || 'Could not draft — check AI settings';
    return void showToast({ kind: 'error', title: 'AI unavailable', msg });
  }
  if (opening !== openings) return;
  const drafted = [...withoutMarks(answer.text).matchAll(/^[ \t]*(\d+)[.)][ \t]*(\S.*?)[ \t]*$/gm)];
  if (!drafted.length) {
    return void showToast({ kind: 'error', title: 'No answers were drafted', msg: 'The AI answered in another form. Try it again.' });
  }
  for (const [, number, words = ''] of drafted) {
    const field = fieldAt(Number(number) - 1);
    if (!field || field.value.trim()) continue;
    field.value = words;
    _qaTyped(Number(number) - 1, words);
  }
  showToast({ kind: 'success', title: 'Draft ready', msg: 'Review & correct each answer before sending' });
}

export async function _qaCopy(): Promise<void> {
  if (await copyText(_qaCollect())) showToast({ kind: 'success', title: 'Copied', msg: 'Q&A copied — paste into a reply or doc' });
  else showToast({ kind: 'error', title: 'Copy blocked', msg: 'Select the text and copy manually' });
}

async function fileCopy(content: string, entityId: string, subject: string): Promise<boolean> {
  const name =
    subject
      .replace(/[^\p{L}\p{M}\p{N}_ .-]/gu, '')
      .trim()
      .slice(0, 50) || 'draft';
  const dataB64 = await on._fileToBase64(new File([content], 'qa.html'));
  const about = { entityType: 'company', entityId, filename: `Q&A - ${name}.html`, mimeType: 'text/html' };
  return (await ask(uploadDocument, { ...about, dataB64 })).ok;
}

export async function _qaSaveDoc(hash: string, pressed: HTMLButtonElement): Promise<void> {
  if (!_qaData.length || isUnread) return;
  const rest = atWork(pressed, 'Saving…');
  // The table may be closed, or another one open, by the time that this is stored.
  const [companyId, subject, content] = [_qaCid, _qaSubj, _qaBuildDocHtml()];
  const key = _qaKey(_qaSrcId, companyId, subject);
  const saved = await ask(saveQaDraft, { key, companyId, subject, cats: _qaCaptureCats() });
  const isFiled = saved.ok && companyId !== '' && (await fileCopy(content, companyId, subject));
  rest();
  if (!saved.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: saved.error || 'Could not save the draft' });
  _qaLoaded = true;
  typed.delete(key);
  const again = 'Reopen with the Q&A table button on this email.';
  const msg = isFiled
    ? 'Reopen anytime with the Q&A table button on this email — a copy is also in the account’s Documents (shareable to rooms).'
    : companyId
      ? `${again} (Documents copy failed — retry.)`
      : `${again} File it under a company to also save a Documents copy.`;
  showToast({ kind: 'success', title: 'Draft saved', msg });
  if (hash) await _qaBadgeCheck(hash);
}

/** Marks a conversation whose questions the user has begun to answer. */
export async function _qaBadgeCheck(hash: string): Promise<void> {
  const key = _qaThreadKey(hash);
  const answer = key ? await ask(readQaDraft, { key }) : undefined;
  const badge = document.getElementById('qaDraftBadge');
  if (badge?.dataset['hash'] === hash) badge.hidden = !(answer?.ok && answer.draft?.cats.length);
}
