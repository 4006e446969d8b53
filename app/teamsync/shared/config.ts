export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Seals what teammates' installs send each other. */
    orgSyncKey: string;
  }
}
