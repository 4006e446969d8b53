import { route, type Route } from './route.ts';

export type Purpose = 'private' | 'ai' | 'share' | 'email' | 'mail' | 'integration' | 'research' | 'other';

/** One request that left this computer. */
export interface EgressEntry {
  /** When the answer came or the request failed. */
  at: string;
  host: string;
  /** Without the query, and without what looks like a key. */
  path?: string;
  method: string;
  /** The size of what was sent. */
  bytes: number;
  /** 0 when there was no answer. */
  status: number;
  error?: string;
  ms: number;
  why: string;
  cat: Purpose;
}

/** The newest first. */
export const outboundLog: Route<{ limit?: number }, { ok: true; entries: EgressEntry[] }> = route('GET', '/api/outbound');

declare module './config.ts' {
  interface ConfigKeys {
    /** The user's own AI server. */
    aiCustomUrl: string;
  }
}
