import { ask } from '#core/page/ask.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { Transcript } from '#book/memory/shared/transcript.ts';
import { deleteCall, fileCall, getCall } from '../../shared/calls.ts';

/** What a call is told as: a text, or an object that holds one. */
const wordsOf = (item: unknown): string => {
  if (typeof item === 'string') return item;
  const { text, what, title } = Object(item) as Record<string, unknown>;
  return String(text ?? what ?? title ?? JSON.stringify(item));
};
const nameOf = (person: NonNullable<Transcript['participants']>[number]): string =>
  typeof person === 'string' ? person : (person.name ?? '');

function spokenIn({ segments = [], text = '' }: Transcript): string {
  return segments.length ? segments.map(({ at, text: said }) => `[${at.slice(0, 8)}] ${said}`).join('\n') : text;
}

/** The inside of a transcript's window: its facts, what the AI read in it, and the words. */
export function _txModalBody(transcript: Transcript, body: string): Html {
  const { createdAt = '', durationMs, status, participants = [], summary, aiError } = transcript;
  const facts = [
    createdAt && new Date(createdAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' }),
    durationMs ? `${Math.round(durationMs / 60_000)} min` : '',
    status === 'done' ? '' : status,
    participants.map(nameOf).filter(Boolean).join(', '),
  ];
  const list = (heading: string, items: unknown[] = [], tone = ''): Html | false =>
    items.length > 0 &&
    html`<h3 class="tx-heading ${tone}">${heading}</h3><ul>${items.map((item) => html`<li>${wordsOf(item)}</li>`)}</ul>`;
  return html`<p class="muted">${facts.filter(Boolean).join(' · ')}</p>
    ${summary ? html`<p>${summary}</p>` : status === 'done' && aiError && html`<p class="muted">It was not summarized: ${aiError}</p>`}
    ${list('Commitments', transcript.commitments)}${list('Objections', transcript.objections, 'late')}
    ${list('Next steps', transcript.next_steps, 'accent')}${list('Signals', transcript.signals, 'soon')}${list('Risks', transcript.risks)}
    <div class="tx-words"><h3 class="tx-heading">Transcript</h3>${button({ label: 'Copy', icon: 'copy', small: true, press: call('_txCopy', element) })}</div>
    <div id="txModalPre" tabindex="0">${body || '(no words yet — still transcribing, or whisper.cpp is not installed)'}</div>`;
}

/** Puts the words that show onto the clipboard. */
export async function _txCopy(pressed: Element): Promise<void> {
  const words = pressed.closest('dialog')?.querySelector('#txModalPre')?.textContent ?? '';
  const isCopied = await copyText(words);
  on.showToast(isCopied ? { kind: 'success', title: 'Copied' } : { kind: 'error', title: 'Copy failed' });
}

export async function _txOpen(id: string): Promise<void> {
  const answer = await ask(getCall, { id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not open it', msg: answer.error || 'not found' });
  const { transcript } = answer;
  on._zvShowModal(transcript.title || 'Transcript', _txModalBody(transcript, spokenIn(transcript)), { wide: true });
}

/** The account that a call seems to have been with. */
export function guessOf({ company, title = '', participants = [] }: Transcript): string {
  const [named = ''] = title.split(/—| - |\|/);
  const theirs = participants.find((person) => typeof person === 'object' && person.side === 'them');
  const guess = company || named.trim() || (theirs ? nameOf(theirs) : '');
  return /^call\b/i.test(guess) ? '' : guess;
}

/** Asks whose call it was, and files it there. */
export async function _txFile(id: string): Promise<void> {
  const read = await ask(getCall, { id });
  const guess = read.ok ? guessOf(read.transcript) : '';
  const picked = await on._zvCompanyPick({ title: 'File this call under which company?', guess, partners: true, allowCreate: true });
  const company = picked && (await on.companyOf(picked));
  if (!company) return;
  const filed = await ask(fileCall, { id, companyId: company.id });
  if (!filed.ok) return void on.showToast({ kind: 'error', title: 'Could not file it', msg: filed.error });
  on.showToast({ kind: 'success', title: `Filed under ${filed.company}`, msg: 'Folding it into the account brief…' });
  await on._txLoad();
}

export async function _txDelete(id: string): Promise<void> {
  if (!(await showConfirm('Delete this call?', ['The recording and its transcript can’t be brought back.'], 'Delete'))) return;
  const deleted = await ask(deleteCall, { id });
  if (!deleted.ok) return void on.showToast({ kind: 'error', title: 'Could not delete', msg: deleted.error });
  on.showToast({ kind: 'success', title: 'Call deleted', msg: 'The transcript, the audio file, and its memory entries.' });
  await on._txLoad();
}
