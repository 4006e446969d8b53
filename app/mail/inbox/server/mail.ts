/** Changing stored mail, whichever of the two tables holds it. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { findMail, type StoredMail } from '#mail/mailbox/server/door.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';

export const messageIds: z.ZodType<string[]> = z.array(z.string()).min(1);
export const noMail = (): Reply => refuse(404, 'This email is not there any more.');
export const noAccount = (): Reply => refuse(404, 'That company is not on file any more.');

/** A message of the app's own also comes back from its mailbox. Lists leave that copy out, but only it can be written back. */
async function copiesOf(store: Store, { table, mail }: StoredMail): Promise<string[]> {
  const bare = table === 'email_send' && mail.messageId?.replace(/[<>]/g, '').trim();
  const copies = bare ? await store.findAny('email', { messageId: [bare, `<${bare}>`] }) : [];
  return copies.map(({ id }) => id);
}

/** The fields to write, or nothing to leave a mail as it is. A field that is undefined goes. */
export type Change = (mail: AnyMail) => { [Field in keyof AnyMail]?: AnyMail[Field] | undefined } | undefined | false;

export interface Changed {
  /** How many of the ids name a mail. */
  found: number;
  /** How many of those were written. */
  updated: number;
}

/** Changes messages in steps, each with its copy from the mailbox; `written` is told of every record, as it was before. */
export async function changeMail(
  { store }: App,
  ids: readonly string[],
  change: Change,
  written?: (mail: AnyMail) => void,
): Promise<Changed> {
  const changed: Changed = { found: 0, updated: 0 };
  const write = async ({ table, mail }: StoredMail): Promise<boolean> => {
    const fields = change(mail);
    if (!fields) return false;
    await store.patch(table, mail.id, fields as Partial<AnyMail>);
    written?.(mail);
    return true;
  };
  for (const id of new Set(ids)) {
    await pause();
    const stored = findMail(store, id);
    if (!stored) continue;
    changed.found += 1;
    if (await write(stored)) changed.updated += 1;
    for (const copy of await copiesOf(store, stored)) {
      const mail = store.get('email', copy);
      if (mail) await write({ table: 'email', mail });
    }
  }
  return changed;
}
