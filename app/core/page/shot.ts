import type { Handlers } from './handlers.ts';

type CallOf<Name extends keyof Handlers> = Handlers[Name] extends (...given: infer Given) => unknown
  ? [name: Name, ...given: Given]
  : never;

/**
 * A screen that `npm run shots` takes pictures of, opened by its address or by calling a function of the page. Each
 * feature lists its own in `page/shots.ts`, as `shots`; the sample book behind them begins with `company-1`.
 */
export type Shot = {
  name: string;
  /** Taken in an install that works with this pack and its example. */
  pack?: string;
  /** The tab or button that is pressed once the screen stands. */
  press?: string;
} & ({ address: string } | { call: { [Name in keyof Handlers]: CallOf<Name> }[keyof Handlers] } | { record: [type: string, name: string] });
