import { desktopCapturer, type Session, type WebContents } from 'electron';
import type { SessionRules, WebSession } from '../platform.ts';
import { windowOf } from './known.ts';

const rulesOf = new WeakMap<Session, SessionRules>();
const webOf = new WeakMap<WebSession, Session>();

/** The rules of a page's session; nothing while it has none. */
export function rulesFor(contents: WebContents): SessionRules | undefined {
  return rulesOf.get(contents.session);
}

export function electronSession(session: WebSession): Session | undefined {
  return webOf.get(session);
}

export function makeSession(web: Session): WebSession {
  // Electron allows whatever has no handler.
  web.setPermissionRequestHandler((_, permission, decide, { requestingUrl }) =>
    decide(rulesOf.get(web)?.permits(permission, requestingUrl) ?? false),
  );
  web.setPermissionCheckHandler((_, permission, origin) => rulesOf.get(web)?.permits(permission, origin) ?? false);
  // A page that records a call asks for the screen, since the sound of the other apps comes with it alone.
  web.setDisplayMediaRequestHandler(({ securityOrigin, audioRequested }, give) => {
    const refuse = (): void => give(null);
    if (!rulesOf.get(web)?.permits('display-capture', securityOrigin)) return refuse();
    desktopCapturer
      .getSources({ types: ['screen'], thumbnailSize: { width: 0, height: 0 } })
      .then(([video]) => (video ? give({ video, ...(audioRequested && { audio: 'loopback' }) }) : refuse()))
      .catch(refuse);
  });
  web.on('will-download', (event, _, contents) => {
    const window = contents && !contents.isDestroyed() ? windowOf(contents) : undefined;
    if (!rulesOf.get(web)?.download(window)) event.preventDefault();
  });
  const session: WebSession = {
    govern: (rules) => void rulesOf.set(web, rules),
    addHeaders(origins, headersFor) {
      web.webRequest.onBeforeSendHeaders({ urls: origins.map((origin) => `${origin}/*`) }, (details, send) => {
        const { webContents, frame, referrer, requestHeaders } = details;
        const page = webContents && !webContents.isDestroyed() ? { page: webContents.getURL() } : {};
        const added = headersFor({ referrer, ...page, ...(frame && { frame: frame.url }) });
        send({ requestHeaders: { ...requestHeaders, ...added } });
      });
    },
  };
  webOf.set(session, web);
  return session;
}
