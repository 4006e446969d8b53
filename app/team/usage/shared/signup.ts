import type { Config } from '#core/shared/config.ts';
import { ownName } from '#core/shared/self.ts';

export interface SignupProfile {
  name: string;
  company: string;
  phone: string;
  org: string;
}
/** What an install tells of its user, so that the mails to new sign-ups greet them by name. */
export function profileOf(config: Config): SignupProfile {
  const { companyName = '', userPhone = '', orgName, orgDomain } = config;
  return { name: ownName(config), company: companyName, phone: userPhone, org: orgName || orgDomain || '' };
}
/** Somebody who verified their address for an install, as the sharing service lists them to the owner. */
export interface Signup extends Partial<SignupProfile> {
  email: string;
  installId?: string;
  verifiedAt?: string;
  installIds?: string[];
  installSeen?: { [installId: string]: string };
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** A sign-up that had its lead, or was on file: a lead that the owner deletes does not come back. */
    settled_signup: BaseRecord;
  }
}
