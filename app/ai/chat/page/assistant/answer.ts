import type { AssistantAnswer, Question, SearchHit } from '#ai/models/shared/assistant.ts';
import type { AiAction, PendingCreate } from '#ai/tools/shared/tool.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { button } from '#core/page/kit/button.ts';
import { row } from '#core/page/kit/rows.ts';
import { hasSettings } from '#core/page/settings-cards.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { isAccount } from './account.ts';

export const mostHits = 10;
/** A shorter answer holds nothing worth a note. */
const leastIntel = 300;

const hitIcons: Partial<Record<string, IconKey>> = { contact: 'user', lead: 'user', company: 'building', opportunity: 'dollar' };

function hitRow({ entityType, id, name, sub = '', entityLabel }: SearchHit, at: number): Html {
  return row({
    title: name || id,
    detail: sub,
    mark: icon(hitIcons[entityType] ?? 'list'),
    actions: html`<span class="hit-kind">${entityLabel || entityType} ↗</span>`,
    press: call('_dashOpenSearchHitByIdx', element),
    more: { 'data-hit-idx': at, 'data-type': entityType, 'data-id': id },
  });
}

export function _dashRenderSearchHits(hits: SearchHit[]): Html {
  on._dashSearchHits = hits;
  return html`<div class="dash-hits">${hits.slice(0, mostHits).map(hitRow)}</div>`;
}

/** Opens exactly the record of the hit. */
export async function _dashOpenSearchHit({ entityType, id }: SearchHit): Promise<void> {
  try {
    if (entityType === 'company') await on.openCompanyById(id);
    else if (entityType === 'opportunity') await on.drillIntoOppDetail(id);
    else await on._openEntityPage(entityType, id);
  } catch (error) {
    console.warn('[chat] the record did not open:', error);
  }
}

/** A row of an earlier list tells its record itself. */
export async function _dashOpenSearchHitByIdx(pressed: HTMLElement): Promise<void> {
  const { hitIdx, type = '', id } = pressed.closest<HTMLElement>('[data-hit-idx]')?.dataset ?? {};
  const kept = on._dashSearchHits[Number(hitIdx)];
  if (id) await on._dashOpenSearchHit(kept?.id === id ? kept : { entityType: type, id });
}

/** What a button under an answer leads to. */
export interface Destination {
  type?: string;
  entityType?: string;
  entityId?: string;
  navigate?: { panel?: string; editId?: string; openContactId?: string };
}

/** Opens what the assistant made or changed. */
export async function _aiNavigateAction(action?: Destination | null): Promise<void> {
  if (!action) return;
  const { entityType, entityId = '', navigate: { panel, editId, openContactId } = {} } = action;
  if (entityType === 'template') {
    if ((await on.goPanel('followup-library')) && editId) on.editFollowupTemplate(editId);
  } else if (entityType === 'sequence' || (action.type === 'sequence_enroll' && !openContactId)) {
    if ((await on.goPanel('sequences')) && editId) await on.editSequence(editId);
  } else if (entityType === 'company' && entityId) await on.openCompanyById(entityId);
  else if (entityType === 'contact' || openContactId) {
    const id = openContactId || entityId;
    await (id ? on._openEntityPage('contact', id) : on.goPanel('allcontacts'));
  } else if (entityType === 'opportunity') await on.goPanel('opportunities');
  else if (panel) await on.goPanel(panel);
  else if (entityType && entityId) await on._openEntityPage(entityType, entityId);
}

function actionButton(look: string, title: string, press: Call, content: Html): Html {
  return html`<button type="button" class="btn small dash-action ${look}" title="${title}" onclick="${press}"><span class="cut">${content}</span></button>`;
}

function reviewButton({ entityType, entityId, label, record = { id: entityId }, duplicates = [] }: PendingCreate): Html {
  const warning = duplicates.length > 0 && html` <span class="muted sm">⚠️ ${duplicates.length} possible dup</span>`;
  const press = call('_ccmOpen', entityType, entityId, record, duplicates);
  return actionButton(
    'review',
    'Click to review and confirm or discard this record',
    press,
    html`⏳ Review: <b>${label || entityType}</b>${warning} →`,
  );
}

