import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { recordPages } from '#book/record-page/server/door.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import type { Pack } from '../shared/pack.ts';
import { packs } from './door.ts';

const keyOf = (name: unknown): string =>
  String(name ?? '')
    .trim()
    .toLowerCase();

const givenKey = (packId: string, name: unknown): string => `${packId}:${keyOf(name)}`;

/** Adds the pack's prompts to the library; one whose name is there keeps its words. Gives the number added. */
export async function _packPromptsSeed(app: App, { id, prompts }: Pack): Promise<number> {
  if (!Array.isArray(prompts) || !prompts.length) return 0;
  const library = app.loadConfig().aiPersona?.promptLibrary ?? [];
  const taken = new Set(library.map(({ name }) => keyOf(name)).filter(Boolean));
  const added = prompts.flatMap(({ name, prompt = '', showOnContact, webSearch }): SavedPrompt[] => {
    const key = keyOf(name);
    if (!key || taken.has(key)) return [];
    taken.add(key);
    return [{ name: name.trim(), prompt, showOnContact: showOnContact !== false, webSearch: webSearch === true, origin: `pack:${id}` }];
  });
  // One that was there before it was noted counts as given, too.
  const given = new Set(app.loadConfig().packPromptsGiven);
  const keys = prompts.map(({ name }) => givenKey(id, name));
  if (!added.length && keys.every((key) => given.has(key))) return 0;
  await app.saveConfig(({ aiPersona, packPromptsGiven = [] }) => ({
    aiPersona: { ...aiPersona, promptLibrary: [...(aiPersona?.promptLibrary ?? []), ...added] },
    packPromptsGiven: [...new Set([...packPromptsGiven, ...keys])],
  }));
  return added.length;
}

/**
 * Gives installs that have a pack from before it had prompts what it has now; once at each start. What the user took out or
 * renamed stays so.
 */
export async function _packPromptsTopUp(app: App): Promise<number> {
  const { VERTICAL_PACKS } = app.use(packs);
  const installed = new Set([...app.use(customTypes).all().values()].map(({ vertical }) => vertical));
  const given = new Set(app.loadConfig().packPromptsGiven);
  let added = 0;
  for (const id of installed) {
    const pack = id && VERTICAL_PACKS.get(id);
    const prompts = pack ? pack.prompts?.filter(({ name }) => !given.has(givenKey(pack.id, name))) : [];
    if (pack && prompts?.length) added += await _packPromptsSeed(app, { ...pack, prompts }).catch(() => 0);
  }
  if (added) app.log(`[vertical] ${added} prompt(s) added to the AI library from packs already installed`);
  return added;
}

/** Takes the pack's prompts out of the library; one that the user has worded anew stays. */
async function dropPrompts(app: App, { id, prompts = [] }: Pack): Promise<void> {
  const isShipped = ({ name, prompt, origin }: SavedPrompt): boolean =>
    origin === `pack:${id}` && prompts.some((one) => keyOf(one.name) === keyOf(name) && one.prompt === prompt);
  if (!app.loadConfig().aiPersona?.promptLibrary?.some(isShipped)) return;
  await app.saveConfig(({ aiPersona }) => ({
    aiPersona: { ...aiPersona, promptLibrary: aiPersona?.promptLibrary?.filter((one) => !isShipped(one)) ?? [] },
  }));
}

/** The line of work that was chosen at the first start is the user's no more; nobody is asked for another. */
async function dropChoice(app: App, packId: string): Promise<void> {
  if (app.loadConfig().setupPackChosen === packId) await app.saveConfig({ setupPackChosen: '', setupPackSkipped: true });
}

/** With the last of its types, a pack's prompts and words go, and the pages that it gave to the records of the app. */
export async function followRemoved(app: App, { table, record, previous }: Write): Promise<void> {
  if (table !== 'entity_def' || !previous?.['types']) return;
  const packsOf = (row: AnyRecord): Set<string | undefined> =>
    new Set(Object.values((row['types'] ?? {}) as { [type: string]: TypeDefinition }).map(({ vertical }) => vertical));
  const left = packsOf(record);
  for (const id of packsOf(previous)) {
    const pack = id && !left.has(id) && app.use(packs).getPack(id);
    if (!pack) continue;
    await dropChoice(app, pack.id);
    for (const [type, page] of Object.entries(pack.addedPages ?? {})) await app.use(recordPages).dropPage(type, page);
    await dropPrompts(app, pack);
  }
}
