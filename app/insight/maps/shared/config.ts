export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The private signing key of the user's weather and map service, in PEM. */
    weatherKitKey: string;
  }
}
