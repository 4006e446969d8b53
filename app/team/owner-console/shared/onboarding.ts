/** The mails that everybody gets who verified an address, in their order: one at once, two later. */
export const onboardingMails = { welcome1: 'Welcome', familiar2: 'Getting familiar', working3: 'Working with it' } as const;
export type MailKey = keyof typeof onboardingMails;
export const mailKeys = Object.keys(onboardingMails) as MailKey[];

export interface OnboardingMail {
  subject: string;
  heroTitle: string;
  intro: string;
  cta: { label: string; url: string };
  blocks: { title: string; desc: string; url: string }[];
  /** After the welcome; the welcome itself has none. */
  delayDays?: number;
}
export type OnboardingMails = Record<MailKey, OnboardingMail>;

/** `paused` keeps the mails that are still to come; `restart` begins again with the welcome. */
export type DripAction = 'pause' | 'resume' | 'restart';

/** Somebody who verified an address, with every install that they did so on. */
export interface Verified {
  key: string;
  email: string;
  name: string;
  company: string;
  phone: string;
  org: string;
  /** The latest. */
  installId: string;
  installIds: string[];
  /** When each install last verified it. */
  installSeen: { [installId: string]: string };
  verifiedAt: string;
  isPaused?: boolean;
  /** The mails that went out. */
  mailed?: string[];
}
