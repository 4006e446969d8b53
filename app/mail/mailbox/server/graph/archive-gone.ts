import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { archiveAll } from '../sync/apply-states.ts';
import { askGraph, type GraphError } from './api.ts';

const fields = ['accountEmail', 'graphId', 'dir', 'inboxArchived', 'inboxHidden', 'inboxFolder'] as const;
const perPage = 1000;

export async function countInbox(app: App): Promise<number> {
  const folder = (await (await askGraph(app, 'GET', '/mailFolders/inbox?$select=totalItemCount')).json()) as { totalItemCount: number };
  return folder.totalItemCount;
}

/** Archives what Outlook’s inbox holds no more. */
export async function archiveGone(app: App, account: string): Promise<void> {
  const readAt = app.now();
  const there = await idsInInbox(app);
  const missing: { id: string; graphId: string }[] = [];
  await eachInSteps(
    await app.store.findLiteSoon('email', fields),
    ({ id, accountEmail, graphId, dir, inboxArchived, inboxHidden, inboxFolder }) => {
      const isListed = accountEmail === account.toLowerCase() && dir !== 'out' && !inboxArchived && !inboxHidden && !inboxFolder;
      if (isListed && graphId && !there.has(String(graphId))) missing.push({ id, graphId: String(graphId) });
    },
  );
  const gone: string[] = [];
  // A page that shifted while it was read may have left one out.
  for (const { id, graphId } of missing) if (!(await exists(app, graphId))) gone.push(id);
  await archiveAll(app, gone, readAt);
}

async function idsInInbox(app: App): Promise<Set<string>> {
  const ids = new Set<string>();
  let search: string | undefined = `?$select=id&$top=${perPage}`;
  while (search) {
    const page = (await (await askGraph(app, 'GET', `/mailFolders/inbox/messages${search}`)).json()) as {
      value: { id: string }[];
      '@odata.nextLink'?: string;
    };
    for (const { id } of page.value) ids.add(id);
    search = URL.parse(page['@odata.nextLink'] ?? '')?.search;
  }
  return ids;
}

/** A message that is moved gets another id, so one that still has its own is where it was. */
async function exists(app: App, graphId: string): Promise<boolean> {
  try {
    await askGraph(app, 'GET', `/messages/${encodeURIComponent(graphId)}?$select=id`);
    return true;
  } catch (error) {
    if ((error as GraphError).status === 404) return false;
    throw error;
  }
}
