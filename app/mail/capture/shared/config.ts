export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** What the web clipper sends to prove itself. */
    clipToken: string;
  }
}
