import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _tsCallOrgOp } from '#team/sync/server/door.ts';
import { complianceMembers, type Deactivated, type KnownSeat, type MemberCompliance, type Met } from '../../shared/leaving.ts';

const day = (time: number): string => new Date(time).toLocaleDateString([], { dateStyle: 'medium' });

function signinOf({ at, validUntil, current }: NonNullable<KnownSeat['signin']>): Met {
  if (!at) return { ok: false, detail: 'Not signed in' };
  return { ok: current, detail: current ? `Until ${day(validUntil)}` : `Ran out ${day(validUntil)}` };
}

function complianceOf({ installId, name, seatEmail: email, signin, device, backup }: KnownSeat): MemberCompliance {
  return {
    installId,
    name,
    email,
    ...(signin && { signin: signinOf(signin) }),
    // A disk that can't be checked says nothing either way.
    ...(device &&
      device.disk !== 'unknown' && { disk: { ok: device.disk === 'on', detail: device.disk === 'on' ? 'Encrypted' : 'Not encrypted' } }),
    ...(device && { applock: { ok: device.appLock, detail: device.appLock ? 'Set' : 'No passphrase' } }),
    ...(backup && { backup: { ok: backup.current, detail: backup.at ? day(backup.at) : 'None yet' } }),
  };
}

async function read(app: App): Promise<{ ok: true; members: MemberCompliance[]; deactivated: Deactivated[] }> {
  const { seats, deactivated } = await _tsCallOrgOp<{ seats: KnownSeat[]; deactivated: Deactivated[] }>(
    app,
    'Read who meets the rules of your organization',
    {
      op: 'orgCompliance',
      orgId: app.loadConfig().orgSyncOrgId,
    },
  );
  return { ok: true, members: seats.map(complianceOf), deactivated };
}

export const complianceRoute: Answered = answer(complianceMembers, {}, (_, app) =>
  read(app).catch((error: unknown) => refuse(502, reasonOf(error))),
);
