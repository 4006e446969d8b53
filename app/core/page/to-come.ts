import type { Handlers } from './handlers.ts';

/**
 * Functions and values that a feature calls on the page before the one that brings them is there. Once a feature offers
 * such a name, the compiler refuses it here: from then on it is called through `on`.
 */
export type ToCome<Names> = { [Name in keyof Names]?: Name extends keyof Handlers ? never : Names[Name] };
