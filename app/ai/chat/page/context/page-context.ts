import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { panelOf, shownPanel } from '#core/page/panels.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { _zvRecNameCache, _zvRecNameFetch } from './record-names.ts';

/** What the assistant is told of the page that the user looks at. */
export interface PageContext {
  panel: string;
  key: string;
  label: string;
  /** The open record; empty texts without one. */
  type: string;
  id: string;
  name: string;
  help?: { t: string; b: string; p: string[] };
  snapshot: string;
}

const storedUnder = 'zovira_chat_ctx';

/** The context is built from what can be read; a page that fails to tell is passed over. */
function attempt<Value>(read: () => Value, otherwise: Value): Value {
  try {
    return read() ?? otherwise;
  } catch (error) {
    console.warn('[chat]', error);
    return otherwise;
  }
}

/** A window that is the chat alone has no page to tell of. */
export function _zvChatCtxOn(): boolean {
  return !on.__zvDockOnly && kept(storedUnder) !== '0';
}

export function _zvChatCtxSet(isOn: boolean): void {
  keep(storedUnder, isOn ? '1' : '0');
  on._zvChatSetInputMode();
}

/** One line of counts and titles of what a page shows, with nobody's data in it. Pages that have one wrap this. */
export function _zvChatSnapshot(_panel: string): string {
  return '';
}

function openRecord(): Pick<PageContext, 'type' | 'id' | 'name'> {
  const stop = on._navCur;
  if (stop?.kind !== 'entity' || !stop.type || !stop.id) return { type: '', id: '', name: '' };
  const { type, id } = stop;
  const shown = on._entityDetailState;
  const name = (shown?.id === id && displayName(type, shown.record)) || _zvRecNameCache[`${type}:${id}`] || '';
  if (!name) void _zvRecNameFetch(type, id);
  return { type, id, name };
}

export function _zvChatPageCtx(): PageContext {
  const shown = shownPanel();
  const panel = attempt(() => panelOf(shown)?.within?.() ?? shown, shown);
  const key = attempt(() => on._introKeyFor(panel), '');
  const help = attempt(() => on._INTRO_COPY[key], undefined);
  const record = attempt(openRecord, { type: '', id: '', name: '' });
  return {
    panel,
    key,
    label: help?.t || panel || 'zovira',
    ...record,
    ...(help && { help }),
    snapshot: attempt(() => on._zvChatSnapshot(panel), ''),
  };
}

/** The line that goes with each question; empty when the user keeps the page to himself. */
export function _zvChatCtxLine(): string {
  if (!_zvChatCtxOn()) return '';
  const { label, type, id, name, snapshot } = _zvChatPageCtx();
  const record = type && `, with this record open: ${type} ${name ? `"${name}" (id ${id})` : `#${id}`}`;
  const seen = snapshot && ` On screen right now: ${snapshot}.`;
  const state = attempt(() => on._zvSignalsLine(), '');
  // "This account" is the record that is open; the counts are of everything.
  const signals = type ? state.replace('this account', 'all accounts') : state;
  return `The user is looking at the ${label} page in zovira${record}.${seen}${signals && ` ${signals}`}`;
}

export function _zvChatTypeLabel(type: string): string {
  return type && pluralLabel(type, on._edtDef(type));
}

export function _zvChatCtxChipText(): string {
  const { label, type, id, name } = _zvChatPageCtx();
  if (!type) return label;
  return `${_zvChatTypeLabel(type)} › ${name || `${type} #${id}`}`;
}
