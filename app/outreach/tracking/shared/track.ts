import type { BaseRecord } from '#core/shared/records.ts';

/** ISO text; rows from elsewhere may hold milliseconds or seconds. */
type Time = string | number | null;

export interface ClickedLink {
  url: string;
  count: number;
  firstAt: string;
  lastAt: string;
}

/** What the readers of one mail did with it, as the tracking service counts it. */
export interface Figures {
  openCount: number;
  firstOpenAt: Time;
  lastOpenAt: Time;
  clickCount: number;
  firstClickAt: Time;
  lastClickAt: Time;
  clickedLinks: ClickedLink[];
  /** The user agent of the latest open or click. */
  lastUa: string;
}

/** One tracked mail. Its id is the token that the mail's `email_send` row carries as `trackId`. */
export interface EmailTrack extends BaseRecord, Partial<Figures> {
  /** The install's tracking id at the time. */
  pid?: string;
  to?: string[];
  /** The first recipient, in lower case. */
  toKey?: string;
  subject?: string;
  via?: string;
  accountEmail?: string;
  sentAt?: string;
  contactId?: string;
  entityType?: string;
  entityId?: string;
  sequenceId?: string;
  sequenceName?: string;
  stepNum?: number | null;
  totalSteps?: number | null;
  viewerKind?: string;
  links?: string[];

  /** The clicks were a mail scanner's, and why that is thought. */
  clickSuspect?: boolean;
  clickSuspectWhy?: string;
  /** When a click on its unsubscribe link was acted on. */
  unsubscribedAt?: string;
  /** The engagement rules that have fired for it. */
  firedRules?: string[];
  /** What those rules did was undone: only a scanner had clicked. */
  takenBack?: boolean;
  /** What came back for it. The reason and the code are the other server's. */
  bounce?: { kind: string; at: string; reason?: string; code?: string };
  bounced?: boolean;
}

/** Written when an engagement rule fires, and listed on the automations page. */
export interface EngagementSignal extends BaseRecord {
  kind: 'open' | 'click' | 'reply';
  contactId?: string;
  entityType?: string;
  entityId?: string;
  who?: string;
  email?: string;
  subject?: string;
  ruleName?: string;
  dismissed?: boolean;
  dismissedAt?: string;
  /** `scanner` where it was taken back as a machine's doing. */
  dismissedWhy?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    email_track: EmailTrack;
    engagement_signal: EngagementSignal;
    /** How far the figures of a tracking service were fetched, or when a mailbox was first read. */
    tracking_mark: BaseRecord & { at: number };
  }
}

/** Of a contact or a company: whether and when a person there last opened and clicked a mail. */
export interface EngagementStamps {
  emailOpened?: boolean;
  emailClicked?: boolean;
  lastEmailOpenAt?: string;
  lastEmailClickAt?: string;
}
declare module '#book/contacts/shared/contact.ts' {
  interface Contact extends EngagementStamps {
    /** When an automatic reply said that they are no longer with their company. */
    leftCompanyAt?: string;
  }
}
declare module '#book/companies/shared/company.ts' {
  interface Company extends EngagementStamps {}
}
