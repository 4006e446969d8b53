import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { goOnInPage, tabIntoPage } from '#core/page/panels.ts';
import { keyHint } from '#core/page/kit/marks.ts';
import { holds, lookedFor } from '#core/shared/searched.ts';
import { aiReady } from '#ai/models/shared/ready.ts';
import { pastedSite } from '#book/records/shared/website.ts';
import { askChat } from '../commands/chat.ts';
import { known } from '../follow.ts';
import { refill } from './cache.ts';
import { askedAbout } from '../../shared/question.ts';
import { _cmdkLocalHits } from './local-hits.ts';
import { _cmdkRemoteHits } from './remote-hits.ts';
import { makeRow, type Row } from './row.ts';
import { _cmdkStaticItems } from './static-items.ts';

/** The rows on screen, and which of them is selected. */
export let _cmdkItems: Row[] = [];
export let _cmdkSel = 0;
/** Counts the terms searched for: an answer to an earlier one is dropped. */
export let _cmdkSeq = 0;
export let _cmdkTimer: ReturnType<typeof setTimeout> | undefined;

/** The pause in typing after which the server is asked. */
const pauseMs = 160;
/** What has led the list this long was read: Enter is meant for it, whatever comes late. */
const readMs = 500;

let typedAt = 0;
/** What the server found for the text in the field, once it has answered. */
let found: Row[] | undefined;
/** The same for what a question is about, where its own words find nothing. */
let foundAbout: Row[] | undefined;
/** The row on which Enter was pressed before that, or before the lists were in. */
let entered: Row | undefined;
/** Done once the lists in memory are as they stood when the palette was opened. */
let warmed: Promise<void> | undefined;

function input(): HTMLInputElement | null {
  return document.querySelector<HTMLInputElement>('#cmdkInput');
}

const written = (): string => input()?.value.trim() ?? '';
/** What is looked for: by a page's address, the records of its site. */
const typed = (): string => pastedSite(written());

/** Whoever asks for a search while one is open begins another: what stands there goes with the next key. */
function searchAnew(open: HTMLInputElement, text: string): void {
  if (text) {
    open.value = text;
    _cmdkOnInput();
  }
  open.focus();
  open.select();
}

/** `isEntered` where Enter was pressed after the text already. */
export function openPalette(text = '', isEntered = false): void {
  const open = input();
  if (open) return searchAnew(open, text);
  const overlay = document.createElement('dialog');
  overlay.id = 'cmdkOverlay';
  overlay.className = 'cmdk-over';
  overlay.ariaLabel = 'Find anything';
  const field = {
    id: 'cmdkInput',
    type: 'text',
    class: 'grow',
    value: text,
    role: 'combobox',
    autocomplete: 'off',
    spellcheck: 'false',
    autofocus: true,
    placeholder: 'Search contacts, leads, deals — or type a command…',
    'aria-controls': 'cmdkList',
    'aria-expanded': 'true',
    'aria-label': 'Find anything',
    oninput: call('_cmdkOnInput'),
    onkeydown: call('_cmdkKey', event),
  };
  overlay.innerHTML =
    html`<div class="cmdk"><label>${icon('search')}<input${attributes(field)} />${keyHint('esc')}</label><div id="cmdkList" role="listbox" aria-label="Results"></div></div>`.text;
  overlay.addEventListener('click', (press) => press.target === overlay && _cmdkClose());
  overlay.addEventListener('close', () => overlay.remove());
  document.body.append(overlay);
  overlay.showModal();
  input()?.setSelectionRange(text.length, text.length);
  _cmdkOnInput();
  warmed = _cmdkWarmCache();
  if (isEntered) enter();
}

export function _cmdkClose(): void {
  clearTimeout(_cmdkTimer);
  _cmdkSeq++;
  entered = undefined;
  const overlay = document.querySelector<HTMLDialogElement>('#cmdkOverlay');
  if (!overlay) return;
  overlay.close();
  overlay.remove();
  goOnInPage();
}

export async function _cmdkWarmCache(): Promise<void> {
  await refill();
  if (typed()) draw();
}

function askRow(term: string): Row {
  return makeRow('ai', '', 'sparkle', html`Ask zovira: <b>${term}</b>`, 'AI', () => _cmdkAskAI(term));
}

/** Draws what is in memory on the very key, then adds what the server finds once the typing pauses. */
export function _cmdkOnInput(): void {
  typedAt = performance.now();
  found = foundAbout = entered = undefined;
  _cmdkSel = 0;
  _cmdkSeq++;
  clearTimeout(_cmdkTimer);
  draw();
  if (typed()) _cmdkTimer = setTimeout(askServer, pauseMs);
}

function draw(): void {
  const term = typed();
  const fixed = _cmdkStaticItems(term);
  const hits = term ? [..._cmdkLocalHits(term), ...(found ?? [])] : [];
  on._cmdkRender(term ? [...(hits.length ? hits : hitsAbout(term)), ...fixed, askRow(written())] : fixed);
}

