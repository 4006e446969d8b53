import { ask } from '#core/page/ask.ts';
import { changedFields } from '#core/page/changed-fields.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { field as line } from '#core/page/kit/field.ts';
import { _fmtApply, typedIn } from '#book/records/shared/card-field.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { contactById, updateContact } from '../../shared/contact-routes.ts';
import { CONTACT_CORE_FIELDS } from '../../shared/core-fields.ts';
import { _ctV } from './values.ts';

const section = 'contact_details';
const wide: ReadonlySet<string> = new Set(['email', 'altEmail', 'url', 'linkedinProfile']);

/** The lines of the form that are known by name. */
const ids: { readonly [field: string]: string } = {
  firstName: 'editFirstName',
  lastName: 'editLastName',
  email: 'editContactEmail',
  jobTitle: 'editJobTitle',
  url: 'editContactUrl',
  personState: 'editPersonState',
  linkedinProfile: 'editLinkedIn',
};

/** A person's company is no text: it is chosen, so that their page and their notes go there too. */
function companyCell(id: string, record: Fields): Html {
  const press = { type: 'button', id: 'editCompany', class: 'val', title: 'File under another company', onclick: call('_ctMoveOpen', id) };
  return html`<div class="cell"><div class="over">Company</div><button${attributes(press)}>${firstText(record, 'company') || 'Choose…'}</button></div>`;
}

export function _ctExtraRows(record: Fields): Html | '' {
  return on._cardExtraRows('contact', record, (key) => _ctV(record, key));
}

export function contactForm(id: string, record: Fields): Html {
  const cells = CONTACT_CORE_FIELDS.map(({ key, label, format, or = [] }) => {
    if (key === 'company') return companyCell(id, record);
    const value = firstText(record, key, ...or);
    const isPhone = format === 'phoneUS';
    return line({
      label,
      name: key,
      value: isPhone ? _fmtApply(format, value) : value,
      over: true,
      full: wide.has(key),
      more: { ...(ids[key] && { id: ids[key] }), ...(isPhone && { class: 'num' }) },
    });
  });
  return html`<div class="form" id="ctDetailsForm">${cells}${_ctExtraRows(record)}</div>`;
}

/** Saves what was changed in the form, and only that: a colleague may have changed another field meanwhile. */
export async function _ctDetailsSave(): Promise<void> {
  const state = on._entityDetailState;
  const form = document.getElementById('ctDetailsForm');
  if (!state || !form) return;
  const updates = Object.fromEntries(
    [...changedFields(form)].map(([key, text]) => [key, typedIn(CONTACT_CORE_FIELDS.find((field) => field.key === key) ?? { key }, text)]),
  );
  on._cardEditSay(section, 'Saving…');
  const answer = await ask(updateContact, { contactId: state.id, email: String(updates['email'] || state.record['email'] || ''), updates });
  if (!answer.ok) return on._cardEditSay(section, answer.error || 'Save failed', true);
  const read = await ask(contactById, { contactId: state.id });
  if (on._entityDetailState?.id !== state.id) return;
  if (read.ok && read.contact) on._entityDetailState.record = { ...read.contact };
  on._cardEditShrink([section]);
  await on._entityDetailRefresh();
}
