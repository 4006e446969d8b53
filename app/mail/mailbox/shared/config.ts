import type { GoogleLoss } from './google-lost.ts';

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
  /** It may read and send mail. */
  mail?: boolean;
  /** It may read the company's directory. */
  directory?: boolean;
  /** `sso` when it came with the company's sign-in. */
  via?: string;
  /** It filled the mailbox's address, which was empty. */
  setAddress?: boolean;
  /** Set once Google has ended the connection. */
  lost?: GoogleLoss | undefined;
}
export interface MicrosoftSignIn extends SignIn {
  account?: string;
  connectedAt?: string;
}

/** A further mailbox; one without a password is read but can't send. */
export interface ExtraInbox {
  id?: string;
  email: string;
  label?: string;
  provider?: string;
  appPassword?: string;
}

export interface InboxFolder {
  id: string;
  name: string;
  /** It mirrors a folder of the mailbox. */
  synced?: boolean;
  /** The name of that folder, where the user calls it otherwise here. */
  mirrors?: string;
}

/** Companies whose mail shows in a view of its own. */
export interface InboxGroup {
  id: string;
  name: string;
  kind?: string;
  createdAt?: string;
  /** `customer` on the group that the app made for customers. */
  auto?: string;
}

export interface MutedSender {
  /** In lower case. */
  email: string;
  mutedAt: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Their mail is hidden as it comes. */
    mutedSenders: MutedSender[];
    emailDelivery: string;
    /** `gmail`, `outlook`, or `custom` or `imap` for servers of the user's own. Empty where only the credentials are known. */
    emailProvider: string;
    /** `auto`, `gmail` or `smtp`, `outlook` or `graph`. */
    sendMethod: string;
    /** The primary mailbox: who mail is from. */
    gmailEmail: string;
    /** The account to sign in as where `gmailEmail` is an alias, which has no mailbox and no password of its own. */
    gmailLoginAs: string;
    gmailAppPassword: string;
    /** The servers of a `custom` provider, as typed. */
    imapHost: string;
    imapPort: string | number;
    smtpHost: string;
    smtpPort: string | number;
    /** Overrides every guess of the Sent folder's name. */
    imapSentFolder: string;
    /** Further addresses that the user sends from, between commas. */
    allowedSendFrom: string;

    inboxFolders: InboxFolder[];
    inboxGroups: InboxGroup[];
    /** The mailbox's own folders become inbox folders. */
    inboxSyncFolders: boolean;
    /** How many messages of a folder the first read takes, from 25 to 500. */
    inboxSyncDepth: number;
    /** Mail from people who are no contacts stays in the mailbox. */
    inboxContactsOnly: boolean;
    /** New senders' companies become accounts. */
    inboxAutoProvision: boolean;

    /** The user's business; the first that is set counts. */
    orgName: string;
    company: string;
    companyName: string;
    userCompany: string;
    orgDomain: string;
    /** Addresses and `__presync__`, each `work`, `life` or `both`. */
    modeAccounts: Record<string, string>;
    /** The mailboxes whose mail is on file, also of those that are connected no more. */
    mailboxesRead: string[];
    /** Why the last sync could not read a mailbox, by its address in lower case: what the settings and every inbox say of it. */
    mailTrouble: Record<string, string>;
    extraInboxes: ExtraInbox[];
    /** The mailbox that system mail is sent from. */
    companyEmail: { address?: string; appPassword?: string; fromName?: string };
    /** A Gmail client that the user registered, and its tokens. */
    gmail: {
      clientId?: string;
      clientSecret?: string;
      redirectUri?: string;
      refreshToken?: string;
      accessToken?: string;
      tokenExpiry?: string;
      /** The user let it read their calendar, too. */
      calendar?: boolean;
    };
    googleClientId: string;
    googleClientSecret: string;
    googleOAuth: GoogleSignIn;
    outlookClientId: string;
    outlookClientSecret: string;
    outlookTenant: string;
    outlookOAuth: MicrosoftSignIn;
    /** The address of `outlookOAuth`, for windows, which never see the tokens. */
    outlookAccount: string;
  }
}
