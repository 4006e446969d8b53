// Puts one item of an account into the rooms in which that account is shared.
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { checkbox, logoTile, row } from '#core/page/kit.ts';
import type { Shareable } from '#core/page/offer-to-share.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName } from '#core/shared/records.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import { isAmongUs } from '#book/notes/shared/activity.ts';
import { isKeptToTeam } from '#book/notes/shared/note.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { plainName } from '../../shared/plain-name.ts';
import { isAccountShare, sharesUnasked } from '../../shared/room-rules.ts';
import { pushRoomItem, saveShareSettings, sharedRooms, type SharedRoom, type ShareSettings } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { box, closeDialog, namesIn, say, showDialog, tellUndelivered } from '../pieces.ts';
import { _ensureMyIdentity } from '../view/identity.ts';

export interface ItemToShare extends Omit<Shareable, 'rootType'> {
  rootType?: string;
  /** In silence, and only where a standing rule asks for it. */
  auto?: boolean;
}
/** `exact` when a record links it to the account; otherwise only the names agree. */
type Candidate = SharedRoom & { exact?: boolean };

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** The deals whose Share buttons are on screen. */
    _oppShareCache: Record<string, Opportunity>;
  }
}
Object.assign(on, { _oppShareCache: {} });

let waiting: ItemToShare | undefined;
let offered: readonly Candidate[] = [];
let confirming: { room: Candidate; item: ItemToShare } | undefined;

const kindLabels = new Map([
  ['email_history', 'Email History'],
  ['activities', 'Activity'],
  ['', 'Item'],
]);

export function _shareKindLabel(kind = ''): string {
  return kindLabels.get(kind) ?? kind.charAt(0).toUpperCase() + kind.slice(1);
}

export function _shareRoomWho(room: SharedRoom): string {
  const { mine, ownerName, ownerEmail } = room;
  if (mine === false) return `Shared by ${ownerName ? `${ownerName} (${ownerEmail})` : ownerEmail || 'somebody else'}`;
  return `Shared with ${namesIn(room) || 'nobody yet'}`;
}

/** Throws when the rooms can't be read. */
export async function _shareTargetRooms(accountId: string, rootType = 'company'): Promise<Candidate[]> {
  const read = await ask(sharedRooms, {});
  if (!read.ok) throw new Error(read.error);
  const rooms = read.rooms.filter(isAccountShare);
  const found = rooms.length && isTableName(rootType) ? await ask(oneRecord, { type: rootType, id: accountId }) : undefined;
  const account: Fields = found?.ok ? found.record : {};
  const name = plainName(firstText(account, 'companyName', 'name'));
  const home = rootType === 'contact' && firstText(account, 'partnerId');
  const accountIds = new Set([accountId, firstText(account, 'companyId'), home].filter(Boolean));
  return rooms.flatMap((room) => {
    const linked = [room.rootOriginId, room.partnerCompanyId, room.copyId];
    // Anybody can send a room that names a record of the user's; that counts once it is accepted.
    const isNamed = linked.some((id) => accountIds.has(id ?? '')) || room.id === account['sharedFromRoom'];
    const exact = isNamed && (room.mine !== false || room.accepted === true);
    return isNamed || (name && plainName(room.title || room.rootLabel || '') === name) ? [{ ...room, exact }] : [];
  });
}

/** Nothing where the rooms can't be read: a rule that was not seen must not be written over. */
async function standingRule(roomId: string): Promise<ShareSettings | undefined> {
  const read = await ask(sharedRooms, {});
  return read.ok ? (read.rooms.find(({ id }) => id === roomId)?.shareSettings ?? {}) : undefined;
}

export const _getRoomShareSettings = async (roomId: string): Promise<ShareSettings> => (await standingRule(roomId)) ?? {};

export async function _pushShare(roomId: string, { entityType, kind, record, label, auto }: ItemToShare): Promise<void> {
  const answer = await ask(pushRoomItem, { roomId, entityType, kind, record: { ...record, label }, share: 'shared' });
  if (auto) return;
  if (!answer.ok) return say('error', 'Share failed', answer.error);
  say('success', 'Shared', `${label} is now in the shared account.`);
  tellUndelivered(answer);
  await on.loadSharedRoom(roomId);
}

export async function _maybeShare(item: ItemToShare): Promise<void> {
  const rooms = await _shareTargetRooms(item.accountId, item.rootType).catch((error: Error) => error);
  if (rooms instanceof Error) return item.auto ? undefined : say('error', 'Share failed', rooms.message);
  if (item.auto) {
    // What the user keeps to the team they share by hand, or not at all.
    if (item.entityType === 'note' ? isKeptToTeam(item.record) : item.entityType === 'activity' && isAmongUs(item.record)) return;
    for (const room of rooms) if (room.exact && sharesUnasked(room, item.kind)) await _pushShare(room.id, item);
    return;
  }
  const [first] = rooms;
  if (!first)
    return say(
      'info',
      'No shared view for this account',
      'Use the account’s share button to create one, then you can share items into it.',
    );
  if (rooms.length === 1 && first.exact) return sharesUnasked(first, item.kind) ? _pushShare(first.id, item) : _shareConfirm(first, item);
  waiting = item;
  _sharePickRoom(rooms);
}

