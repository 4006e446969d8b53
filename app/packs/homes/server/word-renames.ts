import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { counted } from '#core/shared/counted.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { NavItem } from '#frame/navigation/shared/nav-item.ts';

type Rename = readonly [old: string, present: string];

/** Types that go by another word than the one that installs have stored. A label that the user wrote differently stays. */
const _WORD_RENAMES: readonly { type: string; plural: Rename; singular: Rename }[] = [
  { type: 'buyer_zone', plural: ['Buyer Zones', 'Rudi Zadus'], singular: ['Buyer Zone', 'Rudi Zadu'] },
];

function renamed(type: string, form: 'plural' | 'singular', label: string | undefined): string | undefined {
  return _WORD_RENAMES.find((row) => row.type === type && row[form][0] === label)?.[form][1] ?? label;
}
const differs = (a: unknown, b: unknown): boolean => JSON.stringify(a) !== JSON.stringify(b);

function inPresentWords(definition: TypeDefinition): TypeDefinition {
  const { type, label, labelSingular, relatedCards } = definition;
  return {
    ...definition,
    label: renamed(type, 'plural', label),
    labelSingular: renamed(type, 'singular', labelSingular),
    relatedCards: relatedCards?.map((card) => ({ ...card, label: renamed(card.targetType, 'plural', card.label) ?? card.label })),
  };
}

/** Gives the plurals that it renamed; nothing when it wrote nothing. */
async function renameTypes(app: App): Promise<string[] | undefined> {
  const stale = [...app.use(customTypes).all().values()].filter((definition) => differs(definition, inPresentWords(definition)));
  if (!stale.length) return undefined;
  await app.use(customTypes).change((types) => stale.forEach((definition) => types.set(definition.type, inPresentWords(definition))));
  return stale.flatMap(({ type, label }) =>
    renamed(type, 'plural', label) === label ? [] : `${label} -> ${renamed(type, 'plural', label)}`,
  );
}

async function renameMenus(app: App): Promise<string[] | undefined> {
  const { navItems, nav } = app.loadConfig() as Config & { nav?: { items?: NavItem[] } };
  const present = (items: NavItem[]): NavItem[] =>
    items.map((item) =>
      item.id.startsWith('custom:') ? { ...item, label: renamed(item.id.slice('custom:'.length), 'plural', item.label) } : item,
    );
  const change = {
    ...(navItems && differs(navItems, present(navItems)) && { navItems: present(navItems) }),
    ...(nav?.items && differs(nav.items, present(nav.items)) && { nav: { ...nav, items: present(nav.items) } }),
  };
  if (!Object.keys(change).length) return undefined;
  await app.saveConfig(change);
  return [];
}

export async function _hzWordsMigrate(app: App): Promise<void> {
  const written: string[][] = [];
  for (const rename of [renameTypes, renameMenus]) {
    const words = await rename(app).catch((error) => void app.log(`[words] not renamed: ${reasonOf(error)}`));
    if (words) written.push(words);
  }
  if (written.length) app.log(`[words] renamed ${written.flat().join(', ') || 'nav labels'} (${counted(written.length, 'store')})`);
}
