declare module './config.ts' {
  interface ConfigKeys {
    /** This install among those of a team; made once. */
    installId: string;
    userName: string;
    /** An older name of `userName`. */
    callerName: string;
    userEmail: string;
  }
}
export {};
