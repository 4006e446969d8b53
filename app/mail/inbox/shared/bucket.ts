/** The mail of one account, person or folder, as a row of the inbox. */
export interface InboxBucket {
  key: string;
  /** Empty without an account. Among people it is the contact's id. */
  companyId: string;
  name: string;
  url?: string;
  partner?: boolean;
  etype?: string;
  /** The id of the company's inbox group; empty for none. */
  group?: string;
  placeKind?: string;
  hasLogo?: boolean;
  inCount: number;
  outCount: number;
  total: number;
  unread: number;
  lastAt: string;
  lastInAt: string;
  leadId?: string;
  leadName?: string;
  /** How its newest message begins. */
  preview?: string;
}

/** The bucket of the mail that is filed under no company. */
export const unmatchedKey = '__unmatched__';
/** In place of a bucket's key: all mail, for the flat list. */
export const allMailKey = '__all__';
/** In place of a folder's id: the flagged messages. */
export const flaggedFolder = '__flagged__';
export const folderKey = (id: string): string => `folder:${id}`;

/** Whether a key names a record, and neither a special bucket, an address nor a folder. */
export function isAccountKey(key: string | undefined): key is string {
  return Boolean(key) && !/^(?:__|em:|folder:)/.test(key ?? '');
}
