// Where mails and pages send people for the app: DOWNLOAD_MAC and DOWNLOAD_WINDOWS are the addresses of its installers.
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { forAnyone, type Cloud, type CloudService } from '../cloud.ts';

const systems = { mac: 'Mac', windows: 'Windows' };
type System = keyof typeof systems;
const installer = ({ setting }: Cloud, system: System): string | undefined => setting(`DOWNLOAD_${system.toUpperCase()}`);

function offered(cloud: Cloud): Reply {
  const kept = (Object.keys(systems) as System[]).filter((system) => installer(cloud, system));
  const links = kept.map((system) => `<a href="/download/${system}">Download for ${systems[system]}</a>`).join('');
  return plainPage(
    200,
    'Get zovira',
    kept.length ? 'It runs on your own computer.' : 'Ask whoever sent you here for the installer.',
    links,
  );
}

export const downloads: CloudService = {
  endpoints: [
    // Every zone's footer leads here.
    forAnyone({ method: 'GET', path: '/zones' }, {}, () =>
      plainPage(
        200,
        'A page like this for your own deals',
        'The page that you came from is made with zovira: documents, prices, a plan and questions in one place, kept up to date from the seller’s own computer.',
        '<a href="/download">Get zovira</a>',
      ),
    ),
    forAnyone({ method: 'GET', path: '/download' }, {}, (_, cloud) => offered(cloud)),
    forAnyone({ method: 'GET', path: '/download/:system' }, { system: z.enum(['mac', 'windows']) }, ({ system }, cloud) => {
      const location = installer(cloud, system);
      if (!location) return plainPage(404, 'This installer is not offered here', 'Ask whoever invited you for it.');
      return new Reply(302, { location }, '');
    }),
  ],
};
