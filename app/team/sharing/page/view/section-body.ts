import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, row, sectionHead } from '#core/page/kit.ts';
import { type CardContext, SECTION_REGISTRY } from '#core/page/sections.ts';
import { shownForm } from '#book/records/shared/calendar-day.ts';
import { _fmtApply } from '#book/records/shared/card-field.ts';
import { isIdOrMoment, labelOf } from '#book/records/shared/columns.ts';
import { guessFormat } from '#book/records/shared/field-format.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { isCompanion } from '#book/records/shared/ref-routes.ts';
import { singularInSentence, singularLabel } from '#book/records/shared/type-label.ts';
import { normalizeUrl, shownAddress } from '#book/records/shared/web-address.ts';
import { phoneFields } from '#outreach/texts/shared/phone.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import { isNamedTwice } from '../../shared/room-words.ts';
import { _roomEntityCtx, cardContext, type RoomContext } from './context.ts';
import { roomActivities } from './tools.ts';

/** Cards whose usual drawing knows that it is in a shared view. */
export const _ROOM_ENTITY_CARDS: { readonly [section: string]: true } = { opportunities: true, documents: true };

const nobody = { firstName: '', lastName: '', jobTitle: '', companyId: '', company: '', url: '' };

function person(roomId: string, { payload = {}, label = '' }: SharedNode): Html {
  const email = firstText(payload, 'email');
  const name = firstText(payload, 'name') || personName(payload) || label || email;
  if (email) on._entityContactObjs[email] ??= { ...nobody, ...payload, id: '', email, name };
  return row({
    title: name,
    // Whoever has no address has no card of their own to open.
    detail: [firstText(payload, 'jobTitle', 'title'), email === name ? '' : email || firstText(payload, ...phoneFields)]
      .filter(Boolean)
      .join(' · '),
    mark: avatar({ name }),
    ...(email && { press: call('_roomOpenSharedContact', roomId, email) }),
  });
}

function people({ room, shared }: RoomContext): Html {
  const contacts = shared.filter(({ entityType }) => entityType === 'contact');
  const add = button({ label: '+ Add contacts', small: true, press: call('_roomAddContacts', room.id) });
  if (!contacts.length) return empty({ text: 'No contacts shared yet.', action: add });
  return html`${contacts.map((node) => person(room.id, node))}<div class="card-foot">${add}</div>`;
}

/** What the app keeps for itself on a record, and ids of the sender's records: they say nothing to whoever it is shared with. */
export const isOwn = (type: string, record: Fields, key: string): boolean =>
  on.isSystemField(type, key, record) || isCompanion(key, record[key]);

function factLines(type: string, record: Fields): Html[] {
  const fields = Object.entries(record).filter(
    ([key, value]) =>
      value && typeof value !== 'object' && !isIdOrMoment(key) && !isOwn(type, record, key) && !(key === 'name' && isNamedTwice(record)),
  );
  const shown = (key: string, value: unknown): unknown => {
    const format = guessFormat(key);
    if (format === 'currency') return _fmtApply(format, value);
    if (format === 'number' && Number.isInteger(Number(value))) return _fmtApply('integer', value);
    const text = String(value);
    if (normalizeUrl(text)) return shownAddress(text);
    return /^\d{4}-\d\d-\d\d$/.test(text) ? shownForm(text) : value;
  };
  const named = new Map(fields.map(([key, value]) => [labelOf(key), shown(key, value)]));
  return [...named].map(([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`);
}

/** The plain fields of the record, as they were shared, and those of what came along with it, such as a listing's home. */
function facts(context: RoomContext): Html {
  const { type, record } = _roomEntityCtx(context);
  const lines = factLines(type, record);
  const along = context.shared.flatMap(({ entityType = '', payload = {} }) => {
    const definition = entityType !== type && on._edtDef(entityType);
    return definition
      ? html`${sectionHead({ title: singularLabel(entityType, definition) })}
          <dl class="facts shared-facts">${factLines(entityType, payload)}</dl>`
      : [];
  });
  if (!lines.length && !along.length)
    return empty({ text: `Nothing else is known of this ${singularInSentence(type, on._edtDef(type))}.` });
  return html`<dl class="facts shared-facts">${lines}</dl>${along}`;
}

/** What a shared view draws by itself. A record's details are edited on its own page alone. */
function ownCard(type: string): ((context: RoomContext) => Html) | undefined {
  if (type === 'account' || type.endsWith('_details')) return facts;
  if (type === 'activities') return roomActivities;
  if (type === 'chat') return () => empty({ text: 'Real-time chat is coming soon.' });
  return type === 'contacts' ? people : undefined;
}

/** Whether a shared view has something to draw for a card. */
export function isDrawable(type: string): boolean {
  return Boolean(SECTION_REGISTRY[type]?.renderRoom ?? _ROOM_ENTITY_CARDS[type] ?? ownCard(type));
}

function attempt(type: string, draw: () => Html | '' | undefined): Html | '' | undefined {
  try {
    return draw();
  } catch (error) {
    console.error(`[room] the card ${type}:`, error);
    return undefined;
  }
}

/** The content of a card in a shared view. */
export function _roomSectionBody(type: string, given: RoomContext | CardContext): Html | '' {
  const context = given as RoomContext;
  const section = SECTION_REGISTRY[type];
  const drawn = _ROOM_ENTITY_CARDS[type] && attempt(type, () => section?.renderEntity?.(cardContext(context)));
  if (drawn) return drawn;
  if (section?.renderRoom) return attempt(type, () => section.renderRoom?.(cardContext(context))) ?? '';
  const own = ownCard(type);
  if (own) return own(context);
  const notice = `${section?.desc ?? section?.label ?? type} — no shared-account view for this card yet. Remove it from this layout in Customize layout.`;
  return attempt(type, () => section?.renderEntity?.(cardContext(context))) || empty({ text: notice });
}
