import type { InboxBucket as Counted } from '#mail/mailbox/shared/inbox-lists.ts';

export { unmatchedKey } from '#mail/mailbox/shared/inbox-lists.ts';

/** The mail of one account, person or folder, as a row of the inbox. */
export interface InboxBucket extends Counted {
  /** How its newest message begins. */
  preview?: string;
}

/** In place of a bucket's key: all mail, for the flat list. */
export const allMailKey = '__all__';
/** In place of a folder's id: the flagged messages. */
export const flaggedFolder = '__flagged__';
export const folderKey = (id: string): string => `folder:${id}`;

/** Whether a bucket's key names an account, and no address, folder, lead, group or special bucket. */
export function isAccountKey(key: string | undefined): key is string {
  return Boolean(key) && !/^(?:__|(?:em|folder|lead|grp):)/.test(key ?? '');
}
