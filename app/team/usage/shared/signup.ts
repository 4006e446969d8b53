export interface SignupProfile {
  name: string;
  company: string;
  phone: string;
  org: string;
}
/** Somebody who verified their address for an install, as the sharing service lists them to the owner. */
export interface Signup extends Partial<SignupProfile> {
  email: string;
  installId?: string;
  verifiedAt?: string;
  installIds?: string[];
  installSeen?: { [installId: string]: string };
}
