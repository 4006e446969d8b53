import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { partHead } from '#core/page/kit.ts';
import type { FoundPerson } from '#book/contacts/shared/found-people.ts';
import { textOf } from '#book/notes/shared/note.ts';
import { _ddState } from '../state.ts';
import { fill } from './place.ts';

/** The people whom a run of a prompt names and the account lacks. */
export let _ddRecStaged: FoundPerson[] = [];

export async function _ddRecFind(runId: string, pressed: HTMLButtonElement): Promise<void> {
  const { companyId = '', aiRuns } = _ddState;
  const run = Object.values(aiRuns)
    .flat()
    .find(({ id }) => id === runId);
  const people = run && (await on._foundPeopleIn(textOf(run), companyId, pressed));
  if (!people || _ddState.companyId !== companyId) return;
  _ddRecStaged = people;
  fill('ddCol5', html`${partHead({ title: 'People named in it', count: people.length })}${on._foundPeopleHtml(people, '_ddRecAdd')}`);
}

export function _ddRecAdd(index: number, pressed: HTMLButtonElement): void {
  on._foundPersonAdd(_ddRecStaged[index], pressed);
}
