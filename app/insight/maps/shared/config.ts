export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The private signing key of the user's weather and map service, in PEM, with the names that it is registered under. */
    weatherKitKey: string;
    weatherKitKeyId: string;
    weatherKitTeamId: string;
    weatherKitServiceId: string;
  }
}
