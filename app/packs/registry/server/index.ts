import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { customTypes } from '#book/records/server/door.ts';
import { exportPack, installPackFile } from '../shared/pack.ts';
import { installTypes } from './install.ts';
import { _packSafeObj, _packTypeFromDef } from './pack-type.ts';

const text = z.string().optional();

export const packs: ServerFeature = {
  routes: [
    answer(
      exportPack,
      { id: z.string().min(1), label: text, tagline: text, types: text },
      ({ id, label = '', tagline = '', types = '' }, { use }) => {
        const registry = use(customTypes).all();
        const wanted = types
          .split(',')
          .map((type) => type.trim())
          .filter(Boolean);
        const chosen = wanted.length ? wanted : [...registry.keys()];
        const dropped = chosen.filter((type) => !registry.has(type)).map((type) => ({ type, why: 'this install has no such type' }));
        const shipped = chosen.flatMap((type) => (registry.has(type) ? [_packTypeFromDef(registry.get(type))] : []));
        return { ok: true, pack: { id, label, tagline, types: shipped }, dropped };
      },
    ),
    answer(installPackFile, { pack: z.unknown() }, async ({ pack }, app) => {
      const { id, label, types } = _packSafeObj(pack);
      if (typeof id !== 'string' || !/^[a-z][a-z0-9_]*$/.test(id) || !Array.isArray(types)) return refuse(400, 'This file holds no pack.');
      return {
        ok: true,
        pack: id,
        label: typeof label === 'string' ? label : '',
        ...(await installTypes(app, id, types.map(_packTypeFromDef))),
      };
    }),
  ],
};