/** What to look for instead of a whole question; nothing where an AI answers it, which Enter is meant for. */
const subjectsOf = (question: string): string[] => (aiReady(known ?? {}) ? [] : askedAbout(question));

function hitsAbout(question: string): Row[] {
  const rows = [...subjectsOf(question).flatMap(_cmdkLocalHits), ...(foundAbout ?? [])];
  return [...new Map(rows.map((row) => [`${row.kind} ${row.of}`, row])).values()];
}

async function askServer(): Promise<void> {
  const [term, seq] = [typed(), _cmdkSeq];
  const rows = await _cmdkRemoteHits(term, seq);
  if (!rows) return;
  found = rows;
  draw();
  const about = rows.length || _cmdkLocalHits(term).length ? [] : subjectsOf(term);
  for (const one of about) {
    const more = await _cmdkRemoteHits(one, seq);
    if (!more) return;
    foundAbout = [...(foundAbout ?? []), ...more];
  }
  if (about.length) draw();
}

/** Whether the first row was found by the words that were typed, and not by their letters alone. */
function isNamed(): boolean {
  const { kind } = _cmdkItems[0] ?? {};
  return kind === 'contact' || (kind !== 'ai' && holds(document.getElementById('cmdk-0')?.textContent ?? '', lookedFor(typed()).term));
}

/** Whether the first row bears the words as its own name, and not as that of the firm beside it. */
function isCalled(): boolean {
  return _cmdkItems[0]?.kind !== 'ai' && holds(document.querySelector('#cmdk-0 > .grow')?.textContent ?? '', lookedFor(typed()).term);
}

const isRead = (): boolean => performance.now() - typedAt > readMs;

export function _cmdkRender(rows: Row[]): void {
  // rows that come late go in between: a choice that was made stays on its row, else the best one is chosen
  const chosen = _cmdkSel || (isRead() && isNamed()) ? _cmdkItems[_cmdkSel] : undefined;
  const selected = chosen ? rows.findIndex(({ kind, of }) => kind === chosen.kind && of === chosen.of) : 0;
  _cmdkSel = Math.max(0, selected >= 0 ? selected : Math.min(_cmdkSel, rows.length - 1));
  _cmdkItems = rows;
  const list = document.getElementById('cmdkList');
  if (!list) return;
  const one = (row: Row, at: number) =>
    html`<div role="option" id="cmdk-${at}" onclick="${call('_cmdkExec', at)}" onmousemove="${call('_cmdkHover', at)}"><span class="mark">${row.icon}</span><span class="cut grow">${row.label}</span><span class="note cut">${row.sub}</span></div>`;
  list.innerHTML = (rows.length ? html`${rows.map(one)}` : html`<p class="none">No matches</p>`).text;
  markSelected();
}

function markSelected(): void {
  document.querySelectorAll('#cmdkList > [role=option]').forEach((row, at) => {
    row.classList.toggle('on', at === _cmdkSel);
    row.ariaSelected = String(at === _cmdkSel);
  });
  input()?.setAttribute('aria-activedescendant', `cmdk-${_cmdkSel}`);
}

export function _cmdkHover(index: number): void {
  if (index === _cmdkSel) return;
  _cmdkSel = index;
  markSelected();
}

/** Moves the selection by some rows, round both ends. */
export function _cmdkMove(delta: number): void {
  const count = _cmdkItems.length;
  if (!count) return;
  entered = undefined;
  _cmdkHover((_cmdkSel + delta + count) % count);
  document.getElementById(`cmdk-${_cmdkSel}`)?.scrollIntoView({ block: 'nearest' });
}

export function _cmdkExec(index: number): void {
  run(_cmdkItems[index]);
}

function run(row: Row | undefined): void {
  if (!row) return;
  _cmdkClose();
  // The button in the menus with which the search began is done with: the next Tab leads to what was found.
  if (document.activeElement?.matches('button') && !document.activeElement.closest('.panel, dialog')) tabIntoPage();
  row.run();
}

/** Who types a name and presses Enter at once means the record, though only the server may know it, or a list that is still read. */
function enter(): void {
  if (entered) return;
  if (!typed() || _cmdkSel || isCalled() || (isRead() && isNamed())) return _cmdkExec(_cmdkSel);
  entered = _cmdkItems[0];
  clearTimeout(_cmdkTimer);
  void runOnceFound(entered);
}

async function runOnceFound(row: Row | undefined): Promise<void> {
  if (!found) await askServer();
  // The people of a firm are found before the firm itself where its list is still read.
  if (!isCalled()) await warmed;
  if (entered === row) run(isNamed() ? _cmdkItems[0] : row);
}

export function _cmdkKey(press: KeyboardEvent): void {
  const act = { ArrowDown: () => _cmdkMove(1), ArrowUp: () => _cmdkMove(-1), Enter: enter, Escape: _cmdkClose }[press.key];
  if (!act) return;
  press.preventDefault();
  act();
}

/** Hands a text to the chat on the home page. */
export function _cmdkAskAI(text: string): void {
  if (text) askChat(text, 140);
}
