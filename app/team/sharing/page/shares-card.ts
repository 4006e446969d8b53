import { ask } from '#core/page/ask.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, icon, row, sectionHead } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { type Collaborator, roomOf } from '../shared/room-view.ts';
import { type SharedRoom, sharedRooms, type ZoneShare, zoneShares } from '../shared/share-routes.ts';
import { namesIn } from './pieces.ts';
import { isSender } from './view/identity.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Views of other accounts that were shared with the people of this record; absent when they could not be read. */
    sharedRooms?: readonly SharedRoom[];
    /** Views of this record that were shared with others. */
    myShares?: readonly SharedRoom[];
    zoneShares?: readonly ZoneShare[];
  }
}

function reaches({ collaborators = [] }: SharedRoom, name: string, people: ReadonlySet<string>): boolean {
  return collaborators.some(
    ({ company, contactId }) => (company && company.toLowerCase() === name.toLowerCase()) || (contactId && people.has(contactId)),
  );
}

function roomRow(room: SharedRoom): Html {
  const detail = html`<span class="cut">${namesIn(room) || 'Nobody yet'}</span>`;
  return row({
    title: room.title || room.rootLabel || 'Shared view',
    detail,
    mark: icon('share'),
    press: call('_saOpenRoom', room.id),
  });
}

function zoneRow({ id, title = '', zoneId, toEmail }: ZoneShare): Html {
  const actions = button({ label: 'Stop sharing', small: true, press: call('_saZoneUnshare', id, zoneId, toEmail, title, 'record') });
  return row({ title: title || 'Zone', detail: toEmail, mark: icon('globe'), press: call('_zvZhOpen', zoneId), actions });
}

function part(title: string, rows: Html[]): Html | false {
  return rows.length > 0 && html`${sectionHead({ title, count: rows.length })}${rows}`;
}

function person({ name, email, status, contactId }: Collaborator, roomId: string, canRemove: boolean): Html {
  const called = name || email || 'Unknown';
  const remove = html`<button type="button" class="btn icon small room-collab-x" title="Remove" aria-label="Remove ${called}" data-cid="${contactId}" onclick="${call('_roomRecipRemove', roomId, contactId ?? '', email ?? '')}">×</button>`;
  const letters = (name || email || '?').charAt(0).toUpperCase();
  return row({
    title: called,
    detail: html`<span class="cut">${[email, status || 'pending'].filter(Boolean).join(' · ')}<span data-seen="${email}"></span></span>`,
    mark: avatar({ name: called, letters }),
    actions: canRemove ? remove : undefined,
  });
}

registerSection({
  type: 'shared_with',
  label: 'Shared with',
  desc: 'Who sees this record, and what others shared with its people',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  tables: ['shared_room', 'zone_share'],
  async loadEntity({ id, record }) {
    const own = firstText(record, 'id') || id;
    const [rooms, links, zones] = await Promise.all([ask(sharedRooms, {}), ask(recordLinks, { id }), ask(zoneShares, { forEntity: own })]);
    if (!rooms.ok) return {};
    const linked = links.ok ? links.links.flatMap(({ entityType, entityId }) => (entityType === 'contact' ? [entityId] : [])) : [];
    const people = new Set([own, ...linked]);
    return {
      sharedRooms: rooms.rooms.filter((room) => reaches(room, firstText(record, 'companyName', 'name'), people)),
      myShares: rooms.rooms.filter(({ rootOriginId }) => rootOriginId === own),
      zoneShares: zones.ok ? zones.shares : [],
    };
  },
  renderEntity({ type, sharedRooms: theirs, myShares = [], zoneShares: zones = [] }) {
    if (!theirs) return unread('Shares', 'shared_with');
    // An account's own people may see it, too.
    const others = theirs.filter((room) => !myShares.includes(room));
    const parts = [
      part('This record', myShares.map(roomRow)),
      part('Shared with its people', others.map(roomRow)),
      part('Zones', zones.map(zoneRow)),
    ];
    if (parts.some(Boolean)) return html`${parts}`;
    const share = button({ label: 'Share it', small: true, press: call('_edShare', element) });
    const text = type === 'partner' ? 'No accounts shared with this partner yet.' : 'Shared with nobody yet.';
    return empty({ text, action: share });
  },
  renderRoom(context) {
    const { id = '', collaborators: people = [], ...room } = roomOf(context)?.room ?? {};
    const isOwn = isSender({ ...room, id });
    const groups = Map.groupBy(people, ({ company, partnerRef }) => (company || partnerRef || '').trim() || 'No company');
    const listed = [...groups].map(
      ([company, members]) => html`<h3><small>Shared with</small> ${company}</h3>${members.map((member) => person(member, id, isOwn))}`,
    );
    const search = field({
      label: 'Add a recipient',
      bare: true,
      input: call('_roomRecipSearch', id),
      more: { id: 'roomRecipSearch', placeholder: 'Add a recipient…' },
    });
    const add = isOwn && html`<div class="room-people">${search}<div id="roomRecipResults"></div></div>`;
    return html`${listed.length ? listed : empty({ text: isOwn ? 'No one yet — add a recipient below.' : 'Nobody but you and whoever shared it.' })}${add}`;
  },
});
