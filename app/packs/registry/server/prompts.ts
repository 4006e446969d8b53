import type { App } from '#core/server/app.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { Pack } from '../shared/pack.ts';
import { packs } from './door.ts';

const keyOf = (name: unknown): string =>
  String(name ?? '')
    .trim()
    .toLowerCase();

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
  if (!added.length) return 0;
  await app.saveConfig(({ aiPersona }) => ({
    aiPersona: { ...aiPersona, promptLibrary: [...(aiPersona?.promptLibrary ?? []), ...added] },
  }));
  return added.length;
}

/** Gives installs that have a pack from before it had prompts what it has now; once at each start. */
export async function _packPromptsTopUp(app: App): Promise<number> {
  const { VERTICAL_PACKS } = app.use(packs);
  const installed = new Set([...app.use(customTypes).all().values()].map(({ vertical }) => vertical));
  let added = 0;
  for (const id of installed) {
    const pack = id && VERTICAL_PACKS.get(id);
    if (pack) added += await _packPromptsSeed(app, pack).catch(() => 0);
  }
  if (added) app.log(`[vertical] ${added} prompt(s) added to the AI library from packs already installed`);
  return added;
}
