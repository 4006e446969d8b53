import { route, type Route } from '#core/shared/route.ts';

// Both take the file itself as the request's body.
/** Puts a file into the user's export folder. */
export const exportToFolder: Route<{ name: string }, { ok: true; path: string }> = route('POST', '/api/export/to-folder');
/** Sends a JSON snapshot to the user's own database in the cloud. */
export const exportToCloud: Route<{ name: string }, { ok: true }> = route('POST', '/api/export/to-cloud');

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    exportFolder: string;
    exportFirebase: boolean;
    exportFirebaseUrl: string;
  }
}
