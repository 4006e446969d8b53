/** A sign-in's tokens, with the account they belong to. */
export interface SignIn {
  refreshToken?: string;
  accessToken?: string;
  /** Milliseconds since the epoch. */
  expiresAt?: number;
  clientId?: string;
  clientSecret?: string;
}
export interface GoogleSignIn extends SignIn {
  email?: string;
  connectedAt?: string;
  /** False when the connection is for mail alone. */
  calendar?: boolean;
  /** Set once Google has ended the connection. */
  lost?: { at: string; days: number | null; likelyTesting: boolean };
}
export interface MicrosoftSignIn extends SignIn {
  account?: string;
}

/** A further mailbox; one without a password is read but can't send. */
export interface ExtraInbox {
  id?: string;
  email: string;
  label?: string;
  provider?: string;
  appPassword?: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    emailDelivery: string;
    gmailAppPassword: string;
    extraInboxes: ExtraInbox[];
    /** The mailbox that system mail is sent from. */
    companyEmail: { email?: string; appPassword?: string };
    /** A Gmail client that the user registered, and its tokens. */
    gmail: { clientId?: string; clientSecret?: string; redirectUri?: string; refreshToken?: string; accessToken?: string; tokenExpiry?: string };
    googleClientId: string;
    googleClientSecret: string;
    googleOAuth: GoogleSignIn;
    outlookClientId: string;
    outlookClientSecret: string;
    outlookOAuth: MicrosoftSignIn;
    /** The address of `outlookOAuth`, for windows, which never see the tokens. */
    outlookAccount: string;
  }
}
