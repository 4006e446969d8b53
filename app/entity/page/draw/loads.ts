import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';

/** The data of a page's cards, on its way. */
export interface Loads {
  /** Ends when every loader has; never fails. */
  all: Promise<void>;
  /** The sections whose loader still runs. */
  pending: ReadonlySet<string>;
  /** The context with what has arrived: of two cards that bring the same key the later one's value stands, whichever came first. */
  context(): CardContext;
}

export function startLoads(types: readonly string[], base: CardContext): Loads {
  const pending = new Set<string>();
  const arrived = new Map<string, Partial<CardContext>>();
  const load = async (type: string): Promise<void> => {
    const loader = SECTION_REGISTRY[type]?.loadEntity;
    if (!loader) return;
    pending.add(type);
    try {
      const found = await loader(base);
      if (found && typeof found === 'object') arrived.set(type, found);
    } catch (error) {
      console.error(`[page] the card ${type} could not load:`, error);
    }
    pending.delete(type);
  };
  return {
    all: Promise.all(types.map(load)).then(() => {}),
    pending,
    context: () => Object.assign({}, base, ...types.map((type) => arrived.get(type))) as CardContext,
  };
}
