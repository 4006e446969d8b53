/** The configuration's keys; each feature adds its own where it defines them. */
export interface ConfigKeys {}
export type Config = Partial<ConfigKeys>;
