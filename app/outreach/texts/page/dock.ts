/** Texts among the chat dock's messages: the contact's own card, written to from the chat box. */
import { ask } from '#core/page/ask.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, chip, row, sectionHead } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { recentTexts, type RecentText } from '../shared/routes.ts';
import { _smsSt, boxOf } from './state.ts';
import { _smsClaim, _smsLoad, _smsSend, cardBody } from './thread.ts';

let open: { id: string; name: string } | null = null;
let recent: RecentText[] = [];

const list = (): HTMLElement | null => document.getElementById('dashMessages');
const chatBox = (): HTMLTextAreaElement | null => document.querySelector('#dashInput');
const root = (): HTMLElement | null => document.getElementById('zvTextThread');

const receiverOf = (id: string): string => `text ${id}`;

function setPlaceholder(): void {
  if (open) on._dashWriteTo(receiverOf(open.id));
  const [box, words] = [chatBox(), `Text ${firstNameOf(open?.name ?? '') || 'them'}... Enter sends it as a text`];
  if (box && open && box.placeholder !== words) box.placeholder = words;
}

/** Whatever else takes the list ends the conversation; while it lasts, the box says where its words go. */
const watcher = new MutationObserver(() => (root() ? setPlaceholder() : close()));

function close(): void {
  open = null;
  watcher.disconnect();
  on._zvChatSetInputMode();
}

function draw(into: HTMLElement, { id, name }: { id: string; name: string }): void {
  into.innerHTML = html`<div id="zvTextThread">
    <div class="sms-head">${chip({ label: 'Messages', icon: 'back', press: call('_zvTextBack') })}<b class="cut grow">${name || 'Texts'}</b>${chip({ label: 'Open contact', press: call('_openEntityPage', 'contact', id) })}</div>
    <p class="hint">Texts, through Messages on this Mac. Type in the chat box below.</p>
    ${cardBody(id)}
  </div>`.text;
  setPlaceholder();
}

export async function _zvTextPop(id: string, name = ''): Promise<void> {
  const [messages, box] = [list(), chatBox()];
  if (!id) return;
  if (!messages || !box) return on._openEntityPage('contact', id);
  // The view keeps the assistant's conversation for the way back.
  if (on._ZV_DOCK.view !== 'messages' || on._zvChatThread) on._zvDockShow('messages');
  draw(messages, (open = { id, name }));
  watcher.observe(messages, { childList: true });
  watcher.observe(box, { attributeFilter: ['placeholder'] });
  box.focus();
  await _smsLoad(id);
}

export function _zvTextBack(): void {
  close();
  on._zvDockRenderMessages();
}

function whyNot(id: string): string {
  const { d } = _smsSt(id);
  if (open?.id !== id) return 'The conversation was closed before the text could go.';
  if (d?.reason === 'unavailable') return 'The texts could not be read just now. Try it again in a moment.';
  return 'There is no number to text for this contact. Open the contact to add one.';
}

async function sendFromChatBox(id: string): Promise<void> {
  const box = chatBox();
  const text = box?.value.trim();
  if (!box || !text) return;
  [box.value, box.style.height] = ['', ''];
  box.focus();
  // Whether there is a number to text is known once their texts were read.
  if (!_smsSt(id).d?.ok) await _smsLoad(id);
  const card = open?.id === id && root()?.querySelector('.sms-wrap');
  if (card) _smsClaim(id, card);
  const own = card && boxOf(id);
  if (own) {
    // The card's own box is out of sight here, and may hold what was begun on the contact's page.
    const begun = own.value;
    const keepBegun = (): void => {
      _smsSt(id).typed = begun;
      Object.assign(boxOf(id) ?? {}, { value: begun });
    };
    own.value = text;
    const sending = _smsSend(id);
    keepBegun();
    if (await sending) return;
    keepBegun();
  } else showToast({ kind: 'error', title: 'Not sent', msg: whyNot(id) });
  on._dashGiveBack(receiverOf(id), text);
}

function recentRow({ contactId, name, at, fromMe, text }: RecentText): Html {
  const detail = `${fromMe ? 'You: ' : ''}${text}`;
  return row({ title: name, detail, detailFigure: on._zvAutoAgo(at), mark: avatar({ name }), press: call('_zvTextPop', contactId, name) });
}

function drawRecent(): void {
  const messages = list();
  if (!messages || open || on._ZV_DOCK.view !== 'messages' || on._zvChatThread) return;
  messages.querySelector('#zvRecentTexts')?.remove();
  if (!recent.length) return;
  messages.querySelector(':scope > .empty')?.remove();
  messages.insertAdjacentHTML(
    'beforeend',
    html`<div id="zvRecentTexts">${sectionHead({ title: 'Texts' })}${recent.map(recentRow)}</div>`.text,
  );
}

async function readRecent(): Promise<void> {
  const answer = await ask(recentTexts, {});
  if (!answer.ok || JSON.stringify(answer.texts) === JSON.stringify(recent)) return;
  recent = answer.texts;
  drawRecent();
}

export function followRecent(): void {
  if (on._ZV_DOCK.view === 'messages' && list()?.checkVisibility()) void readRecent();
}

export function joinDock(): void {
  wrap('_dashSend', 'texts', (before) => () => (open && root()?.checkVisibility() ? sendFromChatBox(open.id) : before()));
  wrap('_zvDockRenderMessages', 'texts', (before) => () => {
    const messages = list();
    if (open && messages && on._ZV_DOCK.view === 'messages') return root() ? undefined : draw(messages, open);
    if (open) close();
    before();
    drawRecent();
    void readRecent();
  });
}
