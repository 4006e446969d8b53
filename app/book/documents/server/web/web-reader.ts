import { lookup } from 'node:dns/promises';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { _feedUrlOk, isPublicAddress } from '#core/server/outbound/address.ts';
import { bodyUpTo, decodePage } from '#core/server/outbound/body-up-to.ts';
import { inThread } from '#core/server/thread.ts';
import { isAway, isUnreached, reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Unread } from '../../shared/web-resources.ts';
import { lastSegment, type PageText } from './read-page.ts';
import { robotsAllows, robotsRules, type RobotsRule } from './robots.ts';

const TIMEOUT_MS = 15_000;
const MAX_BYTES = 3 * 1024 ** 2;
const MIN_TEXT = 120;
const mostRequests = 6;
const robotsKeptMs = 10 * 60_000;
const accept = 'text/html,application/xhtml+xml,text/plain;q=0.8,*/*;q=0.1';

const notOpen =
  'This may be the sign-in page of the network, and not the site’s: nothing else comes through. Open any web page in your browser, sign in if it asks you to, then try again.';

/** An address as people paste it, made whole and without its fragment; empty when it is none. */
export function normUrl(text: string): string {
  const given = text.trim().slice(0, 2000);
  const url = URL.parse(/^[a-z][a-z\d+.-]*:(?!\d+(\/|$))/i.test(given) ? given : `https://${given}`);
  if (!url?.hostname || !/^https?:$/.test(url.protocol) || url.username || url.password) return '';
  url.hash = '';
  return url.href;
}

export interface Page extends PageText {
  /** Where it was found in the end. */
  url: string;
  links: { url: string; title: string }[];
}

/** Reads public pages as a well-behaved program does. */
export interface WebReader {
  page(url: string): Promise<Page | Unread>;
  /** Whether the site's robots rules let programs read the page. */
  allows(url: string): Promise<boolean>;
}
export const webReader: Service<WebReader> = service('the reader of web pages');

/** What a test puts in the place of the network's own rules. */
export interface Reach {
  /** Throws a sentence for an address that must not be asked. */
  guard(url: URL): Promise<void>;
  outside: boolean;
  /** Whether pages come from their sites, and not from a network that answers for all of them until one has signed in. */
  isOpen(app: App): Promise<boolean>;
}

/** Says in words what the way out would refuse anyway. */
export async function guard(url: URL): Promise<void> {
  if (!_feedUrlOk(url.href)) throw new Error('That address is on this computer or a private network. zovira only reads public web pages.');
  const found = await lookup(url.hostname.replace(/^\[|\]$/g, ''), { all: true }).catch(() => undefined);
  if (!found) throw new Error(`No site answers at ${url.hostname}.`);
  if (!found.length || !found.every(({ address }) => isPublicAddress(address)))
    throw new Error('That address leads to a private network. zovira only reads public web pages.');
}

/** The service's certificate shows that it is the one which answers. What it says doesn't matter, nor that it is not set up. */
export async function isOpen(app: App): Promise<boolean> {
  const service = address(app.loadConfig(), 'transportProxyUrl');
  if (!service) return true;
  const sent = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"op":"ping"}' };
  return app.fetch('Make sure that this network lets you through', service, { ...sent, signal: AbortSignal.timeout(TIMEOUT_MS) }).then(
    async (answer) => {
      await answer.body?.cancel();
      return true;
    },
    (error: unknown) => isAway(error) || !isUnreached(error),
  );
}

function usualReach(): Reach {
  const allowLocal = process.env['ZOVIRA_WEBRES_LOCAL'] === '1';
  return allowLocal ? { guard: async () => {}, outside: false, isOpen: async () => true } : { guard, outside: true, isOpen };
}

function whyNot(status: number): string {
  if (status === 401 || status === 403) return `The site refused (${status}): the page needs a sign-in or does not allow programs.`;
  return status === 404 || status === 410 ? `There is no page at that address (${status}).` : `The site answered ${status}.`;
}

interface Got {
  status: number;
  type: string;
  body: string;
  url: URL;
}

async function textOf({ type, body, url }: Got): Promise<Omit<Page, 'url'>> {
  if (type ? /html/i.test(type) : /<html|<body|<!doctype/i.test(body.slice(0, 2000)))
    return inThread(new URL('./page-thread.ts', import.meta.url), { html: body, url: url.href }, { seconds: 20, heapMb: 512 });
  if (!/^text\/(plain|markdown)/i.test(type))
    throw new Error(
      `That address is a file (${type.split(';')[0]?.trim() || 'unknown type'}), not a page. Download it and add it as a file.`,
    );
  return { title: (/^# +(.+)/m.exec(body)?.[1]?.trim() || lastSegment(url)).slice(0, 140), text: body.trim(), links: [] };
}

export function makeWebReader(app: App, reach: Reach = usualReach()): WebReader {
  const robots = new Map<string, { at: number; rules: Promise<RobotsRule[]> }>();

  async function httpGet(address: string): Promise<Got> {
    let url = new URL(address);
    for (let asked = 0; asked < mostRequests; asked += 1) {
      if (!/^https?:$/.test(url.protocol)) throw new Error('Only web addresses (http, https) can be read.');
      await reach.guard(url);
      const signal = AbortSignal.timeout(TIMEOUT_MS);
      try {
        const answer = await app.fetch('Reading a web page that you want on file', url, {
          outside: reach.outside,
          redirect: 'manual',
          headers: { accept },
          signal,
        });
        const [type, location] = [answer.headers.get('content-type') ?? '', answer.headers.get('location')];
        if (!location || answer.status < 300 || answer.status > 399)
          return { status: answer.status, type, body: decodePage(await bodyUpTo(answer, MAX_BYTES), type), url };
        await answer.body?.cancel();
        url = new URL(location, url);
      } catch (error) {
        throw signal.aborted ? new Error(`The site took longer than ${TIMEOUT_MS / 1000} seconds to answer.`) : error;
      }
    }
    throw new Error('The address redirects too many times.');
  }

  function rulesFor({ origin }: URL): Promise<RobotsRule[]> {
    for (const [known, { at }] of robots) if (app.now() - at >= robotsKeptMs) robots.delete(known);
    const read = async (): Promise<RobotsRule[]> => {
      const got = await httpGet(`${origin}/robots.txt`).catch(() => undefined);
      return got?.status === 200 && !/html/i.test(got.type) ? robotsRules(got.body.slice(0, 100_000)) : [];
    };
    return (robots.get(origin) ?? robots.set(origin, { at: app.now(), rules: read() }).get(origin)!).rules;
  }

  async function allows(address: string): Promise<boolean> {
    const url = new URL(address);
    return robotsAllows(await rulesFor(url), url.pathname + url.search);
  }

  return {
    allows,
    async page(url) {
      try {
        if (!(await allows(url))) return { url, error: 'The site asks programs not to read this page (robots.txt).' };
        const got = await httpGet(url);
        if (got.status !== 200) return { url, error: whyNot(got.status) };
        const { title, text, links } = await textOf(got);
        if (text.length < MIN_TEXT) return { url, error: 'No readable text there. The page may be drawn by script, or need a sign-in.' };
        // Over https the site's certificate has shown that the page is its own.
        if (got.url.protocol === 'http:' && !(await reach.isOpen(app))) return { url, error: notOpen };
        return { url: normUrl(got.url.href), title: title || got.url.hostname, text, links };
      } catch (error) {
        return { url, error: reasonOf(error) };
      }
    },
  };
}
