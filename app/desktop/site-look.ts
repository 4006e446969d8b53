import type { PageFacts, SiteLook } from '#core/shared/shell.ts';
import { pageCode } from './page-code.ts';
import type { Asker, Platform, SessionRules } from './platform.ts';
import { messageOf } from './shell.ts';
import { _zvSiteLookBar, _zvSiteLookCollect } from './site-look-page.ts';

const useMark = '__ZV_SITE_LOOK_USE__';
const cancelMark = '__ZV_SITE_LOOK_CANCEL__';
const bar = pageCode(_zvSiteLookBar, useMark, cancelMark);

/** The site may be walked through, and nothing more. */
const visit: SessionRules = { open: () => undefined, mayLoad: () => true, permits: () => false, download: () => false };

/** Opens a site in a throw-away window that knows nothing of the app, and gives its look once the user takes it. */
export function takeSiteLook(platform: Platform, { window: parent, address: asker }: Asker, wanted: unknown): Promise<SiteLook> {
  const address = String(wanted);
  if (!/^https?:$/.test(URL.parse(address)?.protocol ?? '')) return refuse('That is not a web address.');
  if (!/^http:\/\/(localhost|127\.0\.0\.1):\d+\//.test(asker)) return refuse('Not asked from the app.');
  const session = platform.privateSession(`zv-sitelook-${Date.now()}`);
  session.govern(visit);
  const window = platform.open({ address, session, parent, width: 1240, height: 860, title: 'Match a website' });

  return new Promise((answer) => {
    const finish = (look: SiteLook): void => {
      answer(look);
      window.destroy();
    };
    const collect = async (): Promise<SiteLook> => {
      const raw = (await window.run(pageCode(_zvSiteLookCollect))) as PageFacts;
      return { ok: true, raw, url: (window.address() || address).slice(0, 600) };
    };
    window.events.on('turned', () => void window.run(bar).catch(() => {}));
    window.events.once('closed', () => finish({ ok: false, cancelled: true }));
    window.events.on('said', (text) => {
      if (text === cancelMark) finish({ ok: false, cancelled: true });
      if (text !== useMark) return;
      collect().then(finish, (error: unknown) =>
        finish({ ok: false, error: `The page could not be read: ${messageOf(error).slice(0, 160)}` }),
      );
    });
  });
}

async function refuse(error: string): Promise<SiteLook> {
  return { ok: false, error };
}
