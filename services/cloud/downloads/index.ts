// Where mails and pages send people for the app: DOWNLOAD_MAC and DOWNLOAD_WINDOWS are the addresses of its installers.
import { z } from 'zod';
import { Reply } from '#core/server/reply.ts';
import { forAnyone, Refusal, type CloudService } from '../cloud.ts';

export const downloads: CloudService = {
  endpoints: [
    forAnyone({ method: 'GET', path: '/download/:system' }, { system: z.enum(['mac', 'windows']) }, ({ system }, { setting }) => {
      const location = setting(`DOWNLOAD_${system.toUpperCase()}`);
      if (!location) throw new Refusal(404, 'This installer is not offered here. Ask whoever invited you for it.');
      return new Reply(302, { location }, '');
    }),
  ],
};
