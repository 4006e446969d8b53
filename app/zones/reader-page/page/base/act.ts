import { call, type element, type event, type value } from '#core/page/handlers.ts';
import type { Call } from '#core/page/html.ts';
import type * as handlers from '../handlers.ts';

export { element, event, value } from '#core/page/handlers.ts';

type Own = typeof handlers;
type Given<Type> =
  | Type
  | (string extends Type ? typeof value : never)
  | (Type extends Event ? typeof event : never)
  | (Type extends Element ? typeof element : never);
type Arguments<Handler> = Handler extends (...given: infer List) => unknown ? { [At in keyof List]: Given<List[At]> } : never;

/** `call` for this page, whose functions are not the app's. */
export function act<Name extends keyof Own>(name: Name, ...given: Arguments<Own[Name]>): Call {
  return (call as (name: string, ...given: unknown[]) => Call)(name, ...(given as unknown[]));
}
