export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Opens the owner's calls; this install keeps it so that the owner types it once. */
    ownerSecret: string;
  }
}
