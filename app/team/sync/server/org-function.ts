import '#core/shared/self.ts';
import '#team/sharing/shared/config.ts';
import type { App } from '#core/server/app.ts';
import { address, noAddress } from '#core/shared/addresses.ts';

export interface OrgAnswer {
  ok?: boolean;
  error?: string;
  /** The status of the service's answer. */
  _status: number;
  org?: { members?: Record<string, OrgMember> };
}
export interface OrgMember {
  name?: string;
  email?: string;
  admin?: boolean;
  status?: string;
}

/** Asks the organization service as this install; `purpose` tells the user why. Throws when it can't be reached. */
export async function _orgFnCall(app: Pick<App, 'loadConfig' | 'fetch'>, purpose: string, op: string, args: object): Promise<OrgAnswer> {
  const config = app.loadConfig();
  const url = address(config, 'organizationUrl');
  if (!url) throw new Error(noAddress('organizationUrl'));
  const { userEmail = '', installId, appToken, userName } = config;
  const body = JSON.stringify({ op, email: userEmail.toLowerCase(), installId, token: appToken, name: userName, ...args });
  const asked = await app.fetch(purpose, url, { method: 'POST', headers: { 'content-type': 'application/json' }, body });
  const answer = await asked.json().catch(() => null);
  return answer && typeof answer === 'object'
    ? { ...answer, _status: asked.status }
    : { ok: false, error: `orgOps ${asked.status}`, _status: asked.status };
}
