import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { ToolRefusal, type AiTool } from '#ai/tools/server/door.ts';
import { aText, inputOf } from '#ai/tools/shared/tool.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _roomEngagement } from '../shared/engagement.ts';
import type { Zone } from '../shared/zone.ts';

const mostEvents = 30;

function linesOf(zone: Zone): string[] {
  const { id, title, entityName, activity = [] } = zone;
  const { views, unanswered } = _roomEngagement(zone);
  const readers = [...new Set(activity.flatMap(({ name }) => name || []))];
  const latest = activity.toSorted((a, b) => b.at.localeCompare(a.at)).slice(0, mostEvents);
  return [
    `Zone "${title || entityName || 'Untitled'}" (id: ${id}): ${counted(views, 'visit')}, ${counted(unanswered, 'unanswered question')}${phrase('; readers: ', readers.join(', '))}.`,
    ...(activity.length > latest.length ? [`The latest ${latest.length} of ${activity.length} events:`] : []),
    ...latest.map(
      (event) =>
        `- ${event.at.slice(0, 16)} ${event.name || 'Someone'}: ${event.kind}${phrase(' "', firstText(event, 'text', 'taskLabel', 'formTitle', 'label').slice(0, 300), '"')}`,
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
    const named = app.store.get('prospect_room', id);
    const zones = named ? [named] : await app.store.find('prospect_room', { entityId: id });
    return zones.flatMap(linesOf).join('\n') || `No zone has the id ${id}, or is about a record with it.`;
  },
};
