// What the parts of the Shares page have in common.
import { rememberFocus } from '#core/page/focus-again.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { daysBetween } from '#ai/agents/shared/days.ts';
import { _zvTodayLocal, localDayOf } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';

/** What is typed in the fields that name themselves by `data-draft`, until it is sent. */
export const drafts: Map<string, string> = new Map();
const painted = new WeakMap<Element, string>();

type Box = HTMLInputElement | HTMLTextAreaElement;
document.addEventListener('input', ({ target }) => {
  const { dataset, value } = target as Box;
  if (dataset?.['draft']) drafts.set(dataset['draft'], value);
});

export const boxOf = (id: string): Box | null => document.getElementById(id) as Box | null;

/** Empties a box whose text was sent; what was typed since stays. */
export function clearBox(box: Box | null, sent: string): void {
  if (box?.value.trim() !== sent) return;
  drafts.delete(box.dataset['draft'] ?? '');
  box.value = '';
}

/** Draws into the element of this id unless it shows just that; drafts, the focus and the caret stay. */
export function paint(id: string, content: Html): void {
  const place = document.getElementById(id);
  if (!place || painted.get(place) === content.text) return;
  const [focusAgain, typing] = [rememberFocus(), document.activeElement as Box];
  place.innerHTML = content.text;
  painted.set(place, content.text);
  focusAgain(place);
  for (const box of place.querySelectorAll<Box>('[data-draft]')) {
    box.value = drafts.get(box.dataset['draft'] ?? '') ?? '';
    if (box === document.activeElement) box.setSelectionRange(typing.selectionStart, typing.selectionEnd);
  }
}

/** Keeps a button from a second press, under another word, until `work` is done. */
export async function pressing<Result>(button: HTMLButtonElement | null, word: string, work: () => Promise<Result>): Promise<Result> {
  if (!button) return work();
  const before = [...button.childNodes];
  button.disabled = true;
  if (word) button.textContent = word;
  try {
    return await work();
  } finally {
    button.disabled = false;
    button.replaceChildren(...before);
  }
}

export function sayDone(title: string, msg?: string): void {
  on.showToast({ kind: 'success', title, msg });
}

export function sayFailed(title: string, { error }: { error?: string }, otherwise = 'failed'): void {
  on.showToast({ kind: 'error', title, msg: error || otherwise });
}

/** The day of a time, and its hour where that is wanted. */
export function dayText(at: string | undefined, withTime = false): string {
  const day = nearDay(at);
  const hour = day && withTime && new Date(at ?? '').toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  return [day || (at ?? '').slice(0, 10), hour].filter(Boolean).join(', ');
}

export function _saRiWhen(at: string | undefined): string {
  const ms = Date.now() - Date.parse(at ?? '');
  if (Number.isNaN(ms)) return '';
  const minutes = Math.round(ms / 60_000);
  const hours = Math.round(minutes / 60);
  if (ms < 60_000) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  if (hours < 24) return `${hours} h ago`;
  // By the calendar: on Wednesday morning, Monday evening was not yesterday.
  const days = daysBetween(localDayOf(at ?? ''), _zvTodayLocal());
  return days < 2 ? 'yesterday' : days < 7 ? `${days} days ago` : dayText(at);
}

export interface Tile {
  label: string;
  value: number | string;
  colour?: string | false;
  note?: string | Html;
}

export function tiles(given: Tile[]): Html {
  const one = ({ label, value, colour, note }: Tile): Html =>
    html`<div><dt>${label}</dt><dd class="num ${colour && 'zone-ink'}" style="${colour && `--k:${colour}`}">${value}</dd><dd class="sm muted">${note}</dd></div>`;
  return html`<dl class="zone-tiles">${given.map(one)}</dl>`;
}
