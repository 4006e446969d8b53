/** What a reader wrote on a page is filed on the account, under their name. */
declare module '#book/notes/shared/note.ts' {
  interface Note {
    readerName?: string;
  }
}
declare module '#book/notes/shared/activity.ts' {
  interface Activity {
    readerName?: string;
    /** Whom they talked to. */
    talkedTo?: string;
  }
}
export {};
