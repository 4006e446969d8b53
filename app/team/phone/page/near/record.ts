import { html, type Html } from '#core/page/html.ts';
import { linked } from '#core/page/linked.ts';
import { nearNote, nearRecord, type NearNote, type NearRecord, type Target } from '../../shared/near.ts';
import { wayTo } from '../../shared/ways.ts';
import { askDesk, dropDraft, keepDraft, keptDraft } from './desk.ts';
import { ago } from './search.ts';

const back = html`<button class="near-back" data-back>← Back</button>`;
const saveLabel = 'Save to the Mac';

/** Longer notes are calls written down. */
const longestNote = 1200;
const beginning = 300;

/** A note's words; those of a call open behind their beginning, or they would fill the phone for minutes. */
function wordsOf(text: string): Html {
  const end = text.length > longestNote ? text.lastIndexOf(' ', beginning) : -1;
  if (end < 1) return html`<p>${linked(text)}</p>`;
  return html`<details><summary>${text.slice(0, end)}</summary><p>${linked(text.slice(end).trim())}</p></details>`;
}

function notesOf(notes: NearNote[]): Html {
  const written = notes.map(
    ({ at, text, system }) => html`<article class="${system && 'near-quiet'}"><small>${ago(at)}</small>${wordsOf(text)}</article>`,
  );
  return html`<h2>Notes${notes.length > 0 && ` (${notes.length})`}</h2>${notes.length ? written : html`<p class="near-quiet">No notes yet.</p>`}`;
}

/** A thumb calls, writes or looks them up from here. */
const ways: Record<string, (value: string) => string> = {
  Phone: wayTo.phone,
  Email: wayTo.email,
  Website: wayTo.website,
};

function factOf([label, value]: [string, string | undefined]): Html | '' {
  if (!value) return '';
  const way = ways[label]?.(value);
  return html`<dt>${label}</dt><dd>${way ? html`<a href="${way}">${value}</a>` : value}</dd>`;
}

const noteForm = (typed = ''): Html => html`<h2>Add a note</h2>
  <form><textarea rows="3" placeholder="What happened…" aria-label="Note">${typed}</textarea><button>${saveLabel}</button><p role="status"></p></form>`;

function recordOf({ type, rec, notes }: NearRecord, typed?: string): Html {
  const place = [rec.city, rec.state].filter(Boolean).join(', ');
  const [kind, facts] =
    type === 'company'
      ? ['Account', { Website: rec.url, Phone: rec.phone, Industry: rec.industry, Location: place, Owner: rec.owner }]
      : [['Person', rec.company].filter(Boolean).join(' · '), { Email: rec.email, Phone: rec.phone, Title: rec.title }];
  return html`${back}<h1>${rec.name || '(unnamed)'}</h1><small>${kind}</small>
    <dl>${Object.entries(facts).map(factOf)}</dl>
    ${noteForm(typed)}
    <section>${notesOf(notes)}</section>`;
}

function keepTyped(target: Target, text: string): void {
  if (text.trim()) keepDraft(target, text);
  else dropDraft(target);
}

const say = (place: HTMLElement, textContent: string, className: string = ''): unknown =>
  Object.assign(place.querySelector('form p')!, { textContent, className });

async function save(place: HTMLElement, target: Target, notes: NearNote[], failed: () => void): Promise<void> {
  const [area, button] = [place.querySelector('textarea')!, place.querySelector('form button')!];
  const text = area.value.trim();
  if (!text) return void say(place, 'A note needs some text.', 'near-bad');
  say(place, '');
  Object.assign(button, { disabled: true, textContent: 'Saving…' });
  try {
    const kept = keptDraft(target);
    const { key } = kept?.text.trim() === text ? kept : keepDraft(target, text);
    const { at, isUnfiled } = await askDesk(nearNote, { ...target, text, key });
    // What was typed while it was saved is a note of its own.
    const typed = area.value.trim();
    area.value = typed.startsWith(text) ? typed.slice(text.length).trim() : typed;
    keepTyped(target, area.value);
    notes.unshift({ at, text, system: false });
    place.querySelector('section')!.innerHTML = notesOf(notes).text;
    say(
      place,
      isUnfiled ? 'Saved to your Mac. The record is gone, so the note waits in the Mobile log.' : 'Saved to your Mac.',
      'near-good',
    );
  } catch (error) {
    say(place, (error as Error).message, 'near-bad');
    failed();
  }
  Object.assign(button, { disabled: false, textContent: saveLabel });
}

/** Records whose note is on its way: who went back meanwhile finds them as they were left. */
const saving = new Map<string, HTMLElement>();

/** Gives whether the record could be read. */
async function fill(place: HTMLElement, target: Target, failed: () => void): Promise<boolean> {
  place.innerHTML = html`${back}<p class="near-quiet">Loading…</p>`.text;
  const read = await askDesk(nearRecord, target).catch((error: Error) => error);
  const typed = keptDraft(target)?.text;
  const isRead = !(read instanceof Error);
  // Words that were typed before can be read, and saved, also where the record can't be shown.
  const shown = isRead
    ? recordOf(read, typed)
    : html`${back}<p class="near-bad">${read.message}</p>${typed && noteForm(typed)}<section></section>`;
  place.innerHTML = shown.text;
  place.addEventListener('input', ({ target: area }) => {
    keepTyped(target, (area as HTMLTextAreaElement).value);
    // "Saved to your Mac" was said of the last note.
    say(place, '');
  });
  place.addEventListener('submit', async (submit) => {
    submit.preventDefault();
    saving.set(target.id, place);
    await save(place, target, isRead ? read.notes : [], failed);
    saving.delete(target.id);
  });
  if (!isRead) failed();
  return isRead;
}

/** The place is the record's own, so an answer that comes after the user went back is seen by nobody. */
export function placeOf(target: Target, failed: () => void): HTMLElement {
  const known = saving.get(target.id);
  if (known) return known;
  const place = document.createElement('div');
  void fill(place, target, failed);
  return place;
}

/** The same record as it is by now; nothing while a note is being written there, or while the computer is out of reach. */
export async function renewed(shown: Element, target: Target): Promise<HTMLElement | undefined> {
  const place = document.createElement('div');
  const isBusy = (): boolean => saving.has(target.id) || shown.contains(document.activeElement);
  return !isBusy() && (await fill(place, target, () => {})) && !isBusy() ? place : undefined;
}
