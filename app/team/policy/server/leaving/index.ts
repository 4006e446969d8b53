import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { purgeHold } from '#team/sync/server/door.ts';
import { offboardCheck, offboardRelease, offboardStatus } from '../../shared/leaving.ts';
import type { Reason } from '../../shared/policy.ts';
import { installErase, offboard } from '../door.ts';
import { complianceRoute } from './compliance.ts';
import { erasedGate, makeErase } from './erase.ts';
import { makeOffboard, type OffboardKeeper } from './offboard.ts';

export const _offboard: Service<OffboardKeeper> = service('the keeper of offboarding');

export const offboardReasons = (app: App): Reason[] => app.use(_offboard).reasons();
/** Whoever looks at the lock screen is told what holds now. */
export const askAgain = (app: App): Promise<void> => app.use(_offboard).refresh('lock screen');

/** What ends on a computer: the seat in its organization, and then, where that asks for it, everything that the app keeps. */
export const leaving: Required<Pick<ServerFeature, 'services' | 'hooks' | 'routes' | 'start'>> = {
  services: [
    provide(installErase, makeErase),
    provide(_offboard, makeOffboard),
    provide(offboard, (app) => app.use(_offboard)),
    provide(purgeHold, (app) => app.use(_offboard)),
  ],
  hooks: [erasedGate],
  routes: [
    answer(offboardStatus, {}, (_, app) => app.use(_offboard).state()),
    answer(offboardCheck, {}, (_, app) => app.use(_offboard).check('asked')),
    answer(offboardRelease, { installId: z.string() }, async ({ installId }, app) => {
      const done = await app.use(_offboard).release(installId);
      return done.ok ? done : refuse(502, done.error);
    }),
    complianceRoute,
  ],
  start(app) {
    // The check for lost computers carries the same question. A backup can't be made while the App Lock is engaged.
    app.config.whenOpen(
      () => app.loadConfig().offboard && app.after('the seat in the organization', 1000, () => app.use(_offboard).check('unlocked')),
    );
  },
};
