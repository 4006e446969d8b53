// What becomes of the pages that colleagues publish together once one of them leaves the organization.
import type { Cloud, FormerMember } from '../cloud.ts';
import { leaveTo } from './owner.ts';
import { findRoom } from './room.ts';

/** Takes a person off the pages that those who stay publish too: what readers do there, and what it shows, is no business of theirs any more. */
export function leaveColleagues(person: FormerMember, cloud: Cloud): void {
  const active = "SELECT email FROM organization_members WHERE orgId = @orgId AND status = 'active'";
  // They may work at another computer as well.
  if (cloud.db.prepare(`${active} AND email = @email`).get(person)) return;
  // Who was only deactivated follows the pages of colleagues again once they are back.
  cloud.db
    .prepare(
      `DELETE FROM room_grants WHERE email = @email AND room IN (SELECT token FROM rooms WHERE owner IN (${active}))
        AND NOT EXISTS (SELECT 1 FROM organization_members WHERE orgId = @orgId AND email = @email)`,
    )
    .run(person);
  const pages = cloud.db
    .prepare(
      `SELECT room FROM room_parts WHERE owner = @email
        AND room IN (SELECT room FROM room_parts WHERE owner IN (${active}))`,
    )
    .pluck()
    .all(person) as string[];
  for (const token of pages) {
    const room = findRoom(cloud, token);
    if (room) leaveTo(cloud, { email: person.email, installId: '' }, room);
  }
}

/** Those who were deactivated before the service knew to do so. A lost computer's user may still carry on. */
export function leaveFormerPages(cloud: Cloud): void {
  const former = cloud.db
    .prepare<[], FormerMember>(
      `SELECT DISTINCT orgId, email FROM organization_members AS seat WHERE status = 'inactive'
        AND NOT EXISTS (SELECT 1 FROM organization_lost AS lost WHERE lost.orgId = seat.orgId AND lost.installId = seat.installId)`,
    )
    .all();
  cloud.db.transaction(() => former.forEach((person) => leaveColleagues(person, cloud)))();
}
