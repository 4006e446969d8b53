/** While a short name is typed into the chat box, the records that it may mean stand over it, a press away. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { tellMarked } from '#core/page/kit/marked-option.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { findable, searched } from '#core/shared/searched.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { startFuzzy } from '../../shared/ask.ts';
import { openFound, openRec } from '../stage/records.ts';
import { isUpdating, endHint } from './hint.ts';

const mostRows = 7;
const mostNear = 6;
const pauseMs = 150;

/** A row: a record, or one whose name is nearly what was typed. */
type Item = Pick<RecordHit, 'id' | 'name' | 'sub' | 'entityType' | 'entityLabel'>;
let items: Item[] = [];
let sel = -1;
/** The rows are suggestions. */
let dym = false;

const chatBox = (): HTMLTextAreaElement | null => document.querySelector('#dashInput');

/** A short text without a mention or a command, and not for a colleague. */
export function wanted(text: string): boolean {
  const words = text.split(/\s+/);
  return text.length >= 2 && text.length <= 60 && words.length <= 5 && !/^[/?!]/.test(text) && !words.some((word) => word.startsWith('@'));
}

function isForColleague(): boolean {
  return on._zvChatThread !== null || on._ZV_DOCK.view === 'messages' || document.getElementById('dashMentionList') !== null;
}

/** What people send to this page all day: Enter sends it, also where a "Home Depot" is on file. */
const isRequest = new RegExp(
  rawLines`
    ^(?:
      (?:my )?day|home|start|today|tomorrow|yesterday|calendar|meetings|calls|events|tasks|deals|leads|contacts|companies|people|
      listings|matches|stop|cancel|close
    )$
  `,
  'i',
);

/** Whether Enter may take the text for the first record: it is its name, or the whole first words of it, and of no namesake. */
function isMeant(text: string, [first, ...others]: readonly Item[]): boolean {
  if (!first || isRequest.test(text)) return false;
  const isNamesake = ({ name, entityType }: Item): boolean =>
    entityType === first.entityType && comparableName(name) === comparableName(first.name);
  const begins = findable(first.name)
    .split('\n')
    .some((name) => `${name} `.startsWith(`${searched(text)} `));
  return begins && !others.some(isNamesake);
}

function rowHtml({ name, sub, entityLabel, entityType }: Item, at: number): Html {
  return html`<button type="button" role="option" tabindex="-1" data-i="${at}" class="${at === sel ? 'sel' : ''}" aria-selected="${String(at === sel)}" onclick="${call('_zvsFindOpen', at)}">
    <span class="t muted">${entityLabel || entityType}</span><span class="n cut">${name || 'No name'}</span><span class="s muted cut">${sub}</span>
  </button>`;
}

function headHtml(): Html {
  const chosen = items[sel];
  const receiver = on._ZV_DOCK.view === 'support' ? 'Support' : 'the chat';
  const keys = chosen ? html`Enter opens <b>${chosen.name}</b> · Esc keeps typing` : `↓ to choose · Enter sends to ${receiver}`;
  return html`<p class="muted"><span class="grow">${dym ? 'Did you mean' : 'Records'}</span><span class="cut">${keys}</span></p>`;
}

function paint(): void {
  const frame = document.getElementById('dashInputBox');
  let list = document.getElementById('zvsFind');
  if (!items.length || !frame) {
    if (list) tellMarked(chatBox(), null);
    return list?.remove();
  }
  if (!list) {
    list = Object.assign(document.createElement('div'), { id: 'zvsFind', className: 'pop', role: 'listbox', ariaLabel: 'Records' });
    // The box keeps the focus.
    list.addEventListener('mousedown', (press) => press.preventDefault());
  }
  if (list.parentElement !== frame) frame.append(list);
  list.innerHTML = html`${headHtml()}${items.map(rowHtml)}`.text;
  tellMarked(chatBox(), list);
}

/** Reads as a question or a request, and as no name. */
const isAsked = new RegExp(
  rawLines`
    \?|
    ^(?:
      what|who|how|why|when|where|which|can|could|should|is|are|do|does|show|open|find|write|tell|give|create|make|add|update|my|
      all
    )\b
  `,
  'i',
);

/** Whether a text may be the name that the box waits for. */
export const mayBeName = (text: string): boolean => wanted(text) && !isAsked.test(text);

interface Found {
  items: Item[];
  isNear: boolean;
}

/** Records by that name, else those that may have been meant; nothing after a failure. */
async function find(q: string): Promise<Found | undefined> {
  const answer = await ask(recordSearch, { q, mode: on._zvUiMode() });
  if (!answer.ok) return undefined;
  const exact = answer.results.filter(({ id, otherSide }) => id && !otherSide).slice(0, mostRows);
  if (answer.results.length > 0 || (q.match(/[a-z]/gi) ?? []).length < 3) return { items: exact, isNear: false };
  const near = await ask(startFuzzy, { q, mode: on._zvUiMode() });
  if (!near.ok) return undefined;
  const named = near.rows.slice(0, mostNear).map(({ type, ...row }) => ({
    ...row,
    entityType: type,
    entityLabel: type === 'company' ? 'Company' : 'Contact',
  }));
  return { items: named, isNear: true };
}

const search = typedSearch(pauseMs, find, (found, text) => {
  // A failed search changes nothing, and a text that was sent meanwhile needs no list.
  if (!found || chatBox()?.value.trim() !== text) return;
  ({ items, isNear: dym } = found);
  const [first] = items;
  const isChosen = first && (dym ? items.length === 1 && !isAsked.test(text) : isMeant(text, items));
  sel = isChosen ? 0 : -1;
  paint();
});

function hide(): void {
  search.cancel();
  items = [];
  paint();
}

/** Opens the record of a row, or its update where that is what the user began. */
export function _zvsFindOpen(at: number): void {
  const found = items[at];
  const box = chatBox();
  if (!found || !box) return;
  hide();
  box.value = '';
  if (isUpdating()) {
    endHint();
    // This very record: another may have the same name.
    return openFound(found.entityType, found.id, { said: `update ${found.name}` });
  }
  if (on._ZV_CHAT.open) on._zvChatClose();
  openRec(found.entityType, found.id);
}

function pressed(press: KeyboardEvent): void {
  if (press.target !== chatBox() || !items.length) return;
  const taken = (): void => {
    press.preventDefault();
    press.stopImmediatePropagation();
  };
  if (press.key === 'ArrowDown' || press.key === 'ArrowUp') {
    taken();
    sel = press.key === 'ArrowDown' ? Math.min(sel + 1, items.length - 1) : Math.max(sel - 1, -1);
    paint();
  } else if (press.key === 'Escape') {
    taken();
    hide();
  } else if (press.key === 'Enter' && !press.shiftKey) {
    if (sel >= 0 && search.answers(chatBox()?.value.trim() ?? '')) {
      taken();
      _zvsFindOpen(sel);
    } else hide();
  }
}

// The box moves between the pages and the dock, so its keys are heard from above, before its own handlers.
addEventListener('keydown', pressed, { capture: true });
addEventListener('input', ({ target }) => {
  const box = chatBox();
  if (!box || target !== box) return;
  const text = box.value.trim();
  if (wanted(text) && !isForColleague()) search.search(text);
  else hide();
});
addEventListener('focusout', ({ target }) => {
  if (target === chatBox()) hide();
});
