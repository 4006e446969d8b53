import type { App } from '#core/server/app.ts';
import { customTypes } from '#book/records/server/door.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import type { PackPlace, PackWords } from '../shared/pack.ts';
import { packs } from './door.ts';

function offersOf(app: App): PackWords['offers'] {
  const { listPacks, getPack, _packsInstalledIds } = app.use(packs);
  const installed = new Set(_packsInstalledIds());
  const toInstall = listPacks().flatMap(({ id }) => (installed.has(id) ? [] : (getPack(id) ?? [])));
  const pages = app.gather('featurePacks').flat();
  return [
    ...toInstall.map(({ id, label = id, roles = [] }) => ({ id, label, also: [label, ...roles].join(' ') })),
    ...pages.flatMap((page) => (page.isOn(app) ? [] : { id: page.id, label: page.label ?? '', also: page.label ?? '' })),
  ];
}

export function wordsOf(app: App): PackWords {
  const ids = app.use(packs).inUse();
  const inUse = ids.flatMap((id) => app.use(packs).getPack(id) ?? []);
  const types = app.use(customTypes).all();
  // Nothing can be saved to a type that the user does without.
  const isHere = (type: string): boolean => types.has(type) || isBuiltIn(type);
  const placesHere = ({ place, engage }: PackPlace): PackPlace[] =>
    isHere(place.type) ? [{ place, ...(engage && isHere(engage.type) && { engage }) }] : [];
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
    clips: inUse.flatMap(({ clips = [] }) => clips).filter((clip) => clip.types.some(isHere)),
    places: inUse.flatMap(({ places }) => (places ? placesHere(places) : [])),
    hides: [...new Set(inUse.flatMap(({ hides = [] }) => hides))],
    pages: app
      .gather('featurePacks')
      .flat()
      .flatMap((page) => (page.isOn(app) ? page.feature : [])),
    offers: offersOf(app),
  };
}
