import type { Config } from './config.ts';

declare module './config.ts' {
  interface ConfigKeys {
    /** This install among those of a team; made once. */
    installId: string;
    userName: string;
    /** An older name of `userName`. */
    callerName: string;
    /** What the user was called before: their earlier records name them so. */
    formerNames: string[];
    userEmail: string;
  }
}

/** What the user is called; empty until they said so. */
export function ownName({ userName, callerName }: Config): string {
  return (userName || callerName || '').trim();
}

/** All that the user has been called, the present name first. */
export function ownNames({ formerNames = [], ...config }: Config): string[] {
  return [...new Set([ownName(config), config.callerName?.trim() ?? '', ...formerNames])].filter(Boolean);
}
