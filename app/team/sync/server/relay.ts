// The organization's streams at the relay, and whom each of their items is sealed to.
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _tsEncrypt } from '#team/organization/server/door.ts';
import { HubRefusal, shareKeys, transport } from '#team/sharing/server/door.ts';
import type { RecipientKey } from '#team/sharing/shared/transport.ts';
import type { TeamItem, TeamStream } from '../shared/streams.ts';
import { orgRecords, teammates, type Cycle, type OrgMember } from './door.ts';
import { recipientsFor, seal } from './seal.ts';
import { _rsCfg } from './view.ts';

const keysKeptMs = 10 * 60_000;
const askedAgainMs = 30_000;

export interface TeamRelay {
  push(stream: TeamStream, items: Omit<TeamItem, 'key' | 'installId'>[]): Promise<void>;
  /** What came after a place in the stream, a page at a time. */
  pull(stream: TeamStream, after: string): AsyncIterable<TeamItem[]>;
  ask<Answer extends object>(purpose: string, op: string, sent: object): Promise<Answer>;
  /** Seals for an audience, its author, the hub and their managers; nothing while one of them has no key yet. What is private is for the audience and its author alone. */
  sealFor(audience: 'org' | string[], content: object, isPrivate?: boolean): Promise<string | undefined>;
}
export const teamRelay: Service<TeamRelay> = service('the streams of the organization');

const isMember = (one: OrgMember | undefined): one is OrgMember => one !== undefined && one.status !== 'inactive';

export function makeTeamRelay(app: App): TeamRelay {
  const keys = new Map<string, { at: number; found: Promise<RecipientKey[]> }>();
  let renewedAt = -Infinity;

  /** Somebody who counts as gone may have joined since the members were last read. */
  async function membersWith(ids: readonly string[]): Promise<Record<string, OrgMember>> {
    const members = await app.use(teammates).members();
    if (ids.every((id) => isMember(members[id])) || Math.abs(app.now() - renewedAt) < askedAgainMs) return members;
    renewedAt = app.now();
    return app.use(teammates).members(true);
  }

  function readKeys(email: string): Promise<RecipientKey[]> {
    const found = app.use(shareKeys)._e2eFetchPubKeys(email);
    keys.set(email, { at: app.now(), found });
    // One that has none yet is asked for again at the next try.
    found.then(
      (some) => some.length || keys.delete(email),
      () => keys.delete(email),
    );
    return found;
  }
  async function keyOf(email: string, installId: string): Promise<RecipientKey | undefined> {
    const isTheirs = (key: RecipientKey): boolean => key.installId === installId;
    const known = keys.get(email);
    const age = known ? Math.abs(app.now() - known.at) : Infinity;
    const own = known && age < keysKeptMs ? (await known.found).find(isTheirs) : undefined;
    // Somebody may have a new computer since.
    return own ?? (age < askedAgainMs ? undefined : (await readKeys(email)).find(isTheirs));
  }

  async function ask<Answer extends object>(purpose: string, op: string, sent: object): Promise<Answer> {
    const { orgId } = app.use(_rsCfg)();
    return app.use(transport).ask<Answer>(purpose, op, { orgId, ...sent });
  }

  return {
    ask,
    async push(stream, items) {
      await ask('Send the team’s changes, sealed, to your organization', 'orgPush', { stream, items });
    },
    async *pull(stream, after) {
      let last = after;
      for (;;) {
        const { items } = await ask<{ items: TeamItem[] }>('Look for changes by your colleagues', 'orgPull', { stream, after: last });
        if (!items.length) return;
        yield items;
        last = items.at(-1)!.key;
      }
    },
    async sealFor(audience, content, isPrivate) {
      const { key, installId, hubInst, teams } = app.use(_rsCfg)();
      if (audience === 'org') return _tsEncrypt(content, key);
      const ids = recipientsFor(audience, isPrivate ? { author: installId } : { author: installId, hub: hubInst, teams }) ?? [];
      const members = await membersWith(ids);
      const recipients: RecipientKey[] = [];
      for (const id of ids) {
        const member = members[id];
        // Whoever left gets nothing more.
        if (!isMember(member)) continue;
        const own = await keyOf(member.email, id);
        if (!own) return undefined;
        recipients.push(own);
      }
      return recipients.length ? seal(content, recipients, installId) : undefined;
    },
  };
}

/** Runs one cycle at a time; a failure is its answer, and one that says this install is no member any more has its effect. */
export function oneAtATime<Done extends object>(
  app: App,
  name: string,
  work: () => Promise<Cycle<Done>>,
): () => Promise<Cycle<Done> & { busy?: boolean }> {
  let isRunning = false;
  return async () => {
    if (isRunning) return { ok: false, busy: true, error: 'a sync is under way already' };
    if (app.config.isLocked()) return { ok: false, skipped: 'the App Lock is engaged' };
    isRunning = true;
    try {
      return await work();
    } catch (error) {
      if (error instanceof HubRefusal && error.notMember) await app.use(orgRecords)._rsOnNotMember(name);
      return { ok: false, error: reasonOf(error) };
    } finally {
      isRunning = false;
    }
  };
}
