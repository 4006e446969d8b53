export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The service account that publishes the user's websites. */
    siteHostingKey: Record<string, string>;
    /** Whether the Website page is in the menu; when absent, it is there for whoever has a site. */
    websitePack: boolean;
    /** The key with which forms on a website send their leads: `lf_` and 24 hex digits. */
    leadFormKey: string;
  }
}
