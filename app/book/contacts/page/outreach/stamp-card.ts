import { ask } from '#core/page/ask.ts';
import { formFoot, say } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';
import { migrateSequences as stampRoute } from '../../shared/contact-routes.ts';

export async function migrateSequences(): Promise<void> {
  say('stampStatus', 'Running...');
  const answer = await ask(stampRoute, {});
  if (answer.ok) say('stampStatus', `✓ Stamped ${answer.contacts} contacts (${answer.updated} rows)`, 'ok');
  else say('stampStatus', `Error: ${answer.error || 'unknown'}`, 'late');
}

export function openStampCard(place: HTMLElement): void {
  const body = html`<p class="hint card-note">Writes onto each contact the sequence whose emails are waiting for them, where lists don’t show it.</p>
    ${formFoot('stampStatus', button({ label: 'Stamp sequences', kind: 'line', press: call('migrateSequences') }))}`;
  place.innerHTML = card({ title: 'Sequences on contacts', body }).text;
}
