import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, iconButton, pill, row } from '#core/page/kit.ts';
import type { PersonStanding } from '#outreach/engagement/shared/relationship-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _zvContactPicture } from '../photo/photos.ts';
import { idOf, type Person, reachable } from './same-people.ts';
import { isTicked } from './ticks.ts';

/** The face, and over it the box that ticks the person while the pointer or the focus is in the row. */
function pick(person: Person, name: string): Html {
  const { member } = person;
  const holder = reachable(person);
  const { email = '' } = holder.record;
  const box = {
    type: 'checkbox',
    class: 'chk entity-contact-chk',
    'aria-label': `Select ${name}`,
    'data-cid': idOf(member),
    'data-email': email,
    'data-address-of': holder !== member && idOf(holder),
    checked: isTicked(person),
    onchange: call('_entityContactsOnCheck'),
  };
  const picture = _zvContactPicture(idOf(member)) || firstText({ ...member.record }, 'photo', 'photoUrl') || undefined;
  return html`<label class="face-tick" data-photo-cid="${idOf(member)}" data-photo-name="${name}"><input${attributes(box)} />${avatar({ name, picture })}</label>`;
}

function roleOf(person: Person): Html {
  const { member, others } = person;
  const { jobTitle, title, status } = member.record;
  const { email } = reachable(person).record;
  const more = others.length > 0 && html`<span title="${others.map(({ name }) => name).join(', ')}">${others.length + 1} records</span>`;
  const badge = isUnderReview(member.record) ? pill('To review', 'amber') : on._ccStatusBadge(status);
  return html`${badge}<span class="cut">${jobTitle || title || (!badge && email)}</span>${more}`;
}

/** A way to write to one person, where there is a composer. */
function mailButton(email: string | undefined, name: string): Html | '' {
  if (!email) return '';
  return iconButton({ label: `Email ${name}`, icon: 'mail', small: true, press: call('_zvTlContactMail', email) });
}

export function _zvTlContactMail(email: string): void {
  on._openEntityEngageModal('email', [email]);
}

/** A person: face, name and role, and when the user was last in touch. */
export function personRow(person: Person, standing?: PersonStanding, isReadOnly = false): Html {
  const { member } = person;
  const id = idOf(member);
  const name = member.name || firstText({ ...member.record }, 'name', 'email') || id;
  const isPrimary = on._entityDetailState?.record['primaryContactId'] === id;
  const more = iconButton({ label: `More about ${name}`, icon: 'more', small: true, press: call('_entityContactMenu', element, id) });
  return row({
    title: html`<span class="cut">${name}</span>${isPrimary && html`<span class="star" title="Primary contact">★</span>`}`,
    detail: roleOf(person),
    detailFigure: html`<span title="${standing?.evidence}">${nearDay(standing?.lastAt || member.record.lastContactedAt)}</span>`,
    mark: isReadOnly ? avatar({ name }) : pick(person, name),
    ...(!isReadOnly && {
      press: call('_entityOpenContact', id),
      actions: html`<span class="tools">${mailButton(reachable(person).record.email, name)}${more}</span>`,
    }),
  });
}