function actionHtml(action: AiAction): Html | '' {
  const open = (mark: string, label: string): Html =>
    actionButton('', 'Open / verify', call('_aiNavigateAction', action), html`${mark}  ${label}  →`);
  switch (action.type) {
    case 'search_results':
    case 'home_card':
      return '';
    case 'pending_create':
      return reviewButton(action);
    case 'report_file':
      return html`<button type="button" class="chip" title="Filed under Reports" onclick="${call('_zvTlDocOpen', action.docId, action.filename ?? action.label, action.mimeType ?? '')}">${icon('file', 's')}${action.label}</button>`;
    case 'walkthrough':
      return button({ label: action.label, icon: 'steps', small: true, kind: 'line', press: call('_zvsWizOpen', action.key) });
    case 'place':
      return button({ label: action.label, icon: 'steps', small: true, kind: 'line', press: call('_handleCmdNavigation', action.at) });
    case 'sequence_enroll':
      return open('📋', `Enrolled: ${action.sequenceName ?? ''}`);
    default:
      return open(
        { template: '📧', sequence: '🔁' }[action.entityType] ?? '✨',
        `${action.entityType || 'record'}: ${action.label || action.entityId}`,
      );
  }
}

/** The row under an answer: a button for each thing that the assistant did, then `more`. */
export function _dashActionsHtml(actions: readonly AiAction[] = [], more: Html | false = false): Html {
  const buttons = [...actions.map(actionHtml), more].filter(Boolean);
  return html`${buttons.length > 0 && html`<div class="acts dash-actions">${buttons}</div>`}`;
}

export function _zvChatSetUp(): void {
  void on.goPanel('config');
  on._cfgSub('integrations', 'ai');
}

/** What the help pages say of it; that needs no AI. Without a question, the help waits for one. */
export function _zvChatAskSupport(text: string): void {
  if (!on._zvChatHomeShowing()) on._zvChatOpen();
  on._zvDockShow('support');
  if (text) void on._zvSupAsk(text);
}

function offerOf(answer: AssistantAnswer, { text, about = [], isOther = false }: Question): Html | false {
  if (!answer.ok) {
    const { needsSetup, needsAddress } = answer;
    const [label, press] = needsAddress
      ? ['Verify your address', call('_handleCmdNavigation', { page: 'config', tab: 'me' })]
      : ['Open Settings', call('_zvChatSetUp')];
    const settings = (needsAddress || hasSettings('ai')) && button({ label, small: true, kind: 'line', press });
    const help = button({ label: 'Look in the help', small: true, press: call('_zvChatAskSupport', text) });
    return (needsSetup || needsAddress) === true && html`${settings}${help}`;
  }
  const account = isOther ? undefined : about.find(({ type }) => isAccount(type));
  const isResearch = answer.webSearchUsed === true || (/\bresearch\b/i.test(text) && answer.text.length >= leastIntel);
  if (!account || !isResearch) return false;
  const press = call('_dashKeepIntel', element, account.id, answer.text);
  return button({ label: `Keep as intel on ${account.label || 'the account'}`, icon: 'note', small: true, kind: 'line', press });
}

/** Without an AI the records that were asked about still tell what is on file. */
function hitsOf({ ok, hits = [] }: AssistantAnswer, { about = [], isOther }: Question): SearchHit[] {
  if (ok || isOther) return hits;
  return about.flatMap(({ type, id, label }) =>
    label && isAccount(type) ? { entityType: type, id, name: label, sub: '', entityLabel: singularLabel(type) } : [],
  );
}

/** An answer with all that comes below it. Its buttons hold what they need, for the conversation is kept as text at times. */
export async function answerHtml(answer: AssistantAnswer, question: Question): Promise<Html> {
  const said = answer.ok ? on._aiAnswerHtml(answer.text) : html`<p role="alert">${answer.error}</p>`;
  const words = said.text.includes('[[connect:') ? await on._connMarker(said) : said;
  const hits = hitsOf(answer, question);
  return html`${words}${_dashActionsHtml(answer.actions, offerOf(answer, question))}${hits.length > 0 && _dashRenderSearchHits(hits)}`;
}
