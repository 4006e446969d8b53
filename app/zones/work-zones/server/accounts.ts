// Which accounts the pages can hold: by their teams, and by the deals that are open.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { deals } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { keptAccounts } from '#team/sync/server/door.ts';
import { personKey, type AccountBook } from '../shared/rules.ts';

type Member = { name?: string; email?: string; role?: string; title?: string };
export interface TeamPerson {
  email: string;
  name: string;
  title: string;
  /** The accounts whose team lists them. */
  cids: string[];
}
export interface AccountTeams extends AccountBook {
  /** By address. */
  people: ReadonlyMap<string, TeamPerson>;
}

/** Every address on an account team with its accounts, kept until a company changes. */
export const accountTeams: Service<() => Promise<AccountTeams>> = service('the account teams');

function membersOf(text: unknown): Member[] {
  try {
    return [JSON.parse(String(text)) as Member | null].flat().filter((one) => one !== null && typeof one === 'object');
  } catch {
    return [];
  }
}

export function makeAccountTeams({ store }: App): () => Promise<AccountTeams> {
  let kept: { version: number; book: Promise<AccountTeams> } | undefined;

  async function read(): Promise<AccountTeams> {
    const people = new Map<string, TeamPerson>();
    const names = new LargeMap<string>();
    const fields = ['accountTeam', 'companyName', 'name', 'title', 'label', 'teamSyncOff'] as const;
    await eachInSteps(await store.findLiteSoon('company', fields), ({ id, accountTeam, teamSyncOff, ...company }) => {
      names.set(id, displayName('company', company));
      // What the user keeps to themselves is on a page only where they put it there.
      if (teamSyncOff || !String(accountTeam ?? '').includes('@')) return;
      for (const { email, name = '', role = '', title = '' } of membersOf(accountTeam)) {
        const key = personKey(email);
        if (!key) continue;
        const person = people.get(key) ?? { email: key, name: '', title: '', cids: [] };
        people.set(key, person);
        person.name ||= name;
        person.title ||= title || (/^internal$/i.test(role) ? '' : role);
        // Each account comes once: were it there, it would be the last.
        if (person.cids.at(-1) !== id) person.cids.push(id);
      }
    });
    return { people, withMember: (email) => people.get(email)?.cids ?? [], nameOf: (cid) => names.get(cid) };
  }

  return async () => {
    const version = store.tableVersion('company');
    if (kept?.version !== version) kept = { version, book: read() };
    const asked = kept;
    return asked.book.catch((error: unknown) => {
      if (kept === asked) kept = undefined;
      throw error;
    });
  };
}

/** Those of the accounts that are places of the user's own life. */
export async function ofOwnLife(app: App, cids: readonly string[]): Promise<string[]> {
  const sideOf = await app.use(wall)._wallSideMap();
  return cids.filter((cid) => sideOf(cid) === 'life');
}

/** Nobody is told that a place of the user's own life went on a page: none shows it. */
export async function refuseOwnLife(app: App, cid: string): Promise<void> {
  const [own] = await ofOwnLife(app, [cid]);
  const company = own && app.store.get('company', own);
  if (company) throw new Refusal(`${displayName('company', company)} belongs to your own life, which is on nobody’s page.`);
}

/** The accounts of the user's own open deals. */
export async function pipelineIds({ store, use }: Pick<App, 'store' | 'use'>): Promise<string[]> {
  const isOwn = await use(deals).ownDeals();
  const ids = new Set<string>();
  await eachInSteps(
    await store.findLiteSoon('opportunity', ['companyId', 'stage', 'owner', 'syncedFromInstall', '_pendingConfirm', 'teamSyncOff']),
    (deal) => {
      if (deal.companyId && !deal.teamSyncOff && !isUnderReview(deal) && isOpen({ stage: String(deal.stage ?? '') }) && isOwn(deal))
        ids.add(String(deal.companyId));
    },
  );
  const kept = await keptAccounts({ store });
  return [...ids].filter((id) => !kept.has(id));
}
