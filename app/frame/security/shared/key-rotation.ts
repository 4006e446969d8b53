import { route, type Route } from '#core/shared/route.ts';

/** The keys that this install makes for itself and can replace without anybody else. */
export const ROTATABLE = ['share', 'track'] as const;
export type Rotatable = (typeof ROTATABLE)[number];

export interface Rotated {
  ok: true;
  key: Rotatable;
  /** SHA-256 of the new public or signing key, to tell it from the old one. */
  fingerprint: string;
  /** Set when the new key is in force here but the service that must know it could not be told. */
  untold?: string;
}
/** The organization's key is none of them: `/api/teamsync/key/mint` makes a new one. */
export const rotateKey: Route<{ key: string }, Rotated> = route('POST', '/api/security/rotate-key');
