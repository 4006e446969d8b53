import type { Backend } from './storage.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The folder of this install's files. */
    scriptDir: string;
    /** The form of the folder `storagePath`; the live store is SQLite whatever this says. */
    storageType: Backend;
    storagePath: string;
    /** The user's photo, as a data address of a few kilobytes. */
    avatar: string;
    userTitle: string;
    userPhone: string;
    /** The address that message files name as their sender, and the program that opens them. */
    fromEmail: string;
    preferredMailApp: string;
    companyUrl: string;
    companyDescription: string;
    /** Of long runs: how many requests at once, how many further tries, and the pause between two in milliseconds. */
    concurrency: number;
    retries: number;
    delay: number;
  }
}
