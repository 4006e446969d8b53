export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** What the web clipper sends to prove itself. */
    clipToken: string;
    /** The same for the item in the Services menu of macOS. */
    captureToken: string;
  }
}
