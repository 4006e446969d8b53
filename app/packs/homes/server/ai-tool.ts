import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import type { AiTool } from '#ai/tools/server/door.ts';
import { inputOf } from '#ai/tools/shared/tool.ts';
import { customTypes, rows } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { zoneSignalsOf } from '../shared/zone-signals.ts';

export const buyerInterest: AiTool = {
  name: 'get_buyer_interest',
  description: 'Counts the homes that buyers favorited and asked to see on their Rudi Zadus: in all, and for each.',
  input_schema: inputOf(),
  isThere: (app) => app.use(customTypes).all().has('buyer_zone'),
  async run(_, { app }) {
    const zones = await app.use(rows).read(tableName('buyer_zone'), ['name', 'starredHomes', 'requestedHomes']);
    const inWords = (some: object[]): string =>
      Object.entries(zoneSignalsOf(some))
        .map(([signal, count]) => `${signal} ${count}`)
        .join(', ');
    const active = zones.filter((zone) => Object.values(zoneSignalsOf([zone])).some(Boolean));
    const lines = active.map((zone) => `- ${firstText(zone, 'name', 'id')} (id: ${zone.id}): ${inWords([zone])}`);
    return [`${counted(zones.length, 'Rudi Zadu')}: ${inWords(zones)}.`, ...lines].join('\n');
  },
};
