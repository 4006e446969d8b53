import { wordsOfKey } from '#ai/agents/shared/field-words.ts';
import { outsideMark } from '#ai/mcp/shared/allow.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, figure, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { aiAuditLog, type AiAuditLine, type AuditPart } from '../../shared/audit-log.ts';

const mostLines = 500;
export let _aiAuditData: AiAuditLine[] = [];

/** A stored time as the clock on the wall showed it. */
export function _privClock(stamp = ''): string {
  const time = new Date(stamp);
  if (!Number.isNaN(time.getTime())) return time.toTimeString().slice(0, 8);
  return stamp.length < 19 ? stamp : stamp.slice(11, 19);
}

/** Where a call of a model went, and how much went there; nothing for other entries. */
export function _aiAuditEgress({ actionType, details }: AiAuditLine): Html {
  if (actionType !== 'model_call') return html``;
  const { local, leftTheMachine, host, provider, model, promptChars, tools, ms, ok, error } = details;
  const { truncated, cut = 0, charsBefore = 0, budget = 0 } = details;
  const where = local
    ? pill('ON THIS MAC', 'green')
    : leftTheMachine === false
      ? pill('NOT SENT', 'muted')
      : pill('LEFT THE MACHINE', 'amber');
  const facts = [
    [provider, model].filter(Boolean).join(' · '),
    promptChars && `${promptChars.toLocaleString()} chars sent`,
    truncated && `${cut.toLocaleString()} of ${charsBefore.toLocaleString()} cut to fit ${budget.toLocaleString()}`,
    tools && counted(tools, 'tool'),
    ms && `${Math.round(ms / 100) / 10}s`,
  ];
  return html`<p class="ai-egress">${where}${figure(host || '?')}${facts.filter(Boolean).map((fact) => html`<span>${fact}</span>`)}${ok === false && html`<span class="late">${error || 'failed'}</span>`}</p>`;
}

const spaced = (key: string): string => key.replaceAll('_', ' ');
/** A change begins with its field. */
const inWords = (change: string): string => change.replace(/^\w+(?=: )/, wordsOfKey);

export function renderAiAudit(): void {
  const one = (line: AiAuditLine): Html => {
    const { changes, feature = '', featureAt } = line.details;
    // A call to a model says its task there, and nobody's question. Who made it may be a place in the code.
    const said =
      line.actionType === 'model_call'
        ? [!featureAt && spaced(feature), line.entityLabel, spaced(line.userQuery)]
        : [spaced(line.actionType), line.entityLabel, line.userQuery, Array.isArray(changes) && changes.map(inWords).join('; ')];
    const what = [...said, line.chatType === outsideMark && 'by Claude Desktop'].filter(Boolean).join(' · ');
    return html`<div class="ai-audit-line">${figure(`${nearDay(line.timestamp)} ${_privClock(line.timestamp)}`, 'muted')} ${what}${_aiAuditEgress(line)}</div>`;
  };
  const isCut = _aiAuditData.length >= mostLines && html`<p class="hint">The latest ${mostLines} entries.</p>`;
  const none = empty({ text: 'The AI has done nothing of this kind yet.' });
  drawInto('aiAuditList', _aiAuditData.length ? html`${_aiAuditData.map(one)}${isCut}` : none);
}

export async function loadAiAudit(): Promise<void> {
  drawInto('aiAuditList', html`Loading...`);
  const part = typed('aiAuditFilter') as AuditPart | '';
  const answer = await ask(aiAuditLog, { limit: mostLines, ...(part && { only: part }) });
  if (typed('aiAuditFilter') !== part) return;
  if (!answer.ok) return drawInto('aiAuditList', html`<p class="late" role="alert">Error loading: ${answer.error}</p>`);
  _aiAuditData = answer.entries;
  renderAiAudit();
}
