/** The configuration's keys; each feature adds its own where it defines them. */
export interface ConfigKeys {}
export type Config = Partial<ConfigKeys>;

/** Stands in the page's copy for a credential that is set, and comes back for one that the user did not retype. */
export const credentialMask = '••••••••••';

/** What a window may send of a value: null in the place of a text clears a credential. */
export type Clearable<Value> = Value extends string
  ? Value | null
  : Value extends readonly (infer Item)[]
    ? Clearable<Item>[]
    : Value extends object
      ? { [Key in keyof Value]: Clearable<Value[Key]> }
      : Value;
export type ConfigChange = Clearable<Config>;
