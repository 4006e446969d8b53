import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type FoundPerson, type MappedContact, type OrgMap, orgMap, seats } from '../../shared/org-map.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    org?: OrgMap;
  }
}

function contactRow({ id, name, title, photo, onDeal }: MappedContact, context: CardContext): Html {
  const mark =
    context.type === 'opportunity' &&
    button({
      label: onDeal ? 'On this deal' : 'Put on deal',
      small: true,
      on: onDeal,
      disabled: on._isMirror(context),
      press: call('_omDeal', context.id, id, !onDeal, element),
    });
  return row({
    mark: avatar({ name, picture: on._zvContactPicture(id) || photo, contact: id }),
    title: name,
    detail: title,
    press: call('_entityOpenContact', id),
    ...(mark && { actions: mark }),
  });
}

function foundRow({ name, title, role, apolloId }: FoundPerson, context: CardContext): Html {
  const more = { 'data-n': name, 'data-t': title, 'data-r': role, 'data-aid': apolloId };
  return row({
    mark: avatar({ name, letters: '' }),
    title: name,
    detail: [title, 'not a contact yet'].filter(Boolean).join(' · '),
    actions: button({
      label: '+ Add',
      small: true,
      disabled: on._isMirror(context),
      press: call('_omAdd', context.type, context.id, element),
      more,
    }),
  });
}

/** A seat shows when somebody holds it, or when the purchase needs it. */
function seatOf(seat: string, { contacts, found, needed }: OrgMap, context: CardContext): Html | '' {
  const [known, named] = [contacts.filter(({ role }) => role === seat), found.filter(({ role }) => role === seat)];
  const isHeld = known.length + named.length > 0;
  if (!isHeld && !needed.includes(seat)) return '';
  return html`<section class="${!seat && 'unseated'}"><h3 class="label">${seat || 'No seat yet'}</h3><div>${named.map((person) => foundRow(person, context))}
    ${lateRows(known, (contact) => contactRow(contact, context), 24)}${!isHeld && empty({ text: 'Nobody known in this seat.' })}</div></section>`;
}

registerSection({
  type: 'org_map',
  label: 'Org map',
  desc: 'Who holds which seat in a purchase, and which seats are still empty',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 6 },
  fits: ['company', 'opportunity'],
  tables: ['contact', 'stakeholder'],
  async loadEntity({ type, id }) {
    const answer = await ask(orgMap, { type, id });
    return answer.ok ? { org: answer } : {};
  },
  count: ({ org }) => org?.contacts.length || undefined,
  headerActions: (context) =>
    on._isMirror(context)
      ? ''
      : html`<span class="muted sm">${context.org?.researchedAt && `Researched ${nearDay(context.org.researchedAt)}`}</span>
          ${button({ label: 'Research', icon: 'sparkle', small: true, press: call('_omMenu', context.type, context.id, element) })}`,
  renderEntity(context) {
    const { org } = context;
    if (!org) return unread('The org map', 'org_map');
    const drawn = [...seats, ''].map((seat) => seatOf(seat, org, context)).filter(Boolean);
    return drawn.length
      ? html`<div class="org-seats">${drawn}</div>`
      : empty({ text: 'Nobody is known here yet. Research finds the seats, and who holds them.' });
  },
});
