// How the computers of an organization's members meet its rules, for those who set them.
import { cloudPaths } from '#core/shared/addresses.ts';
import type { KnownSeat } from '#team/policy/shared/leaving.ts';
import { forInstalls, operation, type Endpoint } from '../cloud.ts';
import { devicesOf } from './devices.ts';
import { orgId } from './joining.ts';
import { deactivatedOf } from './leaving.ts';
import { seatsOf } from './sign-in.ts';
import { hubOrAdministrator } from './store.ts';
import { backupsOf, isCurrent } from './vault.ts';

const path = cloudPaths.organizationUrl;

export const compliance: Endpoint[] = [
  forInstalls(operation(path, 'orgCompliance'), { orgId }, (sent, cloud, caller) => {
    const standing = hubOrAdministrator(cloud, sent.orgId, caller);
    const { org } = standing;
    const devices = devicesOf(cloud, org.id);
    const backups = backupsOf(cloud, org.id);
    const { seats, hasProvider } = seatsOf(cloud, org);
    const known = seats.map(({ installId, name, seatEmail, at, validUntil, current }): KnownSeat => {
      const [said, backup] = [devices.get(installId), backups.get(installId)];
      return {
        installId,
        name,
        seatEmail,
        ...(hasProvider && { signin: { at, validUntil, current } }),
        ...(said && { device: said }),
        ...(org.policy.vault && { backup: { ...(backup && { at: backup.at }), current: isCurrent(cloud, org, backup) } }),
      };
    });
    return { ok: true, seats: known, deactivated: deactivatedOf(cloud, standing) };
  }),
];
