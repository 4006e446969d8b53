export type TransportMode = 'firebase' | 'supabase' | 'sheet' | 'hub';

/** The keys that an address had when they were first used; `pub` and `installId` are the first of them. */
export interface PinnedKeys {
  pub: string;
  installId: string;
  at: string;
  /** The keys of its other computers and phones, by install. */
  others?: Record<string, string>;
}

export interface KeyChangeWarning {
  email: string;
  emailKey: string;
  newInstallId: string;
  at: string;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The key pair that shares are sealed for, in PEM. */
    e2ePrivKey: string;
    e2ePubKey: string;
    /** Retired by a rotation; what was sealed for them before still opens. */
    e2ePrevKeys: { priv: string }[];
    /** By address key. */
    e2ePinnedKeys: Record<string, PinnedKeys>;
    e2eKeyChangeWarnings: KeyChangeWarning[];
    /** Proves this install to the cloud services. */
    appToken: string;
    /** The services take it no more: the user has to verify their address again. */
    appTokenRefused: boolean;
    /** Empty for the built-in backend. */
    shareTransport: TransportMode | '';
    firebaseAuth: string;
    supabaseUrl: string;
    supabaseAnonKey: string;
    supabaseTable: string;
    shareSheetUrl: string;
    shareHubUrl: string;
    /** The install that registrations and usage reports are addressed to. */
    ownerReportId: string;
    /** Shares up to this time no longer light the signal. */
    lastSeenShareAt: string;
    /** They move while somebody uses the app. */
    statClicks: number;
    statMinutes: number;
  }
}
