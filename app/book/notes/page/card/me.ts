import { on } from '#core/page/handlers.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { ownNames } from '#core/shared/self.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';

let names: ReadonlySet<string> = new Set();
let address = '';

/** Learns by which names the user's own records are signed; gives their photo by each of their addresses. */
export async function learnMe(): Promise<{ [address: string]: string }> {
  const config = await on._zvCfgEnsure();
  names = new Set([...ownNames(config), config.userEmail].flatMap((name) => name?.trim().toLowerCase() || []));
  const { emails } = _ownMailIdentity(config);
  address = emails[0] ?? 'me';
  const { avatar } = config;
  return avatar ? Object.fromEntries([address, ...emails].map((one) => [one, avatar])) : {};
}

function isMine({ createdBy = '' }: Pick<BaseRecord, 'createdBy'>): boolean {
  return names.has(createdBy.trim().toLowerCase());
}

/** The user's address for what they made themselves. */
export function addressOfMaker(record: Pick<BaseRecord, 'createdBy'>): string {
  return isMine(record) ? address : '';
}

export function isTeammates(record: Pick<BaseRecord, 'createdBy'>): boolean {
  return Boolean(record.createdBy) && names.size > 0 && !isMine(record);
}
