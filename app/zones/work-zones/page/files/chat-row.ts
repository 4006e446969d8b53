// The row of a Work Zone from which its page gets a chat, and the documents that the chat and the page have.
import { ask } from '#core/page/ask.ts';
import { call, checked } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, toggle, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { short } from '#zones/builder/shared/ask/rules.ts';
import { publishWorkZone } from '../../shared/routes.ts';
import { chatStatus, setChat, type ChatStatus } from '../../shared/files/chat.ts';
import { reopen } from '../panel/panel.ts';
import { byId, tell } from '../tell.ts';

export const title = 'AI chat on the page';
/** The row that shows, and what it last told. */
const row: { id: string; holder?: HTMLElement | null; state?: ChatStatus } = { id: '' };

function drawn(id: string, state: ChatStatus): Html {
  const { on: isOn, live, accounts, docs, chars, cut, docsUnread, docsOver, docsTicked, showTicked, needsPublish, perDay } = state;
  const read = docs.length - docsUnread.length - docsOver.length;
  const from = [accounts > 0 && `what the page says of ${counted(accounts, 'account')}`, read > 0 && counted(read, 'document')];
  const sources = from.filter(Boolean).join(' and ');
  const what = sources
    ? `Readers ask, and it answers from ${sources} (${short(chars)} characters), up to ${perDay} times a day.`
    : 'Readers ask, and it answers from the page and the documents that you tick.';
  const news = needsPublish && (isOn && !live ? 'It shows after the next update.' : 'The page changes with the next update.');
  const left = (words: string, names: readonly string[]): Html | false =>
    names.length > 0 &&
    html`<p class="hint soon">${words} ${names.slice(0, 5).join(', ')}${phrase(' and ', Math.max(0, names.length - 5) || '', ' more')}.</p>`;
  const tick = (which: 'ask' | 'show', label: string, count: number): Html =>
    button({ label: `${label}${phrase(' (', count || '', ')')}`, small: true, kind: 'line', press: call('_zvWorkAskDocs', id, which) });
  return html`${toggle({ label: title, checked: isOn, change: call('_zvWorkAskSet', id, checked) })}
    <p class="hint">${what}${news && html` <b class="soon">${news}</b>`}</p>
    ${left('Without text to read:', docsUnread)}${left('No room left for:', docsOver)}${left('Not all of it fits for:', cut)}
    <div class="wz-foot">${tick('ask', 'Files it answers from', docsTicked)}${tick('show', 'Documents on the page', showTicked)}</div>`;
}

function draw(id: string, state: ChatStatus): void {
  if (row.id !== id) return;
  row.state = state;
  if (row.holder) row.holder.innerHTML = drawn(id, state).text;
}

export async function _zvWorkAskRow(holder: HTMLElement | null | undefined, wzId: string): Promise<void> {
  if (!holder || !wzId) return;
  if (row.id !== wzId) Object.assign(row, { id: wzId, state: undefined });
  row.holder = holder;
  if (row.state) draw(wzId, row.state);
  const answer = await ask(chatStatus, { id: wzId });
  if (answer.ok) draw(wzId, answer);
  else if (row.holder === holder)
    holder.innerHTML = empty({
      text: answer.error || 'This can’t be read.',
      action: tryAgain(call('_zvWorkAskAgain', wzId)),
      alert: true,
    }).text;
}

export const _zvWorkAskAgain = (id: string): Promise<void> => _zvWorkAskRow(row.holder, id);

/** Draws what was saved, and updates a live page that is behind; tells whether it was. A big one goes up a while later. */
export async function follow(id: string, state: ChatStatus): Promise<boolean> {
  draw(id, state);
  if (!state.published || !state.needsPublish) return false;
  const answer = await ask(publishWorkZone, { id });
  if (!answer.ok) {
    tell('error', title, `Saved, but the page could not be updated: ${answer.error || 'failed'}. Press Update now.`);
    return false;
  }
  if (byId('wzPage')) await reopen(id);
  else await _zvWorkAskAgain(id);
  return !answer.building;
}

const question = 'Turn the AI chat on for this page?';
const terms =
  'The words of this page, and of any files you tick, are copied to zovira’s cloud so questions can be answered while this app is closed. Answers are written by an AI model and paid from your AI allowance.';

export async function _zvWorkAskSet(id: string, isOn: boolean): Promise<void> {
  const again = (): Promise<void> => _zvWorkAskAgain(id);
  if (isOn && !(await showConfirm(question, [terms], 'Turn it on'))) return again();
  const answer = await ask(setChat, { id, on: isOn });
  if (!answer.ok) {
    tell('error', title, answer.error || 'That did not work.');
    return again();
  }
  const isUpdated = await follow(id, answer);
  const said = isOn
    ? isUpdated
      ? 'On. The chat is on the page now.'
      : 'On. It shows after the next publish.'
    : isUpdated
      ? 'Off. The chat and its copy of the page are removed.'
      : 'Off. It leaves the page with the next publish.';
  tell('success', title, said);
}
