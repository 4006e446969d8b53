/** The assistant's tools that link records, part them and delete them. */
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { deleteRecord, linkRecords } from '#book/records/shared/record-routes.ts';
import { aText, inputOf, type ToolInput } from '../../shared/tool.ts';
import { ToolRefusal, type AiTool } from '../door.ts';
import { aRecord, kindInWords, recordWith, typeIn, type Target } from './arguments.ts';
import { audit, touched } from './audit.ts';

async function bothIn(app: App, input: ToolInput): Promise<[from: Target, to: Target]> {
  const [from, to] = [await recordWith(app, '', firstText(input, 'from_id')), await recordWith(app, '', firstText(input, 'to_id'))];
  if (from.record.id === to.record.id) throw new ToolRefusal('Give two different records.');
  return [from, to];
}

export function linking(action: 'link' | 'unlink', description: string): AiTool {
  return {
    name: `${action}_records`,
    description,
    input_schema: inputOf({ from_id: aText('The id of one record.'), to_id: aText('The id of the other.') }, 'from_id', 'to_id'),
    async foresee(input, { app }) {
      const [from, to] = await bothIn(app, input);
      return `${action}s ${from.label} and ${to.label}`;
    },
    async run(input, call) {
      const [from, to] = await bothIn(call.app, input);
      await askSelf(call.app, linkRecords, { type: from.type, action, fromId: from.record.id, toId: to.record.id });
      touched(call, 'link', from, { [action]: to.record.id });
      return `✓ ${from.label} and ${to.label} are ${action === 'link' ? 'linked' : 'no longer linked'}.`;
    },
  };
}

/** Never the record of the conversation for want of an id. */
export const named = (app: App, input: ToolInput): Promise<Target> =>
  recordWith(app, typeIn(input), firstText(input, 'entity_id', 'entityId', 'id'));

export const removeRecord: AiTool = {
  name: 'delete_record',
  description: 'Deletes one record. Only when the user asks for exactly that.',
  input_schema: inputOf(aRecord, 'entity_type', 'entity_id'),
  async foresee(input, { app }) {
    const { type, label } = await named(app, input);
    return `deletes the ${kindInWords(app, type)} ${label}`;
  },
  async run(input, { app }) {
    const target = await named(app, input);
    await askSelf(app, deleteRecord, { entityType: target.type, entityId: target.record.id });
    audit(app, 'delete', target);
    return `✓ Deleted the ${kindInWords(app, target.type)} ${target.label}.`;
  },
};
