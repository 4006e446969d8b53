import type { BaseRecord } from '#core/shared/records.ts';

/** Someone who came forward and is no contact yet; registrations for events are leads too. */
export interface Lead extends BaseRecord {
  name?: string;
  firstName?: string;
  lastName?: string;
  email?: string;
  phone?: string;
  jobTitle?: string;
  title?: string;
  source?: string;
  company?: string;
  companyId?: string;
  status?: string;
  /** They asked for no more mail. */
  unsubscribed?: boolean;
  notes?: string;
  leadScore?: number;
  leadLetter?: string;

  contactId?: string;
  converted?: boolean;
  convertedAt?: string;

  eventId?: string;
  eventRegId?: string;
  attended?: boolean;
  noShow?: boolean;
  walkIn?: boolean;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    lead: Lead;
  }
}

/** The fields a column list shows by default and a bulk update may change, in this order. */
export const leadFields: readonly (keyof Lead)[] = ['name', 'email', 'phone', 'source', 'company', 'companyId', 'status'];
