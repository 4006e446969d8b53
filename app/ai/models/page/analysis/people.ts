import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import type { FoundPerson } from '#book/contacts/shared/found-people.ts';
import { type Note, textOf } from '#book/notes/shared/note.ts';

/** The people whom an analysis names and the account lacks. */
export let _aiaStaged: FoundPerson[] = [];
let foundIn = '';

/** Those who were found in this run; they stay listed when the card is drawn anew. */
export function peopleIn(run: Note | undefined): Html | '' {
  return run && run.id === foundIn ? on._foundPeopleHtml(_aiaStaged, '_aiaAddStaged') : '';
}

export async function _aiaFindPeople(index: number, pressed: HTMLButtonElement): Promise<void> {
  const data = on._aiaData;
  const run = data?.runsByKey[data.prompts[index]?.key ?? '']?.[0];
  const people = data && run && (await on._foundPeopleIn(textOf(run), data.entityId, pressed));
  if (!people) return;
  _aiaStaged = people;
  foundIn = run.id;
  const place = document.getElementById('aiaPeople');
  if (place && on._aiaData?.sel === index) place.innerHTML = String(peopleIn(run));
}

export function _aiaAddStaged(index: number, pressed: HTMLButtonElement): void {
  on._foundPersonAdd(_aiaStaged[index], pressed);
}
