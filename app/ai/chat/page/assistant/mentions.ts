import { taggedIn, type About } from '#ai/models/shared/assistant.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { placeFor, topmost } from '#core/page/kit/float.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { tellMarked } from '#core/page/kit/marked-option.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { mentionQuery } from '../../shared/requests.ts';
import { chatBox } from '../thread/box.ts';
import type { Suggestion } from './state.ts';

const mostOffered = 8;
const pauseMs = 200;

async function suggestionsFor(q: string): Promise<Suggestion[]> {
  const answer = await ask(recordSearch, { q });
  return (answer.ok ? answer.results.slice(0, mostOffered) : []).map(({ entityType: type, id, name, sub, entityLabel }) => {
    return { type, id, value: name, label: name, sub: [entityLabel, sub].filter(Boolean).join(' · ') };
  });
}

function suggestionRow({ value, sub }: Suggestion, press: Call): Html {
  return html`<button type="button" class="mention-item" role="option" tabindex="-1" onclick="${press}"><span class="cut">${value}</span><span class="cut muted sm">${sub}</span></button>`;
}

/** Shows a list by the box that it serves, which keeps the focus. */
function showList(id: string, box: HTMLElement, rows: Html[]): void {
  document.getElementById(id)?.remove();
  if (!rows.length) return;
  const list = Object.assign(document.createElement('div'), {
    id,
    className: 'menu float mention-list',
    popover: 'manual',
    role: 'listbox',
  });
  list.ariaLabel = 'Records to name';
  list.innerHTML = rows.join('');
  list.addEventListener('mousedown', (press) => press.preventDefault());
  topmost().append(list);
  list.showPopover();
  const { left, top } = placeFor(box.getBoundingClientRect(), list.getBoundingClientRect(), { width: innerWidth, height: innerHeight });
  Object.assign(list.style, { left: `${_zvZfix(left)}px`, top: `${_zvZfix(top)}px` });
}

function highlight(id: string, index: number, box: HTMLElement | null = null): void {
  for (const [at, row] of document.querySelectorAll(`#${id} .mention-item`).entries()) {
    row.ariaSelected = String(row.classList.toggle('active', at === index));
    if (at === index) row.scrollIntoView({ block: 'nearest' });
  }
  tellMarked(box, document.getElementById(id));
}

/** Where an arrow moves the highlight, stopping at both ends; nothing for another key. */
function movedTo(key: string, index: number, count: number): number | undefined {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  return step && Math.max(0, Math.min(count - 1, index + step));
}

/** The box in which Enter was pressed while its list still answered an earlier text. The press counts once that has caught up. */
let pressedIn: HTMLElement | undefined;

function pressAgain(): void {
  const box = pressedIn;
  pressedIn = undefined;
  box?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
}

// The picker of the chat box

/** Enter takes the first at once, but not in an email address or a price ("20 @ 450"): there it sends what was typed. */
function offer(items: Suggestion[]): void {
  const box = document.getElementById('dashInputBox');
  on._dashMentionItems = items;
  on._dashMentionIdx = items.length && /(?:^|\s)@[^@\s][^@]*$/.test(chatBox()?.value ?? '') ? 0 : -1;
  const rows = items.map((item, at) => suggestionRow(item, call('_dashSelectMention', at)));
  if (box) showList('dashMentionList', box, rows);
  _dashHighlightMention();
  pressAgain();
}
const chatSearch = typedSearch(pauseMs, suggestionsFor, offer);

export function _dashSearchMentions(query: string): void {
  chatSearch.search(query);
}

export function _dashHideMention(): void {
  pressedIn = undefined;
  chatSearch.cancel();
  offer([]);
}

export function _dashHighlightMention(): void {
  highlight('dashMentionList', on._dashMentionIdx, chatBox());
}

export function _dashInputChanged(box: HTMLTextAreaElement | null = chatBox()): void {
  pressedIn = undefined;
  const query = mentionQuery(box?.value ?? '');
  const picked = on._dashSelectedEntity;
  const isForAssistant = !on._zvChatThread && on._ZV_DOCK.view !== 'support';
  const isPicked = picked && `${query} `.startsWith(`${picked.value} `);
  if (query && isForAssistant && !isPicked) _dashSearchMentions(query);
  else _dashHideMention();
}

