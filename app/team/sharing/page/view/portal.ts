// A room in which a seller shows their own organization to a prospect.
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { handOver } from '#core/page/download.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, field, icon, iconButton, openDialog, pill, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { removeRoomItem, type SharedNode } from '../../shared/room-view.ts';
import { createRoom, sendRoom, type SharedRoom } from '../../shared/share-routes.ts';
import { closeDialog, say, tellUndelivered, typedIn } from '../pieces.ts';
import { contextOf, type RoomContext } from './context.ts';
import { _roomFetch, _roomPush, changed, once } from './push.ts';
import { _teamChatHtml, _teamChatStart } from './team-chat.ts';

type Nodes = readonly SharedNode[];
const largestMaterial = 8 * 1024 * 1024;

export const isPortal = ({ portal, rootType }: SharedRoom): boolean => portal === true || rootType === 'org';

export function _ptlCard(label: string, body: Html | string, accent?: string): Html {
  return html`<section class="ptl-card"><h3${attributes({ style: accent && `color:${accent}` })}>${label}</h3>
    ${String(body).trim() ? body : html`<p class="muted">Nothing here yet.</p>`}</section>`;
}

export function _roomSolutionCardHtml(room: SharedRoom, shared: Nodes, iAmSender: boolean): Html | '' {
  const text = (room.productInfo || firstText(shared.find(({ entityType }) => entityType === 'org')?.payload ?? {}, 'productInfo')).trim();
  if (text) return _ptlCard('Solution overview', html`<p class="room-text">${text}</p>`);
  const hint = html`<p class="muted">No product information yet — add it in the Organization panel and it will show here for the prospect.</p>`;
  return iAmSender ? _ptlCard('Solution overview', hint) : '';
}

export function _roomPortalToolsHtml({ id, draft, sentAt, partnerRef }: SharedRoom): Html {
  const prospect = partnerRef || 'your prospect';
  const send = button({
    label: `Send to ${prospect}`,
    icon: 'mail',
    kind: 'primary',
    small: true,
    press: call('_roomPortalSend', id, element),
  });
  const state = draft
    ? html`${pill('Draft — not sent', 'amber')}${send}`
    : pill(`✓ Sent${phrase(' · ', sentAt && on._trackAgo(sentAt), '')}`, 'green');
  const guidance = draft
    ? `${prospect} sees nothing until you Send. Set up materials below and preview, then send when ready.`
    : `This portal is live. Materials you add or remove now update for ${prospect} right away.`;
  return html`<div class="room-line">${state}${button({ label: 'Preview as prospect', icon: 'eye', small: true, press: call('_portalPreview', id) })}</div>
    <p class="share-status muted">${guidance}</p>`;
}

/** Starts a portal for one person of a company. They see nothing of it until it is sent. */
export async function _portalNew(partnerCompanyId: string, partnerRef: string): Promise<void> {
  const person = await on._zvContactPick({ title: `Who at ${partnerRef} is the portal for?`, companyId: partnerCompanyId });
  if (!person) return;
  const asked = { rootType: 'org', rootId: 'org_main', includeContactIds: [], recipientMeta: [], message: '', draft: true };
  const answer = await ask(createRoom, { ...asked, recipientContactIds: [person.id], partnerCompanyId, partnerRef });
  if (!answer.ok) return say('error', 'Could not start the portal', answer.error);
  await on._saOpenRoom(answer.roomId);
}

export async function _roomPortalSend(roomId: string, pressed?: HTMLButtonElement): Promise<void> {
  if (!roomId) return;
  const label = pressed?.innerHTML;
  Object.assign(pressed ?? {}, { disabled: true, textContent: 'Sending…' });
  const answer = await ask(sendRoom, { roomId });
  Object.assign(pressed ?? {}, { disabled: false, innerHTML: label });
  if (!answer.ok) return say('error', answer.error || 'Send failed');
  const { sentTo, waiting, failed, mailErrors } = answer;
  tellUndelivered({ failed, mailErrors });
  const invited = waiting.length > 0 && `${waiting.join(', ')} gets an invitation, and the portal once zovira is set up there.`;
  const delivered = sentTo === undefined ? 'The prospect can now access the portal.' : `Delivered to ${counted(sentTo, 'recipient')}.`;
  await changed(roomId, 'Sent', invited || delivered);
}

/** Only a web address becomes a link: the other side wrote it. */
function materialRow(roomId: string, { id = '', payload = {}, label }: SharedNode, canRemove: boolean): Html {
  const [name, url] = [firstText(payload, 'name') || label || 'Material', firstText(payload, 'url')];
  const href = /^https?:\/\//i.test(url) ? url : `https://${url}`;
  const title = url ? html`<a href="${href}" target="_blank" rel="noopener noreferrer">${name}</a>` : name;
  const save = !url && button({ label: 'Download', small: true, press: call('_roomMatOpen', roomId, id) });
  const remove =
    canRemove && iconButton({ label: `Remove ${name}`, icon: 'close', small: true, press: call('_roomMatRemove', roomId, id) });
  return row({ title, mark: icon(url ? 'link' : 'paperclip'), actions: html`${save}${remove}` });
}

