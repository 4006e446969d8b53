export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    aiProvider: string;
    aiModel: string;
    aiApiKey: string;
    /** The key of the user's own AI server. */
    aiCustomKey: string;
  }
}
