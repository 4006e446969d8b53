import type { BaseRecord } from '#core/shared/records.ts';

/** What the user taught the inbox: where mail of an address or a domain goes. */
export interface EmailRule extends BaseRecord {
  /** `route` to an inbox group, `folderRoute` to an inbox folder, `partner`, or none for a domain's company. */
  kind?: string;
  /** `domain`, or an address. */
  match?: string;
  key?: string;
  groupId?: string;
  folderId?: string;
  domain?: string;
  companyId?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    email_rule: EmailRule;
  }
}
