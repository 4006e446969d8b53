import type { App } from '#core/server/app.ts';
import { coreLayouts } from '#book/record-page/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { Bundled, Pack, PackSummary } from '../shared/pack.ts';
import type { LoadedPack, Packs } from './door.ts';
import { install } from './install.ts';
import { isSetUp, _vertPlan } from './plan.ts';

/** In which packs are offered; any other comes after them. */
const order = [
  'property_management',
  'real_estate',
  'sales',
  'lending',
  'contracting',
  'marketing',
  'insurance',
  'recruiting',
  'agency',
  'content_creators',
  'club',
];

/** Every line of work gathers people for something. */
export const LISTS_BUNDLE: Bundled = {
  type: 'list',
  label: 'Lists',
  icon: 'list',
  why: 'Gathers the people and companies of a mailing, an event or a call round.',
};

const listOf = <Item>(value: readonly Item[] | undefined): Item[] => (Array.isArray(value) ? [...(value as Item[])] : []);

/** What the settings may know of a pack: neither its example nor its wiring. */
export function packSummary(pack: Pack): PackSummary {
  const { id, label = '', icon = '', tagline = '', description = '', pageLayouts, dashboard, columns } = pack;
  return {
    id,
    label,
    icon,
    tagline,
    description,
    usesBuiltIn: listOf(pack.usesBuiltIn),
    bundled: listOf(pack.bundled).map(({ why = '', ...entry }) => ({ ...entry, why })),
    types: listOf(pack.types).map((type) => ({
      type: type.type,
      label: type.label,
      labelSingular: type.labelSingular,
      icon: type.icon ?? 'grid',
      description: type.description ?? '',
      fields: listOf(type.fields),
      links: listOf(type.relatedCards).map(({ targetType }) => targetType),
      designed: Boolean(type.cardLayout),
    })),
    hasSample: Boolean(pack.sample),
    presets: listOf(pack.presets).slice(0, 8),
    arranges: {
      pages: Object.keys(pageLayouts ?? {}).length,
      dashboard: Object.keys(dashboard ?? {}).length > 0,
      columns: Object.keys(columns ?? {}).length,
    },
  };
}

function assemble(app: App): Map<string, Pack> {
  const place = ({ id }: Pack): number => (order.includes(id) ? order.indexOf(id) : order.length);
  const brought = app.gather('verticalPacks').flat();
  const { overlayPack } = app.use(coreLayouts);
  return new Map(
    brought
      .toSorted((a, b) => place(a) - place(b))
      .map((pack) => {
        const whole = overlayPack(structuredClone(pack));
        const bundled = listOf(whole.bundled);
        if (!bundled.some(({ type }) => type === LISTS_BUNDLE.type)) bundled.push(LISTS_BUNDLE);
        return [whole.id, { ...whole, bundled }];
      }),
  );
}

export function makePacks(app: App): Packs & { loaded: Map<string, LoadedPack> } {
  const VERTICAL_PACKS = assemble(app);
  const overrides = new Map<string, Pack>();
  const getPack: Packs['getPack'] = (id) => overrides.get(String(id ?? '')) ?? VERTICAL_PACKS.get(String(id ?? ''));
  // A type that the maker has added since doesn't put a pack out of use.
  const isInstalled = (id: string): boolean =>
    [getPack(id), VERTICAL_PACKS.get(id)].some((pack) => pack !== undefined && isSetUp(_vertPlan(app, pack)));
  const installed = (): string[] => [...VERTICAL_PACKS.keys()].filter(isInstalled);
  /** A type that came with a colleague's records is not the user's line of work. */
  const gave = (id: string): boolean => {
    const registry = app.use(customTypes).all();
    const here = getPack(id)?.types?.flatMap(({ type }) => registry.get(type) ?? []);
    return here?.some(({ vertical, syncedType }) => vertical === id && !syncedType) ?? false;
  };
  const inUse = (): string[] => {
    const chosen = app.loadConfig().setupPackChosen;
    const others = [...VERTICAL_PACKS.keys()].filter((id) => id !== chosen && (gave(id) || isInstalled(id)));
    return [...(chosen ? [chosen] : []), ...others];
  };
  return {
    VERTICAL_PACKS,
    listPacks: () => [...VERTICAL_PACKS.values()].map(packSummary),
    getPack,
    setPackOverride(id, pack) {
      if (pack && typeof pack === 'object') overrides.set(String(id ?? ''), pack as Pack);
      else overrides.delete(String(id ?? ''));
    },
    _packsInstalledIds: installed,
    inUse,
    loaded: new Map(),
    install: (pack, choice) => install(app, pack, choice),
  };
}
