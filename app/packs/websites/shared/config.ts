export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The service account that publishes the user's websites. */
    siteHostingKey: Record<string, string>;
  }
}
