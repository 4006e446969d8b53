import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { avatar, button, facts, openDialog, row } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { normalizeLinkedinUrl } from '#book/records/shared/web-address.ts';
import { contactById } from '../../shared/contact-routes.ts';
import { sequenceOf } from '../../shared/outreach.ts';

export const linkedInOf = (contact: object): string => firstText(contact, 'linkedinProfile', 'linkedIn', 'linkedin_url', 'linkedinUrl');

/** Who somebody is, at a glance, with the way to their profile. */
export function showLinkedIn(url: string, name = '', contact: object = on.currentContactDetail ?? {}): void {
  const text = (field: string): string => firstText(contact, field);
  const letters = (text('firstName').charAt(0) + text('lastName').charAt(0)).toUpperCase() || 'LI';
  const title = name || personName(contact) || 'Contact';
  const tiles = Object.entries({
    Email: text('email'),
    'Account Manager': text('nam'),
    Status: text('status'),
    Sequence: sequenceOf(contact),
  });
  const where = [text('company'), text('personState')].filter(Boolean).join('  ·  ');
  openDialog({
    id: 'linkedInPanel',
    title,
    body: html`<div class="wide">${row({ mark: avatar({ name: title, letters }), title: text('jobTitle'), detail: where })}${facts(tiles.filter(([, value]) => value))}</div>`,
    actions: html`${button({ label: 'Close', press: call('_dialogClose', element) })}<a class="btn primary" href="${normalizeLinkedinUrl(url)}" target="_blank" rel="noopener noreferrer">Open on LinkedIn</a>`,
  });
}

/** The same for one of the people of the open record. Whose profile isn't on file is looked for. */
export async function showLinkedInFromContact(contactId: string): Promise<void> {
  const answer = await ask(contactById, { contactId });
  const contact = answer.ok && answer.contact;
  if (!contact) return void on.showToast({ kind: 'error', title: 'This contact can’t be read', msg: answer.ok ? undefined : answer.error });
  const profile = linkedInOf(contact);
  if (profile) showLinkedIn(profile, '', contact);
  else on._zvLinkedInFind(personName(contact), firstText(contact, 'company'), 'person');
}
