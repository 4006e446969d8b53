import type { Config } from './config.ts';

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

/** What the user is called; empty until they said so. */
export function ownName({ userName, callerName }: Config): string {
  return (userName || callerName || '').trim();
}
