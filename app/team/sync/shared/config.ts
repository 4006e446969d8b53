declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The organization this install belongs to. */
    claimedOrgId: string;
    /** An older name of `claimedOrgId`. */
    orgId: string;
  }
}
export {};
