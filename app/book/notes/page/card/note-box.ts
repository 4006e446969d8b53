import { call, element, event, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { onMac } from '#core/page/on-mac.ts';
import { button, icon, iconButton } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';

/** Lines that were begun and not saved yet, by record: whoever looks something up elsewhere finds theirs again. */
const begun = new Map<string, string>();
asksBeforeLeaving(() => begun.size > 0);

/** In the head of the history: a line to begin a note in, the log of a call, and the filters. */
export function historyHead({ type, id }: CardContext): Html {
  const record = `${type}/${id}`;
  const history = document.querySelector(`[data-ntwrap="${CSS.escape(record)}"]`);
  const filtering = history?.querySelector(':scope > [data-ntbar]:not([hidden])') != null;
  const hint = `Add a note, or paste a transcript… (${onMac ? '⌘⇧N' : 'Ctrl Shift N'})`;
  const tip = 'Open the note with this text -- pick a type, mark it a transcript, mention people';
  return html`<span class="note-box">${icon('note', 's')}
      <input type="text" aria-label="Add a note" autocomplete="off" placeholder="${hint}" value="${begun.get(record)}" oninput="${call('_noteBoxTyped', record, value)}" onkeydown="${call('_noteBoxKey', event, element)}" onpaste="${call('_noteBoxPaste', event, element)}" />
      ${button({ label: 'Save', small: true, press: call('_zvTlNoteCompose', element), more: { title: tip } })}
    </span>
    ${button({ label: 'Call', icon: 'phone', small: true, press: call('_noteLogCall') })}
    ${iconButton({ label: 'Filter', icon: 'filter', small: true, on: filtering, press: call('_zvNotesFiltersToggle', element) })}`;
}

export function _noteBoxTyped(record: string, text: string): void {
  if (text) begun.set(record, text);
  else begun.delete(record);
}

export function _noteBoxKey(press: KeyboardEvent, field: HTMLElement): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  _zvTlNoteCompose(field);
}

/** A line has no room for a transcript: several lines go on in the note window, as they are. */
export function _noteBoxPaste(paste: ClipboardEvent, field: HTMLInputElement): void {
  const text = paste.clipboardData?.getData('text/plain').trim() ?? '';
  if (!text.includes('\n')) return;
  paste.preventDefault();
  compose(field, `${field.value}${text}`);
}

/** Takes what stands in the box to the note window, where its type and mentions are chosen. */
export function _zvTlNoteCompose(control: Element): void {
  const field = control.closest('.note-box')?.querySelector('input');
  if (field) compose(field, field.value.trim());
}

function compose(field: HTMLInputElement, typed: string): void {
  try {
    on._zvNoteOpen();
  } catch (error) {
    console.error('[notes]', error);
    return;
  }
  const box = document.getElementById('entityNoteText') as HTMLTextAreaElement | null;
  if (box && typed && !box.value.trim()) {
    box.value = typed;
    box.setSelectionRange(typed.length, typed.length);
    box.dispatchEvent(new Event('input'));
  }
  field.value = '';
  field.dispatchEvent(new Event('input'));
}
