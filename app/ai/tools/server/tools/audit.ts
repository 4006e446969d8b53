/** How a tool's writes stand in the audit log, and what they touched. */
import type { App } from '#core/server/app.ts';
import { callerMark } from '#core/server/caller-mark.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { RecordTouched } from '../../shared/tool.ts';
import type { ToolCall } from '../door.ts';
import type { Target } from './arguments.ts';

/** Writes what a tool did to a record into the AI's audit log. */
export function audit(app: App, actionType: string, { type, record, label }: Target, details: Fields = {}): void {
  const chatType = callerMark() || 'dashboard';
  app.use(aiAudit).logAiAction({ chatType, actionType, entityType: type, entityId: record.id, entityLabel: label, details });
}

/** The same for what stands on no record, in the words that tell of it. Gives them back. */
export function auditSaid(app: App, actionType: string, said: string): string {
  const userQuery = said.replace('✓ ', '').split('\n', 1)[0]!;
  app.use(aiAudit).logAiAction({ chatType: callerMark() || 'dashboard', actionType, userQuery });
  return said;
}

/** The same, and the screen gets a button that opens the record. */
export function touched({ app, actions }: ToolCall, how: RecordTouched['type'], target: Target, details?: Fields): void {
  audit(app, how, target, details);
  actions.push({ type: how, entityType: target.type, entityId: target.record.id, label: target.label });
}
