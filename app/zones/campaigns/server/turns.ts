import { service, type Service } from '#core/server/feature.ts';
import type { InTurn } from '#zones/hub/server/door.ts';

/** What writes or sends the mails of one series does so in turn. The owner's own steps never wait. */
export const campaignTurns: Service<InTurn> = service('the turns of series');
/** Asks for a pass within seconds, or after a wait; several wishes are one pass. */
export const passSoon: Service<(waitMs?: number) => void> = service('an early pass over the series');
