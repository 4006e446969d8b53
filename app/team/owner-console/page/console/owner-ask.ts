import { ask, fetchLate, noServer } from '#core/page/ask.ts';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import { keepOwnerSecret } from '../../shared/owner-routes.ts';

/** The secret as it was typed in this window. The server has its own copy, so there is none as a rule. */
let _OWNER_SEC_MEM = '';

export const _ownerGetSecret = (): string => _OWNER_SEC_MEM;

/** Resolves once the server has it too, and never fails: the next call shows whether it is right. */
export async function _ownerSetSecret(secret: string = ''): Promise<void> {
  _OWNER_SEC_MEM = secret;
  try {
    localStorage.removeItem('zovira_owner_secret');
  } catch {
    // An older version kept it there; where nothing can be read, there is none.
  }
  await ask(keepOwnerSecret, { secret });
}

export type Said<Answer> = Answer | (Refused & { status: number });

/** Asks as the owner. A refusal tells its status, for only some of them say that the secret is wrong. */
export async function ownerAsk<Sent, Answer>(
  route: Route<Sent, Answer>,
  sent: Sent,
  secret: string = _ownerGetSecret(),
): Promise<Said<Answer>> {
  const { path, body } = request(route, sent);
  const headers = { ...(secret && { 'x-owner-secret': secret }), ...(body !== undefined && { 'content-type': 'application/json' }) };
  try {
    const response = await fetchLate(path, { method: route.method, headers, ...(body !== undefined && { body }) });
    const answer = (await response.json()) as Answer | Refused;
    return 'error' in Object(answer) && !(answer as { ok?: boolean }).ok
      ? { ...(answer as Refused), status: response.status }
      : (answer as Answer);
  } catch {
    return { ok: false, error: noServer, status: 0 };
  }
}
/** Whether the secret was refused, not the request. */
export const isLockedOut = ({ status }: { status: number }): boolean => status === 401 || status === 403;
