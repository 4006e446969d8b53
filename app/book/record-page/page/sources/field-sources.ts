import { ask } from '#core/page/ask.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { fieldSource, type FieldSource, type FieldSources } from '#book/records/shared/column-routes.ts';
import { _edtHumanize } from '../fields/humanize.ts';

const freshFor = 5 * 60_000;
let types: FieldSources = {};
let readAt = -Infinity;
let reading: Promise<void> | undefined;

async function read(): Promise<void> {
  const answer = await ask(fieldSource, {});
  if (answer.ok) types = answer.types ?? {};
  readAt = performance.now();
  reading = undefined;
}

/** Learns which fields came from where. What could not be read is asked for again only later. */
export function loadFieldSources(again = false): Promise<void> {
  if (!again && performance.now() - readAt < freshFor) return Promise.resolve();
  return (reading ??= read());
}

function mark({ label, at }: FieldSource): Html {
  const words = `From ${label}${at ? `, since ${nearDay(at)}` : ''}`;
  return html`<span${attributes({ class: 'from', role: 'img', title: words, 'aria-label': words })}>${icon('import', 'xs')}</span>`;
}

const wordsOf = (text: string): string => text.replace(/\s+/g, ' ').trim().toLowerCase();
const farthest = 3;

/** The field that a label names: by the key on it or near above it, else by its words. */
function fieldOf(label: HTMLElement, byWords: ReadonlyMap<string, string>): string | undefined {
  let at: HTMLElement | null = label;
  for (let up = 0; at && up <= farthest; up++, at = at.parentElement) {
    const key = at.dataset['fk'] ?? at.dataset['clHero'] ?? at.dataset['fkey'];
    if (key) return key;
  }
  return byWords.get(wordsOf(label.textContent));
}

/** Marks the labels of fields whose values come from somewhere else than the user, each once. */
export function markFieldSources(page: ParentNode, type: string): void {
  const sources = Object.hasOwn(types, type) ? types[type]! : {};
  const fields = Object.keys(sources);
  if (!fields.length) return;
  const byWords = new Map(fields.map((key) => [wordsOf(_edtHumanize(key)), key]));
  for (const label of page.querySelectorAll<HTMLElement>('[data-flabel]:not([data-fsrc])')) {
    label.dataset['fsrc'] = '1';
    const key = fieldOf(label, byWords);
    if (key && Object.hasOwn(sources, key)) label.insertAdjacentHTML('beforeend', mark(sources[key]!).text);
  }
}
