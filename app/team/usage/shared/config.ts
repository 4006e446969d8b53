/** A person whose AI use is counted with keys of their own. */
export interface UsageUser {
  name: string;
  openaiKey?: string;
  anthropicKey?: string;
  googleKey?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    usageUsers: UsageUser[];
  }
}
