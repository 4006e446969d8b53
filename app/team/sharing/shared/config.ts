export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The key pair that shares are sealed for, in PEM. */
    e2ePrivKey: string;
    e2ePubKey: string;
    /** Retired by a rotation; what was sealed for them before still opens. */
    e2ePrevKeys: { priv: string }[];
    /** Proves this install to the cloud services. */
    appToken: string;
    firebaseAuth: string;
    supabaseAnonKey: string;
  }
}
