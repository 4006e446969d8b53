/** Puts a question that was highlighted in the app onto the FAQ of a home. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, field, row, tryAgain } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { clipQuestion, faqHomes, type FaqHome } from '../../shared/faq.ts';
import { _lfqState } from './faq.ts';

const longest = 300;
const openAfterMs = 400;

export let _faqClip: { q: string; homes: FaqHome[] } | null = null;

const homes = typedSearch(
  150,
  (q) => ask(faqHomes, { q }),
  (answer) => {
    if (answer.ok) showHomes(answer.homes, answer.total);
    else drawInto('faqClipList', empty({ text: answer.error, action: tryAgain(call('_faqClipFilter')), alert: true }));
  },
);

function showHomes(found: FaqHome[], total: number): void {
  if (_faqClip) _faqClip.homes = found;
  const one = ({ type, id, label, sub }: FaqHome): Html =>
    row({ title: html`<b>${label}</b>`, detail: sub, press: call('_faqClipPick', type, id) });
  const more = total > found.length && html`<p class="hint">and ${total - found.length} more — type to narrow it</p>`;
  drawInto('faqClipList', found.length ? html`${found.map(one)}${more}` : empty({ text: 'No home matches that.' }));
}

export async function _faqClipOpen(): Promise<void> {
  const q = on._evtCtxSelText.trim().slice(0, longest);
  _zvCtxClose();
  if (!q) return void showToast({ kind: 'warning', title: 'Highlight the question first' });
  const first = await ask(faqHomes, {});
  if (!first.ok) return on._bzFail('Your homes could not be read', first.error);
  if (!first.total) {
    const isOffered = Object.values(on._edtDefByType).some(on._reIsCarriedDef);
    const msg = isOffered ? 'Add a home first and the question can go on it.' : 'Nothing here is a home an agent carries yet.';
    return void showToast({ kind: 'info', title: 'No homes on file', msg });
  }
  _faqClip = { q, homes: first.homes };
  const find = { label: 'Find a home', bare: true, input: call('_faqClipFilter') };
  on._roomMiniModal(
    'Save this question to a home’s FAQ',
    html`<p class="faq-clip">“${q}”</p>
      ${field({ ...find, more: { id: 'faqClipFind', placeholder: 'Find a home', autofocus: true } })}
      <div id="faqClipList" class="found"></div>`,
  );
  showHomes(first.homes, first.total);
}

export function _faqClipFilter(): void {
  homes.search(typed('faqClipFind'));
}

export async function _faqClipPick(type: string, id: string): Promise<void> {
  const q = _faqClip?.q;
  if (!q || !type || !id) return;
  homes.cancel();
  on._roomCloseMini();
  const answer = await ask(clipQuestion, { id, q });
  if (!answer.ok) return on._bzFail('Could not save the question', answer.error || 'could not save');
  _lfqState[id] = answer.faq.map((one) => ({ ...one }));
  if (answer.already) showToast({ kind: 'info', title: 'Already on that FAQ', msg: 'That question is there — opening the home…' });
  else
    showToast({
      kind: 'success',
      title: 'Question saved to the FAQ',
      msg: 'It needs an answer before it shows on a Rudi Zadu — opening the home…',
    });
  setTimeout(() => void on._openEntityPage(type, id), openAfterMs);
}
