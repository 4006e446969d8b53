/** The card Needs doing: what the record waits on, what could be done about it, and what the agents did here. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, empty, icon, iconButton, row, type IconKey } from '#core/page/kit.ts';
import { registerSection, SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { kindOf } from '#ai/agents/shared/kinds.ts';
import { accountSummary, type AccountSummary, type Done } from '#ai/agents/shared/runs.ts';
import { needsOf, needsPages, type Need, type NeedKind, type Needs } from '../../shared/needs.ts';
import { canPick, pickable, pickBox, selectButton } from './bulk.ts';
import { shown } from './shown.ts';
import { openBox } from './verbs.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Each is absent where it could not be read. */
    _needs?: Needs | undefined;
    _agents?: AccountSummary | undefined;
  }
}

const verbs: { readonly [Kind in NeedKind]: { mark: IconKey; label: string; press(arg: string): Call } } = {
  draft: { mark: 'sparkle', label: 'Review', press: (id) => call('_zvNeedsAgentOpen', id) },
  reply: { mark: 'mail', label: 'Draft reply', press: (id) => call('_zvNeedsDraftReply', id, element) },
  deal: { mark: 'handshake', label: 'Open', press: (id) => call('_edGoRecordFor', 'opportunity', id) },
  meeting: { mark: 'calendar', label: 'Prepare', press: (spec) => call('_zvNeedsOpenPrep', spec) },
  task: { mark: 'task', label: 'Done', press: (id) => call('_zvNeedsTaskDone', id, element) },
  doc: { mark: 'text', label: 'Read it in', press: (id) => call('_zvNeedsEnrichDoc', id) },
  quote: {
    mark: 'dollar',
    label: 'Price it',
    press: (request) => call('_quoteWizard', ...(request.split('|') as [zoneId: string, at: string])),
  },
  signal: { mark: 'globe', label: 'Open zones', press: () => call('goPanel', 'shared-accounts') },
};

function needRow(need: Need, at: number, picks: boolean, { id }: CardContext): Html {
  const { kind, title, detail, tone, pid, key, snooze, action } = need;
  const { mark, label, press } = verbs[kind];
  const clear = iconButton({
    label: snooze ? 'Put away for a week' : 'Clear from this list',
    icon: 'close',
    small: true,
    press: call('_zvNeedsDismiss', element),
    more: { class: 'btn icon small dismiss', 'data-needkey': key, 'data-needtitle': title },
  });
  const line = row({
    title,
    detail: html`<span class="cut ${tone && `needs-${tone}`}" title="${detail}">${detail}</span>`,
    mark: html`${picks && pickBox(need, at)}${icon(mark)}`,
    actions: html`${clear}${kind === 'reply' && button({ label: 'Done', small: true, press: call('_zvNeedsReplyDone', action.arg, element) })}
      ${action.arg !== id && button({ label, small: true, press: press(action.arg) })}`,
    more: { 'data-needrow': 1, 'data-needpid': pid, 'data-needix': picks ? at : undefined },
  });
  return html`${line}${openBox(pid)}`;
}

function verdictOf({ status, how, kind }: Done): string {
  if (status !== 'ran') return status;
  return how === 'auto' ? 'done on its own' : kindOf(kind).verb === 'Send' ? 'sent' : 'done';
}

function lastLook({ running, cid, lastHere, lastBook }: AccountSummary): Html | string {
  if (cid && running?.scope?.cid === cid) return html`<b>looking now…</b>`;
  if (lastHere) return `looked here ${on.agentsAgo(lastHere.at)}`;
  return lastBook ? `last looked at your book ${on.agentsAgo(lastBook.at)}` : '';
}

function agentLine(agents: AccountSummary, { type, id }: CardContext): Html {
  const { count, minutes, hours } = agents.worth;
  const saved = minutes >= 6 ? ` · ≈ ${hours >= 1 ? `${hours} h` : `${minutes} min`} saved` : '';
  const turnOn = html`<button type="button" onclick="${call('goPanel', 'qvl')}">turn agents on</button>`;
  const parts = [
    lastLook(agents),
    count > 0 && `${count} done here this month${saved}`,
    agents.dry && html`<span class="needs-soon">dry run — ${turnOn} to send</span>`,
  ];
  const done = agents.done
    .slice(0, 3)
    .map((one) => html`<li class="cut">${one.title || one.kind} · ${verdictOf(one)} ${on.agentsAgo(one.at)}</li>`);
  return html`<div class="needs-agents">
    <p><span id="zvNeedsAgentLine" class="grow">Agents${parts.filter(Boolean).map((part) => html` · ${part}`)}</span>
      ${button({ label: 'Run agents', small: true, press: call('_zvNeedsRunAgents', type, id, element) })}</p>
    ${done.length > 0 && html`<ul>${done}</ul>`}
  </div>`;
}

const suggestions = () => SECTION_REGISTRY['next_actions'];

registerSection({
  type: 'needs_doing',
  label: 'Needs doing',
  desc: 'What waits to be done about the record',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 2 },
  fits: [...needsPages],
  tables: ['automation_pending', 'activity', 'opportunity', 'document', 'email', 'email_send', 'needs_dismiss', 'qvl_run'],

  async loadEntity(context) {
    const [type, { id }] = [needsPages.find((page) => page === context.type), context];
    if (!type || context.mode === 'room') return {};
    const [needs, agents, suggested] = await Promise.all([
      ask(needsOf, { type, id }),
      type === 'lead' ? undefined : ask(accountSummary, { type, id }),
      suggestions()?.loadEntity?.(context),
    ]);
    return { ...suggested, _needs: needs.ok ? needs : undefined, _agents: agents?.ok ? agents : undefined };
  },

  count: (context) => (context._needs?.count ?? 0) + (suggestions()?.count?.(context) ?? 0) || undefined,
  headerActions: ({ _needs }) => (canPick(_needs?.items) ? selectButton() : ''),

  renderEntity(context) {
    if (context.mode === 'room' || on._isMirror(context)) return '';
    const { _needs: needs, _agents: agents } = context;
    Object.assign(shown, { items: needs?.items ?? [], agents });
    const picks = canPick(shown.items);
    const rows = html`${shown.items.map((need, at) => needRow(need, at, picks, context))}`;
    const suggested = suggestions()?.renderEntity?.(context);
    const nothing = needs && !shown.items.length && !suggested && empty({ text: 'Nothing needs doing here.' });
    return html`${!needs && unread('What needs doing', 'needs_doing')}${picks ? pickable(rows) : rows}${suggested}${nothing}${agents && agentLine(agents, context)}`;
  },
});
