import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { _orgFnCall, type OrgAnswer } from '#team/sync/server/door.ts';
import '../shared/config.ts';

/** The organization this install joined, else the one whose key it holds; empty for none. */
export function organizationOf({ claimedOrgId, orgSyncOrgId, orgId }: Config): string {
  return (claimedOrgId || orgSyncOrgId || orgId || '').trim();
}

/** The service's answer, a refusal included; one that never came is a refusal of its own. */
export async function heard<Answer extends object>(
  app: App,
  purpose: string,
  op: string,
  args: object,
): Promise<OrgAnswer & Partial<Answer>> {
  try {
    return await _orgFnCall<Answer>(app, purpose, op, args);
  } catch (error) {
    throw new Refusal(`The organization service did not answer: ${reasonOf(error)}`);
  }
}

/** Asks the service for something; what it refuses is refused with its own sentence. */
export async function askService<Answer extends object = object>(
  app: App,
  purpose: string,
  op: string,
  args: object,
): Promise<OrgAnswer & Answer> {
  const answer = await heard<Answer>(app, purpose, op, args);
  if (!answer.ok) throw new Refusal(answer.error || `The organization service answered ${answer._status}.`, { _status: answer._status });
  return answer as OrgAnswer & Answer;
}

/** The same about the organization that this install is in. */
export function askOwn<Answer extends object = object>(
  app: App,
  purpose: string,
  op: string,
  args: object = {},
): Promise<OrgAnswer & Answer> {
  const orgId = organizationOf(app.loadConfig());
  if (!orgId) throw new Refusal('This computer is in no organization yet. Join one with its code, or make its key to found one.');
  return askService<Answer>(app, purpose, op, { orgId, ...args });
}
