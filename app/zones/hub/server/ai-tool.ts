import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ToolRefusal, type AiTool } from '#ai/tools/server/door.ts';
import { aText, inputOf } from '#ai/tools/shared/tool.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { verbOf, type ZoneEvent } from '../shared/room-inbox.ts';
import type { ZoneRow } from '../shared/zone.ts';
import { zoneDesk } from './door.ts';

const mostEvents = 30;

/** `all` holds what happened in all zones, the newest first. */
function linesOf({ id, title, entityName, views, unanswered }: ZoneRow, all: readonly ZoneEvent[]): string[] {
  const events = all.filter(({ roomId }) => roomId === id);
  const readers = [...new Set(events.flatMap(({ name }) => name || []))];
  const latest = events.slice(0, mostEvents);
  return [
    `Zone "${title || entityName || 'Untitled'}" (id: ${id}): ${counted(views, 'visit')}, ${counted(unanswered, 'thing')} waiting for an answer${phrase('; readers: ', readers.join(', '))}.`,
    ...(events.length > latest.length ? [`The latest ${latest.length} of ${events.length} events:`] : []),
    ...latest.map(
      (event) =>
        `- ${event.at.slice(0, 16)} ${event.name || 'Someone'} ${verbOf(event)}${phrase(' "', firstText(event, 'text', 'taskLabel', 'formTitle', 'label').slice(0, 300), '"')}`,
    ),
  ];
}

export const zoneActivityTool: AiTool = {
  name: 'get_zone_activity',
  description: 'Tells who came to a zone, the live page for a customer, and what they did there.',
  input_schema: inputOf({ zone_id: aText('The zone’s id.'), entity_id: aText('Or the id of the record that it is about.') }),
  async run(input, { app, entityId }) {
    const id = firstText(input, 'zone_id', 'entity_id') || entityId;
    if (!id) throw new ToolRefusal('Say which zone: its id, or the id of its record from search_records.');
    const [rows, events] = await Promise.all([app.use(zoneDesk).rows(), app.use(zoneDesk).events()]);
    const zones = rows.filter((row) => row.id === id || row.entityId === id);
    return zones.flatMap((zone) => linesOf(zone, events)).join('\n') || `No zone has the id ${id}, or is about a record with it.`;
  },
};
