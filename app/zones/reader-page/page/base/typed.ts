// What was typed and not sent yet outlives a reload: a phone loads a page anew once it was out of sight for a while.
import { inTab, zone } from './state.ts';

type Box = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
const inputs = 'input:not([type="checkbox"], [type="file"], [type="hidden"], [type="password"], [name="code"]), textarea, select';
const kept = `zv_typed_${zone.TOKEN}`;
/** The boxes by their place. Some may stand on a page of the zone that is not in view. */
const known = new Map<string, Box>();
/** What was typed before the reload, until its box comes. */
const waiting = new Map<string, string>();

const boxes = (): NodeListOf<Box> => document.querySelectorAll<Box>(`#zone form :is(${inputs})`);
/** What stands in a box that nobody has touched. */
const untouched = (box: Box): string | undefined =>
  box instanceof HTMLSelectElement ? (box.querySelector<HTMLOptionElement>('[selected]') ?? box.options[0])?.value : box.defaultValue;
const placeOf = (box: Box): string =>
  JSON.stringify([
    ...['data-pane', 'data-key', 'data-qid'].map((name) => box.closest(`[${name}]`)?.getAttribute(name)),
    box.closest('.zp-card')?.getAttribute('data-key'),
    box.id || box.form?.id,
    box.name,
  ]);

/** What a form that stays open holds once it was sent. */
const sent = new WeakMap<Box, string>();

export function noteSent(form: HTMLFormElement): void {
  for (const box of form.querySelectorAll<Box>(inputs)) sent.set(box, box.value);
}

/** Notes which boxes there are, before some are put by. */
export function noteBoxes(): void {
  for (const box of boxes()) known.set(placeOf(box), box);
}

/** While the zone is closed its boxes are gone. What was typed in them waits for it to open again. */
export function putTypedBy(): void {
  noteBoxes();
  for (const [place, text] of unsent()) waiting.set(place, text);
  known.clear();
}

export function giveBackTyped(): void {
  for (const box of waiting.size ? boxes() : []) {
    const text = waiting.get(placeOf(box));
    if (!text) continue;
    waiting.delete(placeOf(box));
    // A box that somebody has typed into by now is theirs.
    if (box.value !== untouched(box)) continue;
    // A choice may have gone since.
    if (!(box instanceof HTMLSelectElement) || Array.from(box.options, ({ value }) => value).includes(text)) box.value = text;
  }
}

const unsent = (): [place: string, text: string][] =>
  [...known].flatMap(([place, box]) => (box.value !== untouched(box) && box.value !== sent.get(box) ? [[place, box.value]] : []));

function keepTyped(): void {
  noteBoxes();
  const texts = [...waiting, ...unsent()];
  inTab.set(kept, texts.length ? JSON.stringify(texts) : '');
}

export function watchTyping(): void {
  if (zone.PREVIEW) return;
  for (const [place, text] of JSON.parse(inTab.get(kept) || '[]') as [string, string][]) waiting.set(place, text);
  document.addEventListener('visibilitychange', keepTyped);
  addEventListener('pagehide', keepTyped);
}