/** The keys of the list while it shows; true for one that it took. */
export function _dashMentionKey({ key, shiftKey }: KeyboardEvent): boolean {
  const moved = movedTo(key, on._dashMentionIdx, on._dashMentionItems.length);
  const box = chatBox();
  if (moved !== undefined) {
    on._dashMentionIdx = moved;
    _dashHighlightMention();
  } else if (key === 'Escape') _dashHideMention();
  else if (!box || !/^(Enter|Tab)$/.test(key) || shiftKey || on._dashMentionIdx < 0) return false;
  else if (chatSearch.answers(mentionQuery(box.value))) _dashSelectMention(on._dashMentionIdx);
  else if (key === 'Enter') pressedIn = box;
  return true;
}

export function _dashOpenEntity({ type, id }: Suggestion): Promise<void> {
  return on._dashOpenSearchHit({ entityType: type, id });
}

let tagged: About[] = [];

/** The records that were tagged in a question and still stand in it. Others may stand in one that is begun and waits. */
export function takeTagged(question: string): About[] {
  const left = taggedIn(question, tagged, (label) => `@${label}`);
  tagged = tagged.filter((one) => !left.includes(one));
  return left;
}

/** Their question stands in the box again. */
export function tagAgain(records: readonly About[]): void {
  tagged.push(...records);
}

/** A mention alone opens its record; one within a question tells the assistant which record is meant. */
export function _dashSelectMention(index: number): void {
  const [item, box] = [on._dashMentionItems[index], chatBox()];
  if (!item || !box) return;
  const before = box.value.slice(0, Math.max(0, box.value.lastIndexOf('@')));
  _dashHideMention();
  box.value = before.trim() && `${before}@${item.value} `;
  if (!box.value) return void _dashOpenEntity(item);
  box.focus();
  on._dashSelectedEntity = item;
  tagged.push({ type: item.type, id: item.id, label: item.value });
}

// The picker of any other text input; all share one popup

type TextInput = HTMLInputElement | HTMLTextAreaElement;
/** The input that the popup serves, and where in it the at sign stands. */
let _mentionActiveInput: TextInput | undefined;
let _mentionStartPos = 0;
let _mentionResults: Suggestion[] = [];
/** The highlighted result; negative while none is. */
let _mentionIdx = -1;

function offerInPopup(results: Suggestion[]): void {
  _mentionResults = results;
  _mentionIdx = results.length ? 0 : -1;
  const rows = results.map((result, at) => suggestionRow(result, call('selectMention', at)));
  if (_mentionActiveInput) showList('mentionPopup', _mentionActiveInput, rows);
  highlight('mentionPopup', _mentionIdx, _mentionActiveInput);
  pressAgain();
}
const popupSearch = typedSearch(pauseMs, suggestionsFor, offerInPopup);

export function showMentionPopup(input: TextInput, query: string): void {
  pressedIn = undefined;
  _mentionActiveInput = input;
  popupSearch.search(query);
}

export function hideMentionPopup(): void {
  pressedIn = undefined;
  popupSearch.cancel();
  offerInPopup([]);
}

/** Writes a compact tag. The input hears of the record by the event `mention`. */
export function selectMention(index: number): void {
  const [input, start, result] = [_mentionActiveInput, _mentionStartPos, _mentionResults[index]];
  if (!input || !result) return;
  input.setRangeText(`@${result.label.replace(/\s/g, '')} `, start, input.selectionStart ?? start, 'end');
  input.dispatchEvent(new CustomEvent('mention', { detail: { type: result.type, id: result.id, label: result.label } }));
  hideMentionPopup();
}

function enterInPopup(): void {
  const input = _mentionActiveInput;
  const typed = input?.value.slice(_mentionStartPos + 1, input.selectionStart ?? undefined) ?? '';
  if (popupSearch.answers(typed)) selectMention(_mentionIdx);
  else pressedIn = input;
}

function popupKey(press: KeyboardEvent): void {
  if (!_mentionResults.length) return;
  const moved = movedTo(press.key, _mentionIdx, _mentionResults.length);
  if (moved !== undefined) highlight('mentionPopup', (_mentionIdx = moved), _mentionActiveInput);
  else if (press.key === 'Enter' && _mentionIdx >= 0 && !press.shiftKey) enterInPopup();
  else if (press.key === 'Escape') hideMentionPopup();
  else return;
  press.preventDefault();
  press.stopImmediatePropagation();
}

export function initMentionInput(input: TextInput): void {
  const box: HTMLElement = input;
  box.addEventListener('keydown', popupKey, { capture: true });
  box.addEventListener('blur', () => setTimeout(hideMentionPopup, pauseMs));
  box.addEventListener('input', () => {
    const typed = /(?<!\S)@([^\s@]+)$/.exec(input.value.slice(0, input.selectionStart ?? 0));
    if (!typed) return hideMentionPopup();
    _mentionStartPos = typed.index;
    showMentionPopup(input, typed[1] ?? '');
  });
}
