// What stands around the cards of a shared view.
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, logoTile, openMenu, row, sectionHead, type MenuEntry } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import type { SharedNode } from '../../shared/room-view.ts';
import { _roomCollabLabel } from '../../shared/room-words.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { _roomDirectionBadge, isSender } from '../view/identity.ts';

export function _nodeName({ entityType = '', payload = {}, label }: SharedNode): string {
  return displayName(entityType, payload) || label || 'Untitled';
}

/** Rooms with the same key have the same party at their other end. */
export function _otherKey(room: SharedRoom): string {
  const { id, collaborators = [], ownerInstallId, ownerEmail } = room;
  if (!isSender(room)) return `owner:${ownerInstallId || ownerEmail || ''}`.toLowerCase();
  const [other] = collaborators.flatMap((recipient) => firstText(recipient, 'company', 'email') || []);
  return `recip:${other?.toLowerCase() ?? id}`;
}

export function roomBar(room: SharedRoom, hasCards = true): Html {
  const { id, accepted, message } = room;
  const accept =
    !isSender(room) && !accepted && button({ label: 'Accept', small: true, kind: 'primary', press: call('_roomAcceptFromModal', id) });
  return html`<div class="room-bar" data-other="${_otherKey(room)}">${_roomDirectionBadge(room)}<span class="cut grow muted">${isSender(room) ? _roomCollabLabel(room, true) : message}</span>${accept}
    ${button({ label: 'Chat', small: true, press: call('_saOpenRoomChat', id) })}
    ${hasCards && button({ label: 'Customize layout', small: true, press: call('_roomOpenLayoutMgr', id), more: { id: 'saLayoutBtn' } })}
    ${iconButton({ label: 'More about this share', icon: 'more', small: true, press: call('_roomMenu', element, id, isSender(room)) })}</div>`;
}

export function _roomMenu(pressed: Element, roomId: string, isMine: boolean): void {
  const entries: MenuEntry[] = [
    { label: 'Who sees it…', run: () => on._roomPeople(roomId) },
    { label: 'Share without asking…', run: () => on._roomShareSettings(roomId) },
    { label: 'Add contacts…', run: () => on._roomAddContacts(roomId) },
    { label: 'Take something out…', run: () => on._roomItems(roomId) },
    isMine
      ? { label: 'Shared fields…', run: () => on._roomEditFields(roomId) }
      : { label: 'Copy to my CRM…', run: () => on._roomCopyToOwn(roomId) },
    'line',
    { label: 'Stop sharing…', danger: true, run: () => on._saStopConfirm(roomId) },
  ];
  openMenu(pressed, entries, 'Shared account', 'end');
}

/** What stands below the cards. */
export function _roomContextHtml({ rootType = '' }: SharedRoom, nodes: readonly SharedNode[]): Html {
  if (!nodes.length)
    return empty({
      text: 'This shared account has no shared records yet. Share notes, contacts, documents, or emails from the account to populate it.',
    });
  const tagged = (node: SharedNode, detail: string): Html =>
    row({ mark: logoTile({ name: _nodeName(node) }), title: _nodeName(node), detail });
  const accounts = /list/i.test(rootType) ? nodes.filter(({ share, entityType }) => share === 'shared' && entityType === 'company') : [];
  const context = nodes.filter(({ share }) => share === 'context');
  const travelling = html`${sectionHead({ title: `Shared accounts (${accounts.length})` })}
    <p class="share-status muted">These accounts travel with the list. Accept with “Also save my own copy” to set each one up in your CRM, linked to this list.</p>
    ${accounts.map((node) => tagged(node, 'account'))}`;
  const related = html`${sectionHead({ title: 'Related context' })}${context.map((node) => tagged(node, singularLabel(node.entityType ?? '')))}`;
  return html`${accounts.length > 0 && travelling}${context.length > 0 && related}`;
}
