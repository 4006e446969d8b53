import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';

/** The data of a page's cards, on its way. */
export interface Loads {
  /** Starts the loaders of those sections that have not run. */
  start(types: Iterable<string>): void;
  /** The same, once no other runs any more. */
  startLater(types: readonly string[]): void;
  /** The sections whose loader has not ended. */
  pending: ReadonlySet<string>;
  /** Ends when the next of them has; never fails. */
  next(): Promise<void>;
  /** The context with what has arrived: of two cards that bring the same key the later one's value stands, whichever came first. */
  context(): CardContext;
  /** Whether a section brought what it shows and nobody else did, so that no other loader has a say in its card. */
  standsAlone(type: string): boolean;
}

/** `order` names all sections that may be started, as their cards follow one another. */
export function makeLoads(order: readonly string[], base: CardContext): Loads {
  const started = new Map<string, Promise<void>>();
  const pending = new Set<string>();
  const arrived = new Map<string, Partial<CardContext>>();

  async function load(type: string): Promise<void> {
    try {
      const found = await SECTION_REGISTRY[type]?.loadEntity?.(base);
      if (found && typeof found === 'object') arrived.set(type, found);
    } catch (error) {
      console.error(`[page] the card ${type} could not load:`, error);
    }
    pending.delete(type);
  }

  const hasLoader = (type: string): boolean => !started.has(type) && SECTION_REGISTRY[type]?.loadEntity !== undefined;
  function start(types: Iterable<string>): void {
    for (const type of types) {
      if (!hasLoader(type)) continue;
      pending.add(type);
      started.set(type, load(type));
    }
  }
  const running = (): Promise<void>[] => [...pending].flatMap((type) => started.get(type) ?? []);

  return {
    start,
    startLater: (types) => types.filter(hasLoader).forEach((type) => pending.add(type)),
    pending,
    async next() {
      if (!running().length) start(pending);
      if (pending.size) await Promise.race(running());
    },
    context: () => Object.assign({}, base, ...order.map((type) => arrived.get(type))) as CardContext,
    standsAlone(type) {
      const own = Object.keys(arrived.get(type) ?? {});
      return own.length > 0 && ![...arrived].some(([other, brought]) => other !== type && own.some((key) => key in brought));
    },
  };
}
