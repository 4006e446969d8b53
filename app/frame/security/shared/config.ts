export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Set by the erase of a lost computer. */
    wiped: unknown;
    /** Lets a script push data in: 48 hexadecimal digits. */
    ingestToken: string;
    /** The private key of the organization's backups. */
    vaultKey: string;
    /** The organization's sign-in and device rules, as last read. */
    orgSec: { sso?: { clientSecret?: string; [field: string]: unknown }; [field: string]: unknown };
  }
}
