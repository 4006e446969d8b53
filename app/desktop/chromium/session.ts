import type { PageRequest, SessionRules, ShellWindow, WebSession } from '../platform.ts';
import { unheard, type Session } from './devtools.ts';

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

export function makeSession(id?: Promise<string>): ChromiumSession {
  const added: { origin: string; headersFor: (request: PageRequest) => Record<string, string> | undefined }[] = [];

  const headersFor = (address: string, request: PageRequest): Record<string, string> =>
    Object.assign({}, ...added.filter(({ origin }) => address.startsWith(`${origin}/`)).map((each) => each.headersFor(request)));

  const session: ChromiumSession = {
    id,
    rules: refuseAll,
    govern(rules) {
      session.rules = rules;
    },
    addHeaders: (origins, headers) => void added.push(...origins.map((origin) => ({ origin, headersFor: headers }))),
    gate(page, source) {
      page.on('Fetch.requestPaused', ({ requestId, request, resourceType, frameId }) => {
        const leaves = resourceType === 'Document' && frameId === source?.mainFrame;
        if (leaves && source && !session.rules.mayLoad(source.window, request.url)) {
          return unheard(page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }));
        }
        const frame = leaves ? undefined : source?.frameAddress(frameId);
        const who = { referrer: request.headers['Referer'] ?? '', ...(source && { page: source.window.address() }), ...(frame && { frame }) };
        const headers = withHeaders(request.headers, headersFor(request.url, who));
        unheard(page.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) }));
      });
      const patterns = [{ urlPattern: '*', resourceType: 'Document' as const }, ...added.map(({ origin }) => ({ urlPattern: `${origin}/*` }))];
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
