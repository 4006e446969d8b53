import { drawInto, say, setValue, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, chip, field } from '#core/page/kit.ts';
import { domOf } from '#core/shared/domain.ts';
import { everyAddress, pieces } from '#core/shared/header-addresses.ts';
import { inbox } from '../state.ts';

export function _trustRenderList(): void {
  const one = (entry: string, at: number) =>
    chip({ label: `${entry} ×`, press: call('_trustRemove', at), more: { title: 'Remove', 'aria-pressed': undefined } });
  drawInto(
    'trustList',
    inbox._trustedSenders?.length ? html`${inbox._trustedSenders.map(one)}` : html`<span class="muted">No trusted senders yet.</span>`,
  );
}

/** Changes the list as it is stored: a sender may have been trusted in another window meanwhile. */
async function _trustSave(change: (stored: string[]) => string[]): Promise<boolean> {
  const config = await on._cfgRead().catch((error: Error) => say('trustStatus', `Could not save: ${error.message}`, 'late'));
  if (!config) return false;
  const trustedSenders = change(config.trustedSenders ?? []);
  const isSaved = await on._cfgSave({ trustedSenders }, 'trustStatus', { ms: 1500, failed: 'Could not save' });
  if (isSaved) inbox._trustedSenders = trustedSenders;
  _trustRenderList();
  return isSaved;
}

/** The addresses in a text; without one, the domains, also of a site's address. */
function entriesIn(text: string): string[] {
  return text.match(everyAddress) ?? text.split(/\s+/).map(domOf).filter(Boolean);
}

export async function _trustAdd(): Promise<void> {
  const entries = pieces(typed('trustAddInput').toLowerCase().replaceAll('*@', '@')).flatMap(entriesIn);
  if (!entries.length) {
    document.getElementById('trustAddInput')?.focus();
    return say('trustStatus', 'Type an address, or a whole domain.', 'late');
  }
  if (await _trustSave((stored) => [...new Set([...stored, ...entries])])) setValue('trustAddInput', '');
}

export async function _trustRemove(index: number): Promise<void> {
  const removed = inbox._trustedSenders?.[index];
  await _trustSave((stored) => stored.filter((entry) => entry !== removed));
}

export async function _trustOpen(place: HTMLElement): Promise<void> {
  inbox._trustedSenders = (await on._cfgRead()).trustedSenders ?? [];
  const add = button({ label: 'Add', small: true, more: { type: 'submit' } });
  place.innerHTML = card({
    title: 'Trusted senders',
    body: html`<p>Their mail shows its pictures from the web at once.</p>
      <form>${field({ label: 'Sender', end: add, more: { id: 'trustAddInput', placeholder: 'An address, or a whole domain' } })}</form>
      <div id="trustList" class="acts"></div>
      <p id="trustStatus" class="says" role="status"></p>`,
  }).text;
  place.querySelector('form')?.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void _trustAdd();
  });
  _trustRenderList();
}
