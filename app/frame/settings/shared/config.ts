export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The folder of this install's files. */
    scriptDir: string;
    storageType: 'sqlite' | 'json';
    storagePath: string;
    /** The user's photo, as a data address of a few kilobytes. */
    avatar: string;
  }
}
