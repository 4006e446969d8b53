export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The private signing key of the user's weather and map service, in PEM, with the names that it is registered under. */
    weatherKitKey: string;
    weatherKitKeyId: string;
    weatherKitTeamId: string;
    weatherKitServiceId: string;
    /** A key of the same team for maps alone, where it is another one. */
    mapKitKey: string;
    mapKitKeyId: string;
    /** Apple's maps show in the app; until then no address leaves this computer. */
    appleMaps: boolean;
  }
}
