import type { Dispatcher } from 'undici';
import type { App } from '../app.ts';
import { isUnreached } from '../trouble.ts';

declare module '../feature.ts' {
  interface ServerFeature {
    /** The way that this computer's own settings name, such as a company's proxy; nothing where they name none. */
    detour?(app: App): Promise<Dispatcher | undefined>;
  }
}

/** Whether the request failed before anybody heard of it, so that it can take another way. */
function wasNotHeard(error: unknown): boolean {
  const { message = '' } = Object(Object(error).cause) as { message?: string };
  return isUnreached(error) || message.startsWith('Proxy response');
}

/** `fetch` by the way that worked last: directly, or by the detour. Only what nobody has heard of is sent by the other. */
export function makeDetouredFetch(app: App): (url: URL, init: RequestInit) => Promise<Response> {
  let goesAround = false;
  const findDetour = async (): Promise<Dispatcher | undefined> => app.gather('detour')[0]?.(app);

  return async (url, init) => {
    const directly = (): Promise<Response> => fetch(url, init);
    const by = (dispatcher: Dispatcher) => (): Promise<Response> => fetch(url, { ...init, dispatcher } as RequestInit);
    const known = goesAround ? await findDetour() : undefined;
    try {
      return await (known ? by(known) : directly)();
    } catch (error) {
      const detour = known ?? (await findDetour());
      if (!detour) throw error;
      // A firewall may let a request run out of time without a word; the next one tries the other way.
      const isLate = (error as Error).name === 'TimeoutError';
      if (isLate) goesAround = !known;
      if (isLate || init.signal?.aborted || init.body instanceof ReadableStream || !wasNotHeard(error)) throw error;
      const response = await (known ? directly : by(detour))().catch((second: unknown) => {
        throw wasNotHeard(second) ? error : second;
      });
      goesAround = !known;
      return response;
    }
  };
}
