import type { PageRequest, SessionRules, ShellWindow, WebSession } from '../platform.ts';
import { unheard, type Browser, type Session } from './devtools.ts';

export interface ChromiumSession extends WebSession {
  /** The browser's own name for it; nothing for the app's session. */
  id: Promise<string> | undefined;
  rules: SessionRules;
  /** Holds the requests of a page, or of a worker, until the rules and headers have had their say. */
  gate(session: Session, source?: Source): void;
}

/** Who makes the requests of a conversation. */
export interface Source {
  window: ShellWindow;
  mainFrame: string;
  frameAddress(id: string): string | undefined;
}

const refuseAll: SessionRules = { open: () => undefined, mayLoad: () => false, permits: () => false, download: () => false };

/** The browser's names for what a page may ask of the system. */
const browserNames = {
  notifications: ['notifications'],
  'clipboard-read': ['clipboardReadWrite'],
  'clipboard-sanitized-write': ['clipboardSanitizedWrite'],
  media: ['audioCapture', 'videoCapture'],
  geolocation: ['geolocation'],
} as const;

export function makeSession(browser: Browser, id?: Promise<string>): ChromiumSession {
  const added: { origin: string; headersFor: (request: PageRequest) => Record<string, string> | undefined }[] = [];

  const headersFor = (address: string, request: PageRequest): Record<string, string> =>
    Object.assign({}, ...added.filter(({ origin }) => address.startsWith(`${origin}/`)).map((each) => each.headersFor(request)));

  /** Settles what the pages of an origin may do, before the first of them loads: the browser would ask the user. */
  const settled = new Set<string>();
  const settle = async (address: string): Promise<void> => {
    const { origin } = new URL(address);
    if (settled.has(origin)) return;
    settled.add(origin);
    const permissions = Object.entries(browserNames).flatMap(([name, names]) => (session.rules.permits(name, address) ? names : []));
    const browserContextId = await id;
    await browser.send('Browser.grantPermissions', { origin, permissions, ...(browserContextId && { browserContextId }) });
  };

  const session: ChromiumSession = {
    id,
    rules: refuseAll,
    govern(rules) {
      session.rules = rules;
    },
    addHeaders: (origins, headers) => void added.push(...origins.map((origin) => ({ origin, headersFor: headers }))),
    gate(page, source) {
      page.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId }) => {
        const leaves = resourceType === 'Document' && frameId === source?.mainFrame;
        if (leaves && source && !session.rules.mayLoad(source.window, request.url)) {
          return unheard(page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }));
        }
        if (leaves) await settle(request.url).catch(() => {});
        const frame = leaves ? undefined : source?.frameAddress(frameId);
        const who = {
          referrer: request.headers['Referer'] ?? '',
          ...(source && { page: source.window.address() }),
          ...(frame && { frame }),
        };
        const headers = withHeaders(request.headers, headersFor(request.url, who));
        unheard(page.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) }));
      });
      const patterns = [
        { urlPattern: '*', resourceType: 'Document' as const },
        ...added.map(({ origin }) => ({ urlPattern: `${origin}/*` })),
      ];
      unheard(page.send('Fetch.enable', { patterns }));
    },
  };
  return session;
}

function withHeaders(sent: Record<string, string>, more: Record<string, string>): { name: string; value: string }[] | undefined {
  const replaced = new Set(Object.keys(more).map((name) => name.toLowerCase()));
  if (!replaced.size) return undefined;
  const kept = Object.entries(sent).filter(([name]) => !replaced.has(name.toLowerCase()));
  return [...kept, ...Object.entries(more)].map(([name, value]) => ({ name, value }));
}
