/** What both ways of writing to the people on a Rudi Zadu share. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import type { StartZone } from '../../../shared/start-routes.ts';
import { byId } from '../find.ts';

export type Person = StartZone['people'][number];
export type Detail = 'email' | 'phone';

let inHand: StartZone | undefined;
/** The zone whose Email or Text tab is open. */
export const zoneInHand = (): StartZone | undefined => inHand;
export function takeInHand(zone: StartZone): void {
  inHand = zone;
}

export const tell = (kind: 'success' | 'warning' | 'error' | 'info', title: string, msg?: string): void =>
  void on.showToast({ kind, title, msg });

export const firstName = (name: string): string => firstNameOf(name) || name;

export function namesOf(people: readonly { name: string }[]): string {
  const names = people.map(({ name }) => firstName(name));
  return names.length > 1 ? `${names.slice(0, -1).join(', ')} and ${names.at(-1)}` : (names[0] ?? '');
}

/** What is typed of a missing detail, so that it outlives a drawing of the page. */
const typed = new Map<string, string>();
const fieldId = (key: Detail, contactId: string): string => `ztAdd_${key}_${contactId}`;

/** A line that adds the address or the number that somebody lacks. */
export function addDetail(zoneId: string, { id, name }: Pick<Person, 'id' | 'name'>, key: Detail): Html {
  const label = key === 'email' ? `${firstName(name)}’s email` : 'Their mobile';
  return html`<div class="zt-add">${field({
    label,
    type: key === 'email' ? 'email' : 'tel',
    value: typed.get(fieldId(key, id)),
    input: call('_ztDetailTyped', element),
    end: button({ label: 'Save', small: true, kind: 'line', press: call('_ztSaveContact', zoneId, id, key, element) }),
    more: { id: fieldId(key, id), 'data-enter': true },
  })}</div>`;
}

export function _ztDetailTyped({ id, value }: HTMLInputElement): void {
  typed.set(id, value);
}

/** Gives what was saved; nothing when it was refused. */
export async function saveDetail(contactId: string, key: Detail, pressed: HTMLButtonElement): Promise<string | undefined> {
  const box = byId<HTMLInputElement>(fieldId(key, contactId));
  if (!box) return undefined;
  const given = box.value.trim();
  const value = key === 'email' ? given.toLowerCase() : given;
  const isFine = key === 'email' ? isFullAddress(value) : value.replace(/\D/g, '').length >= 7;
  if (!isFine) {
    tell('warning', key === 'email' ? 'That is not an email address' : 'That is not a phone number');
    box.focus();
    return undefined;
  }
  Object.assign(pressed, { disabled: true, textContent: 'Saving…' });
  const answer = await ask(saveFieldValue, { entityType: 'contact', entityId: contactId, key, value });
  Object.assign(pressed, { disabled: false, textContent: 'Save' });
  if (!answer.ok) {
    tell('error', 'Not saved', answer.error);
    return undefined;
  }
  typed.delete(box.id);
  tell('success', key === 'email' ? 'Email saved' : 'Number saved', 'On their contact.');
  return value;
}
