/** The configuration's keys; each feature adds its own where it defines them. */
export interface ConfigKeys {}
export type Config = Partial<ConfigKeys>;

/** Stands in the page's copy for a credential that is set, and comes back for one that the user did not retype. */
export const credentialMask = '••••••••••';
