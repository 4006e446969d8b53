import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field, radio, select, textArea } from '#core/page/kit/field.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { _dashCardStore } from './actions.ts';
import { changeCard } from './saved.ts';

const noteBox = (id: 'dashNoteTitle' | 'dashNoteText'): HTMLInputElement | null => document.querySelector(`#${id}`);

/** Opens the input of a note in the place of the pills under the chat box. */
export function _dashShowNoteInput(zone = 'dashboard-right'): void {
  const pills = document.getElementById('dashChips');
  if (!pills) return;
  if (!document.getElementById('dashNoteWidget')) {
    const input = html`<div id="dashNoteWidget">
      ${field({ label: 'Title', over: true, more: { id: 'dashNoteTitle', placeholder: 'Note' } })}
      ${textArea({ label: 'Text', over: true, more: { id: 'dashNoteText' } })}
      <div class="acts">${button({ label: 'Pin the note', kind: 'primary', small: true, press: call('_dashPinNoteCard') })}${button({ label: 'Cancel', small: true, press: call('_dashHideNoteInput') })}</div>
    </div>`;
    pills.insertAdjacentHTML('beforebegin', input.text);
  }
  document.getElementById('dashNoteWidget')?.setAttribute('data-into', zone);
  pills.hidden = true;
  noteBox('dashNoteText')?.focus();
}

export function _dashHideNoteInput(): void {
  document.getElementById('dashNoteWidget')?.remove();
  document.getElementById('dashChips')?.removeAttribute('hidden');
}

/** The input stays, with its text, when the note can't be pinned. */
export async function _dashPinNoteCard(): Promise<void> {
  const [input, box] = [document.getElementById('dashNoteWidget'), noteBox('dashNoteText')];
  const text = box?.value.trim();
  if (!input || !text) return box?.focus();
  const [title, zone = ''] = [noteBox('dashNoteTitle')?.value.trim() || 'Note', input.dataset['into']];
  input.inert = true;
  if (await on._dashPinCard({ id: `card_${Date.now()}_note`, title, cardType: 'note', span: 2, zone, data: { text } }))
    _dashHideNoteInput();
  input.inert = false;
}

export function _dashEditTitle(cardId: string): void {
  const line = document.getElementById(`dcht-${cardId}`);
  if (!line || line.querySelector('input')) return;
  const card = _dashCardStore.get(cardId);
  const before = card?.title ?? '';
  const input = Object.assign(document.createElement('input'), { value: before, ariaLabel: 'Title' });
  const end = (title: string, isSaved: boolean): void => {
    input.onblur = null;
    Object.assign(line, { textContent: title.toUpperCase(), hidden: !title });
    if (!isSaved) return;
    if (card) card.title = title;
    void on._dashSaveCardTitle(cardId, title);
  };
  input.onblur = () => end(input.value.trim(), true);
  input.onkeydown = ({ key }) => {
    if (key === 'Enter') end(input.value.trim(), true);
    else if (key === 'Escape') end(before, false);
  };
  line.hidden = false;
  line.replaceChildren(input);
  input.focus();
  input.select();
}

/** Opens, or closes, the layer on which a card's address is set. */
export function _dashConfigCard(cardId: string): void {
  const card = _dashCardStore.get(cardId);
  const shown = document.querySelector(`[data-card-id="${CSS.escape(cardId)}"]`);
  if (!card || !shown) return;
  const open = shown.querySelector('.dc-config');
  if (open) return open.remove();
  const layer = Object.assign(document.createElement('form'), { className: 'dc-config' });
  const label = card.cardType === 'feed' ? 'Feed URL' : 'Action URL / Target';
  layer.innerHTML = html`${field({ label, over: true, value: card.data?.url || card.data?.action_url })}
    <div class="acts">${button({ label: 'Save', small: true, kind: 'line', more: { type: 'submit' } })}${button({ label: 'Cancel', small: true, more: { type: 'reset' } })}</div>`.text;
  const input = layer.querySelector('input')!;
  layer.onclick = (press) => press.stopPropagation();
  layer.onreset = () => layer.remove();
  layer.onsubmit = (sent) => {
    sent.preventDefault();
    layer.remove();
    const url = input.value.trim();
    if (url) void on._dashUpdateCardData(cardId, { url });
  };
  shown.append(layer);
  input.focus();
  input.select();
}

const editDialog = (): HTMLDialogElement | null => document.querySelector('#dashCardEditModal');

function choiceOf(label: string, name: string, choices: Record<string, string>, chosen: unknown): Html {
  const radios = Object.entries(choices).map(([value, words]) => radio({ label: words, name, value, checked: value === String(chosen) }));
  return html`<div class="dce-choice" role="radiogroup" aria-label="${label}"><span class="muted">${label}</span>${radios}</div>`;
}

export function _dashOpenEdit(cardId: string): void {
  const card = _dashCardStore.get(cardId);
  if (!card) return;
  const { title, cardType, data = {}, span = 2, zone = 'dashboard', cardSlot } = card;
  const pages = on._navAvailableTargets().map(({ id, label }) => ({ value: id, label }));
  const dialog = openDialog({
    id: 'dashCardEditModal',
    title: 'Edit the card',
    width: 440,
    body: html`${field({ label: 'Title', name: 'title', value: title, over: true })}
      ${cardType === 'note' && textArea({ label: 'Text', name: 'text', value: data.text, over: true, rows: 6 })}
      ${data.action === 'nav' && select({ label: 'Page', name: 'nav', value: data.nav, over: true, choices: pages })}
      ${choiceOf('Width', 'width', { 1: 'Narrow', 2: 'Normal', 3: 'Wide' }, span)}
      ${choiceOf('Place', 'zone', { 'dashboard-left': 'Left', dashboard: 'Under the chat', 'dashboard-right': 'Right' }, zone)}
      ${choiceOf('Slot', 'slot', { 1: '1', 2: '2', 3: '3', 4: '4', 5: '5', 6: '6' }, cardSlot)}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  dialog.dataset['card'] = cardId;
  keepsTyped(dialog, () => (dialog.querySelector('textarea')?.value ?? data.text) !== data.text);
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void on._dashCommitEdit();
  });
}

export function _dceCloseEdit(): void {
  editDialog()?.close();
}

/** A refused save leaves the dialog open, with what was typed. */
export async function _dashCommitEdit(): Promise<void> {
  const [id, form] = [editDialog()?.dataset['card'], editDialog()?.querySelector('form')];
  if (!id || !form) return;
  const {
    title = '',
    text = '',
    nav = '',
    width = 2,
    zone,
    slot,
  } = Object.fromEntries(new FormData(form)) as Partial<Record<string, string>>;
  const { error, missing } = await changeCard(id, (card) => {
    const own = { ...(card.cardType === 'note' && { text }), ...(card.data?.action === 'nav' && { nav }) };
    Object.assign(card, { title: title.trim(), span: Number(width), data: { ...card.data, ...own, cardWidth: Number(width) } });
    if (zone) card.zone = zone;
    if (slot) card.cardSlot = Number(slot);
  });
  if (error) return void showToast({ kind: 'error', title: 'Card save failed', msg: error });
  if (missing) showToast({ kind: 'error', title: 'Card not found', msg: 'This card is not in the saved layout.' });
  _dceCloseEdit();
  await on._dashLoadPinned();
}
