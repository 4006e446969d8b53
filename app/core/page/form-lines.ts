import { html, type Html } from './html.ts';
import { rewrite } from './rewrite.ts';

const tones = ['muted', 'soon', 'ok', 'late'] as const;
type Tone = (typeof tones)[number];

/** The lines that `sayBriefly` will empty. */
const passing = new Map<string, ReturnType<typeof setTimeout>>();

/** Says how a card's work goes, in its own line. */
export function say(id: string, words: string, tone: Tone = 'muted'): void {
  clearTimeout(passing.get(id));
  const line = document.getElementById(id);
  if (!line) return;
  line.textContent = words;
  // What else it is called gives it its place.
  line.classList.remove(...tones);
  line.classList.add('says', tone);
}

/** `say` for what needs no reading again: the line is empty after `ms`, unless it says something else by then. */
export function sayBriefly(id: string, words: string, ms: number): void {
  say(id, words, 'ok');
  const empty = (): void => void (document.getElementById(id)?.textContent === words && say(id, ''));
  passing.set(id, setTimeout(empty, ms));
}

export function typed(id: string): string {
  return (document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null)?.value.trim() ?? '';
}

export function show(id: string, isShown: boolean): void {
  const element = document.getElementById(id);
  if (element) element.hidden = !isShown;
}

/** `typed` for a line without which there is nothing to do: an empty one gets the caret. */
export function needed(id: string): string {
  const text = typed(id);
  if (!text) document.getElementById(id)?.focus();
  return text;
}

export function isTicked(id: string): boolean {
  return (document.getElementById(id) as HTMLInputElement | null)?.checked ?? false;
}

export function setValue(id: string, value: string | number): void {
  const control = document.getElementById(id) as HTMLInputElement | null;
  if (control) control.value = String(value);
}

export function drawInto(id: string, content: Html | ''): void {
  const place = document.getElementById(id);
  if (place) place.innerHTML = String(content);
}

/** `drawInto` for what is drawn again and again: what stands there already is left alone. */
export function rewriteInto(id: string, content: Html): void {
  const place = document.getElementById(id);
  if (place) rewrite(place, content);
}

/** The foot of a card: what can be done, and below it the line that says how it went. */
export function formFoot(statusId: string, ...buttons: Html[]): Html {
  return html`<div class="acts">${buttons}</div><p id="${statusId}" class="says" role="status"></p>`;
}
