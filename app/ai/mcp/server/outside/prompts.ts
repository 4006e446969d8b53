import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { callerMark } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import type { Route } from '#core/shared/route.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { customTypes } from '#book/records/server/door.ts';
import { outsideMark } from '../../shared/allow.ts';
import { asPrompts, isNamed, libraryList, packPromptList, save, savePrompt } from '../../shared/library.ts';
import type { PackPrompt, PromptToSave } from '../../shared/library.ts';
import type { PromptPack } from '../door.ts';

/** A pack can be chosen and not yet installed. */
const GUARD =
  'Call list_entity_types first. If a record type that this prompt names is not there, say so and stop; do not guess at another.';

/** The packs that this install works in: the one chosen at the first start, and those whose record types are all here. */
export function active(app: App): PromptPack[] {
  const known = app.gather('promptPacks').flatMap((packsOf) => packsOf(app));
  const { setupPackChosen } = app.loadConfig();
  const registeredTypes = app.use(customTypes).all();
  const installed = known.filter(
    ({ id, presets = [] }) => id !== setupPackChosen && presets.length && presets.every((type) => registeredTypes.has(type)),
  );
  return setupPackChosen ? [known.find(({ id }) => id === setupPackChosen) ?? { id: setupPackChosen }, ...installed] : installed;
}

function promptsOf({ id: pack, version, mcpPrompts, ownPrompts = [] }: PromptPack): PackPrompt[] {
  if (!mcpPrompts?.length)
    return ownPrompts.map((own) => ({ ...own, template: `${GUARD}\n\n${own.template}`, pack, from: 'PACK_PROMPTS' }));
  return mcpPrompts.flatMap(({ name, template, description = '', arguments: asked = [] }) => {
    return name && template ? [{ name, template, description, arguments: asked, pack, from: `pack v${version}` }] : [];
  });
}

function libraryOf({ aiPersona }: Config): SavedPrompt[] {
  return Array.isArray(aiPersona?.promptLibrary) ? aiPersona.promptLibrary : [];
}
const keep = (app: App, promptLibrary: SavedPrompt[]): Promise<Config> =>
  app.saveConfig(({ aiPersona }) => ({ aiPersona: { ...aiPersona, promptLibrary } }));

const [text, flag] = [z.string().optional(), z.boolean().optional()];
const changeLibrary = savePrompt as Route<PromptToSave & { remove?: boolean }, object>;

export const answerPrompts: Answered[] = [
  answer(packPromptList, {}, (_, app) => {
    const packs = active(app);
    return { ok: true, packs: packs.map(({ id }) => id), prompts: packs.flatMap(promptsOf) };
  }),
  answer(libraryList, {}, (_, app) => {
    const named = libraryOf(app.loadConfig()).filter(({ name }) => name);
    return {
      ok: true,
      prompts: asPrompts(named),
      library: named.map(({ name, origin = 'user', savedAt = null }) => ({ name, origin, savedAt })),
    };
  }),
  answer(
    changeLibrary,
    { name: text, prompt: text, show_on_record: flag, web_search: flag, replace: flag, remove: flag },
    async (sent, app) => {
      const before = libraryOf(app.loadConfig());
      if (sent.remove) {
        if (callerMark() === outsideMark) return refuse(403, 'remove a prompt in zovira');
        const left = before.filter((one) => one.origin !== 'claude' || !isNamed(sent.name ?? '')(one));
        if (left.length < before.length) await keep(app, left);
        return { ok: true, removed: before.length - left.length };
      }
      const outcome = save(before, sent, app.now());
      if (!outcome.ok) return refuse(400, outcome.error);
      const { library, ...saved } = outcome;
      await keep(app, library);
      return saved;
    },
  ),
];
