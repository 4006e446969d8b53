import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import type { ToolInput } from '#ai/tools/shared/tool.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { CHAT_TOOL } from '../shared/kinds.ts';
import type { Proposal } from '../shared/proposal.ts';
import { proposals, type ChatGate, type Executor } from './door.ts';

// Some of what the model reads in a chat was written by strangers, and a line in a mail must not become a deed. So the tools
// that act outside or can't be taken back wait for a person's click, as do those by which the model could approve its own call.
export const HELD: ReadonlyMap<string, string> = new Map(
  Object.entries({
    enroll_in_sequence: 'enrol people in a sequence',
    delete_record: 'delete a record',
    unlink_records: 'unlink records',
    share_record: 'share a record with someone',
    send_to_shared: 'send to a shared space',
    submit_support_ticket: 'file a support ticket',
    resolve_approval: 'approve a queued action',
    run_automation: 'run an automation',
    create_automation: 'create an automation',
    update_automation: 'change an automation',
    zovira_qvl_act: 'act on a Quorvel proposal',
    log_email_send: 'log an email as sent',
  }),
);
/** Without `confirm` these only show a preview. */
const inTwoSteps: ReadonlySet<string> = new Set(['share_record', 'send_to_shared']);

/** Whether a call of a held tool only tells what it would do. */
function onlyTells(tool: string, input: ToolInput): boolean {
  return inTwoSteps.has(tool) ? input['confirm'] !== true : tool === 'run_automation' && input['dry_run'] === true;
}

function summaryOf(input: ToolInput): string {
  const json = JSON.stringify(input);
  return json.length > 240 ? `${json.slice(0, 237)}...` : json;
}

const mostNamed = 5;

/** What a call would touch, by name: from an id nobody can tell what would be deleted. */
function namesIn({ use }: App, input: ToolInput): string {
  const ids = Object.values(input)
    .flat()
    .filter((value): value is string => typeof value === 'string' && value.length <= 80);
  const names = [...use(anyRecords).find(ids).values()].map(({ type, record }) => displayName(type, record));
  const more = names.length > mostNamed ? ` and ${names.length - mostNamed} more` : '';
  return names.slice(0, mostNamed).join(', ') + more;
}

export function makeChatGate(app: App): ChatGate {
  return {
    async hold(tool, input, entityType, entityId, { who = '', prompt } = {}) {
      const words = HELD.get(tool);
      if (!words || onlyTells(tool, input)) return null;
      // What can't be done is no question for the user.
      const { result: deed, failed } = await app.use(aiTools).foresee(tool, input, entityType, entityId);
      if (failed) return deed;
      const title = `The chat asked to ${words}`;
      const [summary, names] = [summaryOf(input), namesIn(app, input)];
      try {
        const { id } = await app.use(proposals).propose({
          kind: CHAT_TOOL,
          job: 'chat',
          entityType,
          entityId,
          who,
          title,
          why: [
            // First, for a row of the record's page shows this alone.
            ...(deed ? [`it ${deed}`] : names ? [`it is about: ${names}`] : []),
            `asked for in the chat${prompt ? `: “${prompt.slice(0, 120)}”` : ''}`,
            `tool: ${tool}`,
            `input: ${summary}`,
          ],
          preview: { kind: 'tasks', text: `${tool}\n${summary}` },
          action: { type: 'chat_tool', tool, input, entityType, entityId },
          stamp: `chat:${tool}:${app.now().toString(36)}`,
        });
        app.log(`[chat-gate] held ${tool} for approval (${id})`);
      } catch (error) {
        app.log(`[chat-gate] ${tool} could not be held: ${reasonOf(error)}`);
        return `Not done: "${tool}" needs your OK and the approval queue is not available. Do it by hand.`;
      }
      return `NOT DONE YET: "${tool}" needs the user’s OK. It is waiting on the Quorvel card (Waiting on you) as “${title}”. Tell the user to approve it there; do not call this tool again for the same thing.`;
    },
  };
}

/** A record that was to be deleted and is gone by now, or has taken another's place since, isn't the one that was meant. */
export async function wasDeletedOrMerged({ store, use }: App, { action, at }: Proposal): Promise<boolean> {
  if (action?.['tool'] !== 'delete_record') return false;
  const id = firstText(Object(action['input']), 'entity_id', 'entityId', 'id');
  if (!id) return false;
  const merged = await store.find('merged_record', { into: id });
  return merged.some(({ createdAt = '', updatedAt = createdAt }) => updatedAt > at) || !use(anyRecords).find([id]).size;
}

/** Runs the very call that was held, once a person approved it. */
export const runHeldCall: Executor = async (action, { at }, { tools }) => {
  const tool = firstText(action, 'tool');
  if (action.type !== 'chat_tool') throw new Error('not a chat tool');
  if (!HELD.has(tool)) throw new Error('not a held tool');
  const { result, failed } = await tools(
    tool,
    action['input'] as ToolInput,
    firstText(action, 'entityType'),
    firstText(action, 'entityId'),
    at,
  );
  if (failed || /^(error|refused|cannot|not found)/i.test(result)) throw new Error(result || 'the tool refused');
  return { ok: true, note: result.slice(0, 300) || `done: ${tool}` };
};
