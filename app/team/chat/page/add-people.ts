import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, empty, openDialog } from '#core/page/kit.ts';
import { addPeople } from '#team/sharing/shared/share-routes.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { _chatReloadLeft } from './chat-page.ts';
import { _chatLeftState } from './state.ts';

const overlay = 'chatAddOverlay';

/** Offers the people whom the user is connected with, and who are not in the conversation. */
export async function _chatAddPeople(roomId: string): Promise<void> {
  // A Sales Room has a page of its own, on which nobody has read the lists yet.
  if (!_chatLeftState.rooms.some(({ id }) => id === roomId)) await _chatReloadLeft();
  const { rooms, conn } = _chatLeftState;
  const there = new Set(rooms.find(({ id }) => id === roomId)?.collaborators?.map(({ email }) => plainAddress(email)));
  const people = conn.accepted.filter(({ withEmail }) => !there.has(withEmail));
  const one = ({ withEmail, withName }: (typeof people)[number]): ReturnType<typeof checkbox> =>
    checkbox({ label: withName || withEmail, value: withEmail, more: { class: 'chk chatAddCb', 'data-name': withName } });
  const dialog = { id: overlay, title: 'Add people', width: 400 };
  if (!people.length) {
    const text = conn.accepted.length ? 'Everybody you are connected with is here already.' : 'You are not connected with anybody yet.';
    return void openDialog({ ...dialog, body: empty({ text }) });
  }
  openDialog({
    ...dialog,
    body: html`<div class="chat-ticks">${people.map(one)}</div>`,
    actions: button({ label: 'Add', kind: 'primary', press: call('_chatAddTicked', roomId, element) }),
  });
}

export async function _chatAddTicked(roomId: string, pressed: HTMLButtonElement): Promise<void> {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.chatAddCb:checked')];
  if (!ticked.length) return void on.showToast({ kind: 'warning', title: 'Tick somebody first' });
  const people = ticked.map(({ value: email, dataset }) => ({ email, name: dataset['name'] ?? '' }));
  await _chatDoAddPeople(roomId, people, pressed);
}

export async function _chatDoAddPeople(
  roomId: string,
  people: { email: string; name: string }[],
  pressed: HTMLButtonElement,
): Promise<void> {
  Object.assign(pressed, { disabled: true, textContent: '…' });
  const answer = await ask(addPeople, { roomId, people });
  Object.assign(pressed, { disabled: false, textContent: 'Add' });
  if (!answer.ok || !answer.added.length) {
    const why = answer.ok ? answer.skipped[0]?.reason : answer.error;
    return void on.showToast({ kind: 'error', title: why || 'Could not add' });
  }
  on.showToast({ kind: 'success', title: 'Added to the conversation' });
  const unsent = answer.mailErrors?.join(' · ');
  if (unsent) on.showToast({ kind: 'warning', title: 'An invitation did not go', msg: unsent });
  document.querySelector<HTMLDialogElement>(`dialog#${overlay}`)?.close();
  await Promise.all([on._teamChatLoad(roomId), _chatReloadLeft()]);
}
