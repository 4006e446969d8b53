import { html } from '#core/page/html.ts';
import { tints } from '#core/page/kit/portrait.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';
import type { AroundPage, TabMeta } from './tabs.ts';

/** Views that are shared stand apart from one another by these. */
export { tints as _SHARE_TAB_COLORS } from '#core/page/kit/portrait.ts';

function partnerOf({ partnerRef, collaborators: [first] = [], draft }: SharedRoom): string {
  return `Org - ${partnerRef || firstText(first ?? {}, 'company', 'name', 'email') || 'Prospect'}${draft ? ' (draft)' : ''}`;
}

/** Whoever is at the other end: who sent it, or the first of those it was sent to. */
function otherEnd(room: SharedRoom, inbound: boolean): string {
  if (inbound) return firstText(room, 'ownerCompany', 'ownerName', 'ownerEmail') || 'Shared with you';
  return firstText({ ...room.collaborators?.[0] }, 'company', 'name', 'email') || 'Shared';
}

/** How the tab of a shared view reads and looks. */
export function _edShareTabMeta(room: SharedRoom, index: number, recordName: string): TabMeta & { inbound: boolean; arrow: string } {
  const inbound = room.mine === false;
  const way = inbound
    ? { inbound, arrow: '↙', title: 'Shared with you — opens the live shared view' }
    : { inbound, arrow: '↗', title: 'You shared this — opens the live shared view' };
  if (room.portal || room.rootType === 'org') return { ...way, label: partnerOf(room), colour: '#ef4444' };
  const label = [otherEnd(room, inbound), room.title || recordName].filter(Boolean).join(' · ');
  return { ...way, label, colour: tints[index % tints.length] ?? '' };
}

/** The tab and the page of a shared view; the view itself is drawn when the page is first looked at. */
export function sharePage(room: SharedRoom, index: number, recordName: string): AroundPage {
  const { label, arrow, colour, title } = _edShareTabMeta(room, index, recordName);
  return {
    id: `__room_${room.id}`,
    label: `${arrow} ${label}`,
    colour,
    title,
    marks: { 'data-share': colour, 'data-room': room.id },
    content: html`<div data-roomfill="${room.id}" data-keep="room-${room.id}"><p class="muted">Loading shared view…</p></div>`,
  };
}