export function _sharePickRoom(rooms: readonly Candidate[]): void {
  offered = rooms;
  const guess = html`<i>matched by name</i>`;
  const note = html`<p class="muted">Rows marked ${guess} are a guess: the account name lines up, but nothing links your record to that share. Check the owner before sending.</p>`;
  const rows = rooms.map((room) =>
    row({
      mark: logoTile({ name: room.title ?? '' }),
      title: room.title || 'Shared account',
      detail: html`<span class="share-who">${_shareRoomWho(room)}${!room.exact && html` · ${guess}`}</span>`,
      press: call('_shareConfirmById', room.id),
    }),
  );
  showDialog({
    id: 'sharePickModal',
    title: 'Share into which account view?',
    width: 480,
    body: html`${rooms.some(({ exact }) => !exact) && note}${rows}`,
  });
}

export function _shareConfirmById(roomId: string): void {
  closeDialog('sharePickModal');
  if (waiting) _shareConfirm(offered.find(({ id }) => id === roomId) ?? { id: roomId, title: 'shared account' }, waiting);
}

export function _shareConfirm(room: Candidate, item: ItemToShare): void {
  confirming = { room, item };
  const body = html`<p><b>${item.label}</b></p><p>Everybody on ${room.title || 'the shared account'} will see it. ${_shareRoomWho(room)}.</p>
    <div class="share-ticks">${checkbox({ label: `Always share ${_shareKindLabel(item.kind)} here without asking`, more: { id: 'scAlwaysCard' } })}
    ${checkbox({ label: 'Always share everything on this account without asking', more: { id: 'scAlwaysAll' } })}</div>`;
  showDialog(
    { id: 'shareConfirmModal', title: `Share into ${room.title || 'the shared account'}?`, width: 480, body },
    { label: 'Share', press: call('_shareConfirmGo') },
  );
}

export async function _shareConfirmGo(): Promise<void> {
  if (!confirming || !document.querySelector('#shareConfirmModal[open]')) return;
  const { room, item } = confirming;
  const [thisKind, all] = [box('scAlwaysCard')?.checked, box('scAlwaysAll')?.checked];
  closeDialog('shareConfirmModal');
  if (thisKind || all) {
    const rule = await standingRule(room.id);
    const cards = thisKind && { cards: { ...rule?.cards, [item.kind]: true } };
    const shareSettings = { ...rule, ...(all && { accountWide: true }), ...cards };
    const saved = rule && (await ask(saveShareSettings, { roomId: room.id, shareSettings }));
    if (!saved?.ok)
      say(
        'error',
        '“Always share” was not saved',
        saved?.error ?? 'Your shared views could not be read. Tick it again when you share the next item.',
      );
  }
  await _pushShare(room.id, item);
}

/** The account on screen: a person's items go to the room of their company, or of the partner where they work. */
export function _shareNoteAccountId(): string {
  const page = on._entityDetailState;
  const home = page?.type === 'contact' ? ['companyId', 'partnerId'] : ['companyId'];
  return (
    on._customEntityCurrentRecord?.id ||
    (page?.id && (firstText(page.record, ...home, 'id') || page.id)) ||
    firstText(on.currentCompany ?? {}, 'companyId', 'id') ||
    firstText(on.currentContactDetail ?? {}, 'companyId')
  );
}

export async function _shareEntityNote(noteId: string): Promise<void> {
  const [record, accountId] = [on._ceNotesCache[noteId], _shareNoteAccountId()];
  if (!record) return say('error', 'Could not find that note', 'Reopen the record and try again.');
  if (!accountId) return say('error', 'Open the account first', 'Share a note from the account or contact page it belongs to.');
  const label = firstText(record, 'text', 'content').slice(0, 100) || 'Note';
  const page = on._entityDetailState;
  await _maybeShare({
    accountId,
    rootType: page?.id === accountId ? page.type : 'company',
    kind: 'notes',
    entityType: 'note',
    record,
    label,
  });
}

/** Others see a shared note as it was sent. Once its author has changed it, this says so and offers to send it again. */
export async function _shareCorrected(noteId: string): Promise<void> {
  const note = on._ceNotesCache[noteId];
  if (!note?.sharedToRoom) return;
  const [typedBy, me] = [firstText(note, 'sharedFromNode') && firstText(note, 'authorEmail'), await _ensureMyIdentity()];
  if (typedBy && plainAddress(typedBy) !== plainAddress(me.userEmail)) return;
  const title = 'The shared account still has the earlier wording';
  on.showToast({ kind: 'info', title, actionLabel: 'Send the new one', onclickJs: call('_shareEntityNote', noteId) });
}

export async function _shareEntityOpp(oppId: string): Promise<void> {
  const record = on._oppShareCache[oppId];
  if (!record) return say('error', 'Could not find that opportunity', 'Reopen the record and try again.');
  const accountId = accountOf(record);
  if (!accountId)
    return say(
      'info',
      'This deal has no account',
      'Link it to a company first — a shared view is rooted on the account, so there is nowhere to put a deal without one.',
    );
  const label = (record.name || 'Opportunity') + phrase(' · ', record.amount && fullMoney(amountOf(record)));
  const rootType = record.companyId ? 'company' : 'partner';
  await _maybeShare({ accountId, rootType, kind: 'opportunities', entityType: 'opportunity', record, label });
}
