/** What can be put into a text: an emoji, a home's summary or one of its documents, the contact's files, a file of this Mac. */
import { ask } from '#core/page/ask.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, icon, openFloat, tabs } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { documentsFor, type ListedDocument } from '#book/documents/shared/document.ts';
import { homeSummary, textableHomes, type Home } from '../shared/routes.ts';
import { _smsAttach, _smsSt, boxOf, type AttachState } from './state.ts';

const SMS_EMOJI = '👍 🙏 😊 😄 😂 😉 😍 🤔 👋 👏 🙌 🤝 💪 👀 🎉 🥂 ✅ ❌ ❗ ❓ ⭐ 🔥 💯 ❤️ 🏡 🔑 📍 📅 ⏰ 📞 📄 ☕'.split(' ');
const mostHomes = 30;

export function _smsClosePops(id: string): void {
  for (const pop of [`smsEmoji_${id}`, `smsAttach_${id}`]) document.getElementById(pop)?.closest<HTMLElement>('[popover]')?.hidePopover();
}

/** False when the press closed it. */
function toggle(id: string, popId: string, label: string, anchor: Element, content: Html): boolean {
  const wasOpen = document.getElementById(popId)?.checkVisibility();
  _smsClosePops(id);
  if (!wasOpen) openFloat(anchor, { label, content: html`<div class="sms-pop" id="${popId}">${content}</div>` });
  return !wasOpen;
}

export function _smsEmojiOpen(id: string, pressed: Element): void {
  const all = SMS_EMOJI.map((emoji) => html`<button type="button" onclick="${call('_smsInsert', id, emoji)}">${emoji}</button>`);
  toggle(id, `smsEmoji_${id}`, 'Emoji', pressed, html`<div class="sms-emoji">${all}</div>`);
}

const loading = (): Html => empty({ text: 'Loading…' });

function documentsHtml(id: string, documents: ListedDocument[] | null, none: string): Html {
  if (!documents) return loading();
  const line = ({ id: docId, filename, name }: ListedDocument): Html =>
    html`<div class="li">${icon('file')}<span class="cut grow">${filename || name}</span>${button({ label: 'Send', small: true, kind: 'line', press: call('_smsSendFile', id, docId, filename || name) })}</div>`;
  return documents.length ? html`${documents.map(line)}` : empty({ text: none });
}

function listHtml(id: string, { tab, q, homes, home, docs, mine }: AttachState): Html {
  if (tab === 'mine') return documentsHtml(id, mine, 'Nothing is filed on them yet.');
  if (home)
    return html`<div class="li"><b class="cut grow">${home.label}</b>${button({ label: 'Summary', small: true, kind: 'line', press: call('_smsAttachSummary', id) })}</div>${documentsHtml(id, docs, 'This home has no documents.')}`;
  if (!homes) return loading();
  const found = homes.filter(({ label }) => label.toLowerCase().includes(q.trim().toLowerCase())).slice(0, mostHomes);
  const line = (one: Home): Html =>
    html`<button type="button" class="li" onclick="${call('_smsAttachHome', id, one.id, one.type)}">${icon('home')}<span class="cut">${one.label}</span></button>`;
  return found.length ? html`${found.map(line)}` : empty({ text: homes.length ? 'No home is called that.' : 'No homes are on file.' });
}

function attachHtml(id: string, state: AttachState): Html {
  const offered = [
    { key: 'home', label: 'Homes' },
    { key: 'mine', label: 'Their files' },
  ];
  return html`${tabs({ label: 'What to attach', look: 'caps', tabs: offered, on: state.tab, press: (key) => call('_smsAttachTab', id, key) })}
    ${state.tab === 'home' && field({ label: 'Find a home', bare: true, value: state.q, input: call('_smsAttachFilter', id, value), more: { placeholder: 'Find a home' } })}
    <div class="sms-attach-list">${listHtml(id, state)}</div>
    <label class="li can-press">${icon('upload')}A file from this Mac…<input type="file" multiple class="unseen" onchange="${call('_smsMacPick', id, element)}" /></label>`;
}

/** Draws the list alone: the user may be typing in the filter above it. */
function _smsAttachPaint(id: string): void {
  const [list, state] = [document.getElementById(`smsAttach_${id}`)?.querySelector('.sms-attach-list'), _smsAttach[id]];
  if (list && state) list.innerHTML = listHtml(id, state).text;
}

async function documentsOf(entityId: string): Promise<ListedDocument[]> {
  const answer = await ask(documentsFor, { entityId });
  return answer.ok ? answer.documents : [];
}

export async function _smsAttachOpen(id: string, pressed: Element): Promise<void> {
  const state = (_smsAttach[id] ??= { tab: 'home', q: '', homes: null, home: null, docs: null, mine: null });
  if (!toggle(id, `smsAttach_${id}`, 'Attach', pressed, attachHtml(id, state))) return;
  // What is known shows at once; a home or a file that came since follows.
  const [homes, own] = await Promise.all([ask(textableHomes, {}), ask(documentsFor, { entityId: id })]);
  state.homes = homes.ok ? homes.homes : (state.homes ?? []);
  state.mine = own.ok ? own.documents : (state.mine ?? []);
  _smsAttachPaint(id);
}

export function _smsAttachTab(id: string, tab: string): void {
  const [pop, state] = [document.getElementById(`smsAttach_${id}`), _smsAttach[id]];
  if (!pop || !state) return;
  pop.innerHTML = attachHtml(id, Object.assign(state, { tab: tab === 'mine' ? tab : 'home', home: null })).text;
  pop.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
}

export function _smsAttachFilter(id: string, q: string): void {
  Object.assign(_smsAttach[id] ?? {}, { q, home: null });
  _smsAttachPaint(id);
}

export async function _smsAttachHome(id: string, homeId: string, type: string): Promise<void> {
  const state = _smsAttach[id];
  if (!state) return;
  const home = state.homes?.find((one) => one.id === homeId && one.type === type) ?? null;
  Object.assign(state, { home, docs: null });
  _smsAttachPaint(id);
  const docs = await Promise.all([...new Set([homeId, home?.propertyId || homeId])].map(documentsOf));
  if (state.home === home) state.docs = docs.flat();
  _smsAttachPaint(id);
}

/** The summary is put into the box to be edited, and never sent from here. */
export async function _smsAttachSummary(id: string): Promise<void> {
  const home = _smsAttach[id]?.home;
  if (!home) return;
  const answer = await ask(homeSummary, { type: home.type, id: home.id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'No summary', msg: answer.error || 'no summary' });
  _smsClosePops(id);
  const box = boxOf(id);
  if (!box) return;
  _smsSt(id).typed = box.value = [box.value.trimEnd(), answer.text].filter(Boolean).join('\n');
  box.focus();
}
