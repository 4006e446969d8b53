import '#core/shared/self.ts';
import '#team/sharing/shared/config.ts';
import type { App } from '#core/server/app.ts';
import { address, noAddress } from '#core/shared/addresses.ts';
import type { OrgStanding } from '#team/organization/shared/organization.ts';

export type { OrgMember } from '#team/organization/shared/organization.ts';

type Asking = Pick<App, 'loadConfig' | 'fetch'>;

export interface OrgAnswer extends OrgStanding {
  ok?: boolean;
  error?: string;
  /** The status of the service's answer. */
  _status: number;
}

/** Asks the organization service as this install; `purpose` tells the user why. Throws when it can't be reached. */
export async function _orgFnCall<Answer extends object = object>(
  app: Asking,
  purpose: string,
  op: string,
  args: object,
): Promise<OrgAnswer & Partial<Answer>> {
  const config = app.loadConfig();
  const url = address(config, 'organizationUrl');
  if (!url) throw new Error(noAddress('organizationUrl'));
  const { userEmail = '', installId, appToken, userName } = config;
  const body = JSON.stringify({ op, email: userEmail.toLowerCase(), installId, token: appToken, name: userName, ...args });
  const asked = await app.fetch(purpose, url, { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  const said = await asked.json().catch(() => null);
  const answer = said && typeof said === 'object' ? said : { ok: false, error: `orgOps ${asked.status}` };
  return Object.assign(answer, { _status: asked.status });
}

/** The service said no; the message is its sentence. */
export class OrgRefusal extends Error {
  readonly status: number;
  constructor({ error, _status }: OrgAnswer) {
    super(error || `The organization service answered ${_status}.`);
    this.status = _status;
  }
}

/** The same, but a refusal is thrown as an `OrgRefusal`. */
export async function _tsCallOrgOp<Answer extends object = object>(
  app: Asking,
  purpose: string,
  { op, ...args }: { op: string } & Record<string, unknown>,
): Promise<OrgAnswer & Answer> {
  const answer = await _orgFnCall<Answer>(app, purpose, op, args);
  if (!answer.ok) throw new OrgRefusal(answer);
  return answer as OrgAnswer & Answer;
}
