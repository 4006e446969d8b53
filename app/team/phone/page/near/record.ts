import { html, type Html } from '#core/page/html.ts';
import { nearNote, nearRecord, type NearNote, type NearRecord, type Target } from '../../shared/near.ts';
import { askDesk, dropDraft, keepDraft, keptDraft } from './desk.ts';
import { ago } from './search.ts';

const back = html`<button class="near-back" data-back>← Back</button>`;
const saveLabel = 'Save to the Mac';

function notesOf(notes: NearNote[]): Html {
  const written = notes.map(
    ({ at, text, system }) => html`<article class="${system && 'near-quiet'}"><small>${ago(at)}</small><p>${text}</p></article>`,
  );
  return html`<h2>Notes${notes.length > 0 && ` (${notes.length})`}</h2>${notes.length ? written : html`<p class="near-quiet">No notes yet.</p>`}`;
}

function recordOf({ type, rec, notes }: NearRecord, typed = ''): Html {
  const place = [rec.city, rec.state].filter(Boolean).join(', ');
  const [kind, facts] =
    type === 'company'
      ? ['Account', { Website: rec.url, Phone: rec.phone, Industry: rec.industry, Location: place, Owner: rec.owner }]
      : [['Person', rec.company].filter(Boolean).join(' · '), { Email: rec.email, Phone: rec.phone, Title: rec.title }];
  return html`${back}<h1>${rec.name || '(unnamed)'}</h1><small>${kind}</small>
    <dl>${Object.entries(facts).map(([label, value]) => value && html`<dt>${label}</dt><dd>${value}</dd>`)}</dl>
    <h2>Add a note</h2>
    <form><textarea rows="3" placeholder="What happened…" aria-label="Note">${typed}</textarea><button>${saveLabel}</button><p role="status"></p></form>
    <section>${notesOf(notes)}</section>`;
}

async function save(place: HTMLElement, target: Target, notes: NearNote[]): Promise<void> {
  const [area, button] = [place.querySelector('textarea')!, place.querySelector('form button')!];
  const say = (textContent: string, className: string): unknown =>
    Object.assign(place.querySelector('form p')!, { textContent, className });
  const text = area.value.trim();
  if (!text) return void say('A note needs some text.', 'near-bad');
  Object.assign(button, { disabled: true, textContent: 'Saving…' });
  try {
    const kept = keptDraft(target);
    const { key } = kept?.text.trim() === text ? kept : keepDraft(target, text);
    const { at } = await askDesk(nearNote, { ...target, text, key });
    // What was typed while it was saved is a note of its own.
    if (area.value.trim() === text) {
      area.value = '';
      dropDraft(target);
    }
    notes.unshift({ at, text, system: false });
    place.querySelector('section')!.innerHTML = notesOf(notes).text;
    say('Saved to your Mac.', 'near-good');
  } catch (error) {
    say((error as Error).message, 'near-bad');
  }
  Object.assign(button, { disabled: false, textContent: saveLabel });
}

/** `place` is the record's own, so an answer that comes after the user went back is seen by nobody. */
export async function showRecord(place: HTMLElement, target: Target): Promise<void> {
  place.innerHTML = html`${back}<p class="near-quiet">Loading…</p>`.text;
  const read = await askDesk(nearRecord, target).catch((error: Error) => error);
  if (read instanceof Error) return void (place.innerHTML = html`${back}<p class="near-bad">${read.message}</p>`.text);
  place.innerHTML = recordOf(read, keptDraft(target)?.text).text;
  place.addEventListener('input', ({ target: area }) => {
    const { value } = area as HTMLTextAreaElement;
    if (value.trim()) keepDraft(target, value);
    else dropDraft(target);
  });
  place.addEventListener('submit', (submit) => {
    submit.preventDefault();
    void save(place, target, read.notes);
  });
}
