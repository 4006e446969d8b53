import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _imapParseMessage } from '../mime/parse-message.ts';
import { applyStates, type MailState } from '../sync/apply-states.ts';
import type { Intake } from '../sync/intake.ts';
import type { Places } from '../sync/place.ts';
import { askGraph, type GraphError } from './api.ts';
import { archiveGone, countInbox } from './archive-gone.ts';
import { nameOwnSend } from '../sync/own-send.ts';

interface Listed {
  id: string;
  isRead?: boolean;
  isDraft?: boolean;
  flag?: { flagStatus?: string };
  receivedDateTime?: string;
  lastModifiedDateTime?: string;
}
interface Page {
  value: Listed[];
  '@odata.nextLink'?: string;
}

const folders = { inbox: 'in', sentitems: 'out' } as const;
type Folder = keyof typeof folders;
const mostTries = 3;

export interface GraphMailbox {
  /** Brings in what is new in a connected Outlook, and what was read, flagged or filed away there; three questions when nothing is. */
  sync(account: string, intake: Intake, depth: number): Promise<void>;
}

export function makeGraphMailbox(app: App, places: Places): GraphMailbox {
  /** The last message is listed again and again, also when it was left out. */
  const seen = new Set<string>();
  const failures = new Map<string, number>();

  /** One that Microsoft can't give out, however often it is asked, must not hold up the others for ever. */
  function passOver(id: string, error: GraphError): undefined {
    const count = (failures.get(id) ?? 0) + 1;
    failures.set(id, count);
    if (!error.status || error.status < 500 || count < mostTries) throw error;
    app.log(`[sync] Outlook can't give out one message, which is left there: ${error.message}`);
    return undefined;
  }

  /** The changes that Outlook lists name nothing that left; the count of its inbox tells. */
  async function followInbox(account: string, wasRead: boolean, arrived: number): Promise<void> {
    const count = await countInbox(app);
    if (wasRead && places.held(account, 'graph:inbox') !== count - arrived) await archiveGone(app, account);
    places.hold(account, 'graph:inbox', count);
  }

  async function syncFolder(account: string, folder: Folder, intake: Intake, depth: number): Promise<void> {
    const readAt = app.now();
    const { mark, pending = [] } = places.read(account, `graph:${folder}`) ?? {};
    const changed = await list(app, folder, mark, depth);
    // What was left out earlier and is wanted now stands among the newest.
    const newest = mark && pending.length ? await list(app, folder, undefined, depth) : [];
    const listed = [...new Map([...newest, ...changed].map((message) => [message.id, message])).values()];
    const known = await idsByGraphId(app, listed);
    const stored = listed.filter(({ id }) => known.has(id)).map((message) => ({ id: known.get(message.id)!, ...stateOf(message) }));
    await applyStates(app, stored, readAt);
    const arrived = listed.filter(({ id, isDraft }) => !isDraft && !known.has(id) && (!seen.has(id) || pending.includes(id)));
    for (const message of arrived) {
      const { id } = message;
      const stranger = await takeMessage(app, account, folder, message, intake).catch((error: GraphError) => passOver(id, error));
      if (stranger) places.leaveOut(account, `graph:${folder}`, id, stranger);
      seen.add(id);
    }
    if (folder === 'inbox') await followInbox(account, mark !== undefined, arrived.length);
    // Only now: a connection that broke before has the rest listed again.
    const last = [mark ?? '', ...listed.map(({ lastModifiedDateTime = '' }) => lastModifiedDateTime)].sort().at(-1)!;
    places.write(account, `graph:${folder}`, { validity: '', next: 0, mark: last, pending: [] });
    places.done(account, `graph:${folder}`, pending);
  }
  return {
    async sync(account, intake, depth) {
      for (const folder of Object.keys(folders) as Folder[]) await syncFolder(account, folder, intake, depth);
    },
  };
}

function stateOf({ isRead, flag }: Listed): Omit<MailState, 'id'> {
  return { isUnread: isRead === false, isFlagged: flag?.flagStatus === 'flagged' };
}

/** The newest messages; later, what came or changed since. */
async function list(app: App, folder: Folder, mark: string | undefined, depth: number): Promise<Listed[]> {
  const path = `/mailFolders/${folder}/messages`;
  const query = new URLSearchParams({
    $select: 'id,isRead,isDraft,flag,receivedDateTime,lastModifiedDateTime',
    $top: String(Math.min(depth, 100)),
    ...(mark
      ? { $filter: `lastModifiedDateTime ge ${mark}`, $orderby: 'lastModifiedDateTime desc' }
      : { $orderby: 'receivedDateTime desc' }),
  });
  const listed: Listed[] = [];
  let search: string | undefined = `?${query}`;
  while (search && (mark || listed.length < depth)) {
    const page = (await (await askGraph(app, 'GET', path + search)).json()) as Page;
    listed.push(...page.value);
    // Only the query of the link counts: the token goes nowhere but to the address of the settings.
    search = URL.parse(page['@odata.nextLink'] ?? '')?.search;
  }
  return mark ? listed : listed.slice(0, depth);
}

async function idsByGraphId({ store }: App, listed: Listed[]): Promise<Map<string, string>> {
  const wanted = new Set(listed.map(({ id }) => id));
  const found = new Map<string, string>();
  await eachInSteps(wanted.size ? await store.findLiteSoon('email', ['graphId']) : [], ({ id, graphId }) => {
    if (wanted.has(String(graphId ?? ''))) found.set(String(graphId), id);
  });
  return found;
}

async function takeMessage(app: App, account: string, folder: Folder, listed: Listed, intake: Intake): ReturnType<Intake['take']> {
  const response = await askGraph(app, 'GET', `/messages/${encodeURIComponent(listed.id)}/$value`).catch(
    (error: Error & { status?: number }) => {
      // Moved or deleted since it was listed.
      if (error.status !== 404) throw error;
    },
  );
  if (!response) return undefined;
  const message = _imapParseMessage(Buffer.from(await response.arrayBuffer()));
  const receivedAt = new Date(Date.parse(listed.receivedDateTime ?? '') || app.now());
  if (folder === 'sentitems') await nameOwnSend(app, message, { graphId: listed.id }, receivedAt);
  return intake.take({ message, direction: folders[folder], account, handle: { graphId: listed.id }, ...stateOf(listed), receivedAt });
}
