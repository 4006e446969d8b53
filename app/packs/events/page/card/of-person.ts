// Who registered for an event leads there from the head of their page.
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { eventOfPerson } from '../../shared/routes.ts';

const words = {
  registered: 'Registered for this event',
  waitlist: 'Waits for a seat at this event',
  unregistered: 'Cancelled for this event',
};

async function fill(personId: string): Promise<void> {
  const answer = await ask(eventOfPerson, { id: personId });
  if (!answer.ok || !answer.event) return;
  const { type, id, name, state } = answer.event;
  const more = { title: words[state] };
  const shown = button({ label: name, icon: 'calendar', small: true, press: call('_openEntityPage', type, id), more });
  for (const place of document.querySelectorAll(`[data-event-of="${CSS.escape(personId)}"]`)) place.innerHTML = shown.text;
}

addToHead(({ type, id }) => {
  if (type !== 'lead' && type !== 'contact') return '';
  // It is written once the head stands.
  setTimeout(() => void fill(id));
  return html`<span data-event-of="${id}" style="display:contents"></span>`;
});
