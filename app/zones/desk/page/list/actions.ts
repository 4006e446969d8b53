// What the owner does to a zone as a whole.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { archiveZone, deleteZone, markZoneSeen, unpublishZone, zoneList, type ZoneRow } from '#zones/hub/shared/zone.ts';
import { otherListShown } from './other-lists.ts';
import { pressing, sayDone, sayFailed } from '../drawing.ts';
import { zvProgress } from '../progress.ts';
import { _saLoadProspectRooms, _saRoomsData, _saRoomsRender, unpublishedZones, wasNew } from './card.ts';

const rowOf = (id: string): ZoneRow | undefined => _saRoomsData.rooms.find((zone) => zone.id === id);

/** Where this fails the NEW mark stays, for it is still true. */
async function markSeen(id: string): Promise<boolean> {
  if (!(await ask(markZoneSeen, { id })).ok) return false;
  const zone = rowOf(id);
  _saRoomsData.newCount = Math.max(0, _saRoomsData.newCount - (zone?.newCount ?? 0));
  if (zone) zone.newCount = 0;
  _saRoomsRender();
  void on._roomBadgeRefresh();
  return true;
}

/** A zone that is open was looked at. What was new in it still shows as it is being read. */
export function lookInto(id: string): Promise<boolean> {
  wasNew.clear();
  for (const { roomId, isNew, at } of _saRoomsData.items) if (isNew && roomId === id) wasNew.add(at);
  return markSeen(id);
}

export function _saRoomToggle(id: string): void {
  on._saRoomOpenId = on._saRoomOpenId === id ? '' : id;
  if (on._saRoomOpenId) void lookInto(id);
  _saRoomsRender();
}

export async function _saRiSeenAll(button: HTMLButtonElement): Promise<void> {
  const fresh = _saRoomsData.rooms.filter(({ newCount }) => newCount > 0);
  const missed = (await pressing(button, '', () => Promise.all(fresh.map(({ id }) => markSeen(id))))).filter((ok) => !ok).length;
  if (missed) sayFailed('Mark all seen', { error: `${counted(missed, 'zone')} could not be marked.` });
}

export async function _saZoneArchive(id: string, archive: boolean, quiet = false): Promise<boolean> {
  const answer = await ask(archiveZone, { id, on: archive });
  const zone = rowOf(id);
  if (answer.ok && zone) zone.archivedAt = answer.archivedAt || '';
  if (quiet) return answer.ok;
  if (!answer.ok) sayFailed(archive ? 'Could not archive it' : 'Could not restore it', answer);
  else if (archive) sayDone('Archived', 'It is in the Archived fold at the bottom. The page itself is unchanged.');
  else sayDone('Back in the list');
  _saRoomsRender();
  return answer.ok;
}

export async function _saZoneArchiveMany(): Promise<void> {
  const zones = unpublishedZones();
  if (!zones.length) return;
  let archived = 0;
  for (const { id } of zones) archived += Number(await _saZoneArchive(id, true, true));
  on.showToast({
    kind: archived < zones.length ? 'warning' : 'success',
    title: `${archived} archived`,
    msg: 'They are in the Archived fold at the bottom.',
  });
  _saRoomsRender();
}

export async function _saRoomDelete(id: string, name: string): Promise<void> {
  const [zone, list] = [rowOf(id), otherListShown()];
  const removed = zone && list?.remove(zone, name);
  if (removed) return removed;
  const loss = zone?.teamZone
    ? 'It leaves this list; your teammate’s page stays as it is.'
    : 'The hosted page is taken down and this link will NEVER work again — unlike Unpublish, there is no re-publish.';
  if (!(await showConfirm(`Delete the room for “${name}” permanently?`, [loss], 'Delete'))) return;
  const answer = await ask(deleteZone, { id });
  if (!answer.ok) return sayFailed('Delete failed', answer, 'delete failed');
  sayDone('Room deleted', answer.remoteRemoved ? '' : 'Local record removed; the hosted copy could not be reached.');
  await (list ? list.reload() : on.loadSharesPage());
}

export function _roomManage(id: string, entityId: string, entityType: string, variant: string): unknown {
  void markSeen(id);
  if (entityType === 'work_zone') return on._wzOpen(entityId);
  if (variant === 'team') {
    const msg =
      'Work Zones replaced them: share the account with the person and it lands on their page. This old record stays in the list for its history.';
    return on.showToast({ kind: 'info', title: 'Team Zones are retired', msg });
  }
  return on
    ._roomOpen(entityId, entityType, { variant, roomId: id })
    .catch((error: Error) => on.showToast({ kind: 'error', title: 'Could not open the zone', msg: error.message }));
}

export async function _saRoomUnpublish(id: string, name: string): Promise<void> {
  const lines = [
    'The hosted page goes down immediately; the link stops working.',
    'Publish again any time — the same link comes back to life, so bookmarks survive.',
  ];
  if (!(await showConfirm(`Unpublish “${name}”?`, lines, 'Unpublish'))) return;
  const progress = zvProgress.open({ title: `Taking down ${name}`, msg: 'Telling the page to stop…' });
  zvProgress.stages(progress, [
    [1200, 'Waiting for the cloud…', 50],
    [4000, 'Almost there…', 85],
  ]);
  const answer = await ask(unpublishZone, { id });
  if (answer.ok) {
    progress.done('The page is down. The same link revives when you publish again.');
    sayDone('Unpublished', `${name} is offline — same link revives on re-publish.`);
  } else {
    progress.fail(`Could not unpublish: ${answer.error || 'unpublish failed'}`);
    sayFailed('Unpublish', answer, 'unpublish failed');
  }
  await _saLoadProspectRooms();
}

/** Whose page it is: each of a partner's people has one with their joint accounts. */
const subjectOf = ({ partnerId, entityType, entityId = '' }: ZoneRow): { type: string; id: string } =>
  partnerId ? { type: 'partner', id: partnerId } : { type: entityType || 'company', id: entityId };

const mostNamed = 10;

/** The page of a record that is deleted would stay up for its readers. */
export async function offerToUnpublish(type: string, ids: readonly string[]): Promise<void> {
  const list = await ask(zoneList, {});
  const up = (list.ok ? list.rooms : []).filter((zone) => {
    const subject = subjectOf(zone);
    return zone.published && !zone.teamZone && subject.type === type && ids.includes(subject.id);
  });
  if (!up.length) return;
  // Many pages have the title of their template, and those of a partner's people all have one.
  const titles = up.map(({ title, partnerId }) => (partnerId ? '' : title));
  const isOnly = (title: string): boolean => titles.indexOf(title) === titles.lastIndexOf(title);
  const all = up.map(({ entityName }, at) => `“${(isOnly(titles[at] ?? '') && titles[at]) || entityName}”`);
  const names = all.length > mostNamed ? `${all.slice(0, mostNamed).join(', ')} and ${all.length - mostNamed} more` : all.join(', ');
  const isOne = up.length === 1;
  const question = isOne ? 'Take its page down, too?' : `Take ${up.length} pages down, too?`;
  const line = `${names} ${isOne ? 'stays' : 'stay'} up for the readers otherwise.`;
  if (!(await showConfirm(question, [line], 'Take down and delete', 'Only delete'))) return;
  for (const { id } of up) {
    const answer = await ask(unpublishZone, { id });
    if (!answer.ok) sayFailed('Unpublish', answer, 'unpublish failed');
  }
}
