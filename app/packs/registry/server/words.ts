import type { App } from '#core/server/app.ts';
import type { PackWords } from '../shared/pack.ts';
import { packs } from './door.ts';

export function wordsOf(app: App): PackWords {
  const ids = app.use(packs).inUse();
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
    pages: app
      .gather('featurePacks')
      .flat()
      .flatMap((page) => (page.isOn(app) ? page.feature : [])),
  };
}
