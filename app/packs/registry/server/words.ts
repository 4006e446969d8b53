import type { App } from '#core/server/app.ts';
import type { PackWords } from '../shared/pack.ts';
import { packs } from './door.ts';

/** The packs that count: the one chosen at the first start, and those that are set up. */
export function packsInUse(app: App): string[] {
  const { setupPackChosen } = app.loadConfig();
  return [...new Set([setupPackChosen, ...app.use(packs)._packsInstalledIds()])].filter((id): id is string => Boolean(id));
}

export function wordsOf(app: App): PackWords {
  const ids = packsInUse(app);
  const inUse = ids.flatMap((id) => app.use(packs).getPack(id) ?? []);
  const skills = inUse.flatMap(({ id, prompts = [] }) =>
    prompts.map(({ name, prompt, showOnContact, webSearch }) => ({
      key: `${id}:${name}`,
      name,
      prompt,
      showOnContact: showOnContact !== false,
      webSearch: webSearch === true,
    })),
  );
  return {
    packs: ids,
    roles: [...new Set(inUse.flatMap(({ roles = [] }) => roles))],
    skills,
    clips: inUse.flatMap(({ clips = [] }) => clips),
    places: inUse.flatMap(({ places }) => places ?? []),
    hides: [...new Set(inUse.flatMap(({ hides = [] }) => hides))],
  };
}
