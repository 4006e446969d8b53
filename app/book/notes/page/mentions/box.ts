import { on } from '#core/page/handlers.ts';
import { _mentionClear, _mentionInit } from './lists.ts';
import { hideSuggestions, takeKey } from './suggestions.ts';

export interface MentionContext {
  type?: string;
  id?: string;
}

/** The record on screen; one that was left is none. */
function recordPage(): MentionContext {
  const { type = 'company', id = '', mountEl } = on._entityDetailState ?? {};
  return mountEl?.checkVisibility() === false ? {} : { type, id };
}

function accountWorkspace(): MentionContext {
  const { entityType, companyId = '' } = on._ddState;
  return { type: entityType || 'company', id: companyId };
}

/** The boxes that belong to a page of their own, and the record that it shows. */
const owners: { readonly [elementId: string]: () => MentionContext } = {
  entityNoteText: () => ({ ...on._zvNoteTgt }),
  oppNoteInput: () => ({ type: 'opportunity', id: on._currentOppDetail?.id ?? '' }),
  companyNoteInput: () => ({ type: 'company', id: on._zvCurCompanyId() }),
  contactNoteInput: () => ({ type: 'contact', id: on.currentContactDetail?.contactId ?? '' }),
  customEntityNoteText: () => ({ type: on._customEntityType ?? '', id: on._customEntityCurrentRecord?.id ?? '' }),
  ddNoteText: accountWorkspace,
  ddNoteText2: accountWorkspace,
};

/** The record near which a box looks first, as its type, a colon and its id; empty for none. */
export function _mentionCtx(elementId: string, context: MentionContext = {}): string {
  try {
    const owner = Object.hasOwn(owners, elementId) ? owners[elementId]?.() : undefined;
    const found = [context, owner, recordPage()].find((one) => one?.type && one.id);
    return found ? `${found.type}:${found.id}` : '';
  } catch {
    return '';
  }
}

/** The "@" that is being completed at the caret, and what was typed after it. An address holds none. */
export function _mentionParseAt(text: string, caret: number): { at: number; query: string } | null {
  const at = text.lastIndexOf('@', caret - 1);
  const query = text.slice(at + 1, caret);
  const isInWords = at > 0 && text.charCodeAt(at - 1) > 32;
  return caret < 1 || at < 0 || isInWords || [...query].some((mark) => mark <= ' ') ? null : { at, query };
}

const pause = 160;

export function _mentionOnInput(elementId: string, key: string): void {
  const box = document.getElementById(elementId) as HTMLTextAreaElement | null;
  if (!box) return;
  clearTimeout(on._mentionTimer);
  const typed = _mentionParseAt(box.value, box.selectionStart);
  if (!typed) {
    on._mentionActive = null;
    return hideSuggestions();
  }
  const scope = box.dataset['mentionScope'] ?? '';
  on._mentionActive = { elementId, key, at: typed.at, scope };
  // What is near the record needs no letters.
  const wait = typed.query.length < 2 && scope ? 0 : pause;
  on._mentionTimer = window.setTimeout(() => void on._mentionSearch(typed.query), wait);
}

/** Lets a box tag records by "@"; called when it first has the focus. It looks near the record that is open now. */
export function _mentionAttach(elementId: string, key: string, context?: MentionContext): void {
  const box = document.getElementById(elementId) as HTMLTextAreaElement | null;
  if (!box || box.dataset['mentionScope'] !== undefined) return;
  // What was tagged in one that was put away belongs to no other note.
  if (box.value) _mentionInit(key);
  else _mentionClear(key);
  box.dataset['mentionScope'] = _mentionCtx(elementId, context);
  if (/note/i.test(elementId)) on._hintOnce('note', box.closest('.field') ?? box);
  box.addEventListener('input', () => _mentionOnInput(elementId, key));
  box.addEventListener('keydown', takeKey);
  box.addEventListener('blur', () => setTimeout(hideSuggestions, 200));
}
