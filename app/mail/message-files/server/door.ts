import { service, type Service } from '#core/server/feature.ts';
import type { OsOpen } from '#core/server/platform/os-open.ts';

/** Opens a message file in the system's own mail program. */
export const mailProgram: Service<Pick<OsOpen, 'open'>> = service('the mail program');

export { templateMessage } from './templates.ts';
