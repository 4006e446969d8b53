import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The year of the release that answered last. */
    censusVintage?: number;
  }
}
/** Reads one area with a key that was typed; an empty one stands for the saved key. */
export const testCensusKey: Route<{ key: string }, { ok: true; year: number }> = route('POST', '/api/census/test');