function materials(roomId: string, shared: Nodes, canRemove: boolean): Html {
  return html`${shared.filter(({ entityType }) => entityType === 'material').map((node) => materialRow(roomId, node, canRemove))}`;
}

/** What the seller has above the cards of a portal. */
export function sellersPortal({ room, shared }: RoomContext): Html {
  const { id } = room;
  const adding = html`<div class="room-line">${field({ label: 'Name of the link', bare: true, more: { id: `roomMatLinkName_${id}`, placeholder: 'Name' } })}
    ${field({ label: 'Address', bare: true, more: { id: `roomMatLinkUrl_${id}`, placeholder: 'https://' } })}
    ${button({ label: 'Add link', small: true, press: call('_roomMatLink', id) })}
    ${button({ label: 'Upload a file', small: true, press: call('_roomDocChoose', element) })}<input type="file" hidden aria-label="File to share" onchange="${call('_roomMatUpload', id, element)}" /></div>`;
  return html`<div class="ptl">${_roomPortalToolsHtml(room)}${_roomSolutionCardHtml(room, shared, true)}
    ${_ptlCard('Materials', html`${materials(id, shared, true)}${adding}`)}</div>`;
}

/** The portal as the prospect sees it. A preview has no conversation. */
export function _portalRender(
  room: SharedRoom,
  _nodes: Nodes,
  shared: Nodes,
  prov: Nodes,
  mount: HTMLElement,
  mode: 'live' | 'preview',
): void {
  const people = [...shared, ...prov]
    .filter(({ entityType }) => entityType === 'contact')
    .map(({ payload = {}, label = '' }) => row({ title: displayName('contact', payload) || label, detail: firstText(payload, 'email') }));
  mount.innerHTML = html`<div class="ptl"><h2>${room.title}</h2>${_roomSolutionCardHtml(room, shared, false)}
    ${_ptlCard('Materials', materials(room.id, shared, false))}${people.length > 0 && _ptlCard('People', html`${people}`)}
    ${_ptlCard('Messages', mode === 'live' ? _teamChatHtml(room.id) : '')}</div>`.text;
  if (mode === 'live') _teamChatStart(room.id);
}

export async function _portalPreview(roomId: string): Promise<void> {
  const read = await _roomFetch(roomId);
  if (!read) return say('error', 'Could not load preview');
  const { room, nodes, shared, prov } = contextOf({ ...read.room, nodes: read.nodes });
  closeDialog('ptlPrevOv');
  const layer = openDialog({
    id: 'ptlPrevOv',
    title: ['Prospect preview', room.partnerRef].filter(Boolean).join(' — '),
    body: html`<div class="ptl-column"></div>`,
  });
  layer.classList.add('ptl-preview');
  const column = layer.querySelector<HTMLElement>('.ptl-column')!;
  try {
    _portalRender(room, nodes, shared, prov, column, 'preview');
  } catch (error) {
    console.error('[portal] the preview:', error);
    column.textContent = 'Preview failed to render.';
  }
}

async function shareMaterial(roomId: string, material: Fields): Promise<void> {
  const id = `mat_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  const { name, size, url } = material;
  const push = (): Promise<boolean> => _roomPush(roomId, 'material', 'material', { id, ...material }, 'Share failed');
  if (await once([roomId, name, size, url], push)) await changed(roomId, 'Shared with prospect');
}

export async function _roomMatUpload(roomId: string, input: HTMLInputElement): Promise<void> {
  const file = input.files?.[0];
  if (!file) return;
  input.value = '';
  const { name, size, type } = file;
  if (size > largestMaterial) return say('error', 'File too large', 'Max 8 MB per material.');
  say('info', 'Sharing…');
  const b64 = await base64Of(file).catch(() => undefined);
  if (b64 === undefined) return say('error', 'Share failed');
  await shareMaterial(roomId, { name, kind: 'file', mimeType: type || 'application/octet-stream', size, b64 });
}

export async function _roomMatLink(roomId: string): Promise<void> {
  const url = typedIn(`roomMatLinkUrl_${roomId}`);
  if (!url) return say('info', 'Enter a URL');
  await shareMaterial(roomId, { name: typedIn(`roomMatLinkName_${roomId}`) || url, kind: 'link', url });
}

/** Saved, never shown: a file of the other side must not run in this page. */
export async function _roomMatOpen(roomId: string, nodeId: string): Promise<void> {
  const material = (await _roomFetch(roomId))?.nodes.find(({ id }) => id === nodeId)?.payload;
  if (typeof material?.['b64'] !== 'string') return say('error', 'That file is not in the portal any more');
  handOver(firstText(material, 'name'), new Blob([Uint8Array.from(atob(material['b64']), (byte) => byte.charCodeAt(0))]));
}

export async function _roomMatRemove(roomId: string, nodeId: string): Promise<void> {
  if (!nodeId) return;
  const answer = await ask(removeRoomItem, { roomId, nodeId });
  await (answer.ok ? on.loadSharedRoom(roomId) : say('error', 'Remove failed', answer.error));
}
