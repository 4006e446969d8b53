// What the AI drafts for a whole zone: the seller's profile, and a section for each person.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, textArea } from '#core/page/kit.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { aiFill } from '../shared/ai-fill.ts';
import { _rbId } from '../shared/blocks.ts';
import { _rbPeople } from './people.ts';
import { _roomBlocks, _roomState, byId, tell, zoneKey } from './state.ts';

const profile = (): HTMLTextAreaElement | null => byId<HTMLTextAreaElement>('roomProduct');

export function productRow(): Html {
  const fill = button({ label: '✨ Fill from AI', small: true, press: call('_roomProductFill', element) });
  return html`${textArea({ label: 'What you sell', over: true, rows: 4, value: _roomState.pf.productProfile, end: fill, change: call('_roomProductKeep', value), hint: 'The AI drafts from it. It is never shown, and is kept for every zone.', more: { id: 'roomProduct' } })}
    <div class="rb-choices">${button({ label: '✨ Suggest content per role', kind: 'line', small: true, press: call('_roomAiSuggest', element) })}</div>`;
}

/** The profile is the seller's, not the zone's. */
export async function _roomProductKeep(text: string): Promise<void> {
  const answer = await ask(writeConfig, { zoneProductProfile: text });
  if (!answer.ok) tell('error', 'The profile was not kept', answer.error);
}

export async function _roomProductFill(pressed: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, '✨ Drafting…');
  const { entityType, entityId } = zoneKey();
  const before = profile()?.value;
  const answer = await ask(aiFill, { mode: 'product', entityType, entityId });
  done();
  if (!answer.ok) return tell('error', 'Fill from AI', answer.error || 'AI failed');
  const box = profile();
  // What was written while it drafted stays, above the draft.
  const text = [box && box.value !== before ? box.value : '', answer.text ?? ''].filter(Boolean).join('\n\n');
  if (box) box.value = text;
  await _roomProductKeep(text);
  tell('success', 'Profile drafted', 'From your Organization product info — edit freely; it’s remembered for every zone.');
}

/** Whoever has no button gives an object with these two. */
export async function _roomAiSuggest(pressed: HTMLButtonElement | { disabled: boolean; textContent: string }): Promise<boolean> {
  const [people, state] = [_rbPeople(), _roomState];
  const done = atWork(pressed instanceof HTMLButtonElement ? pressed : undefined, '✨ Drafting…');
  const { entityType, entityId } = zoneKey();
  const roles = people.map(({ name, jobTitle }) => ({ name, role: jobTitle }));
  const answer = await ask(aiFill, { mode: 'suggest', entityType, entityId, roles, productProfile: profile()?.value ?? '' });
  done();
  // The drafts are for the readers of the zone that was open then.
  if (state !== _roomState) return false;
  if (!answer.ok) {
    tell('error', 'Suggest content', answer.error || 'AI failed');
    return false;
  }
  const { blocks = [] } = answer;
  for (const { title, text = '', role = '', forName = '' } of blocks) {
    const named = people.filter(({ name }) => comparableName(name) === comparableName(forName));
    // Of two with one name, their role tells who is meant.
    const person = named.find(({ jobTitle }) => jobTitle === role) ?? named[0];
    _roomBlocks.push({
      id: _rbId(),
      kind: 'section',
      title: title || 'Why this matters',
      body: text,
      role,
      audIds: person ? [person.id] : [],
    });
  }
  on._rbRender();
  tell('success', 'Drafted', `${blocks.length} blocks added — edit freely, nothing publishes until you hit Publish.`);
  return true;
}
