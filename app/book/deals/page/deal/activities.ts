import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, icon, isIcon, row, select, tryAgain } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { registerSection } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { dayOrMoment } from '#book/records/shared/near-day.ts';
import { activityList, createActivity } from '#day/calendar/shared/activity-routes.ts';
import { typesFrom, wordsOf } from '#day/calendar/shared/activity-types.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { openDeal } from './open-deal.ts';

type Logged = Activity & { entityName?: string };

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Those of the deal and of its account; absent when they could not be read. */
    dealActivities?: readonly Logged[];
  }
}

const section = 'opp_activity';
const moment = localFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

/** When it was done, or is to be done: `date` is when it was written down. */
function whenOf(activity: Activity): string {
  const { allDay, meetingStart, completedAt, dueDate, date = '' } = activity;
  return (!allDay && meetingStart) || completedAt || (!isOver(activity) && dueDate) || date;
}

async function readActivities({ id, companyId: ofCompany, partnerId }: Opportunity): Promise<Logged[] | undefined> {
  const companyId = ofCompany || partnerId;
  const answers = await Promise.all([{ oppId: id }, ...(companyId ? [{ companyId }] : [])].map((whose) => ask(activityList, whose)));
  if (answers.some(({ ok }) => !ok)) return undefined;
  const each = new Map(answers.flatMap((answer) => (answer.ok ? answer.activities : [])).map((activity) => [activity.id, activity]));
  return [...each.values()].toSorted((a, b) => whenOf(b).localeCompare(whenOf(a)));
}

export async function loadOppActivities(): Promise<void> {
  await on._zvCardRefresh([section]);
}

export async function addOppActivity(): Promise<void> {
  const deal = openDeal();
  const input = document.querySelector<HTMLInputElement>('#oppActSubject');
  const subject = input?.value.trim();
  if (!deal || !input || !subject || input.readOnly) return;
  const { id: oppId, contactId = '', companyId = '', name: entityName = '' } = deal;
  const about = { contactId, companyId, oppId, entityType: 'opportunity', entityId: oppId, entityName };
  const now = new Date().toISOString();
  const activity = { activityType: typed('oppActType') || 'call', subject, ...about, status: 'done', date: now, completedAt: now };
  input.readOnly = true;
  const answer = await ask(createActivity, { action: 'create', activity });
  input.readOnly = false;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The activity was not logged', msg: answer.error });
  input.value = '';
  if (answer.foldedInto) {
    const meeting = answer.activity.subject?.slice(0, 80) || 'today’s meeting';
    showToast({ kind: 'success', title: 'Added to the meeting', msg: `Your note is on “${meeting}” — one meeting, not two.` });
  }
  await loadOppActivities();
}

export function _oppActivityKey(press: KeyboardEvent): void {
  if (press.key === 'Enter') void addOppActivity();
}

function activityRow(activity: Logged): Html {
  const { id, activityType = '', subject = '', entityName } = activity;
  const type = typesFrom(on._activityTypes).find(({ key }) => key === activityType);
  return row({
    mark: icon(activityType === 'system' ? 'gear' : isIcon(type?.icon) ? type.icon : 'list', 's'),
    title: subject,
    figure: dayOrMoment(whenOf(activity), moment),
    detail: [type?.label ?? wordsOf(activityType), entityName].filter(Boolean).join(' · '),
    more: { title: id },
  });
}

function logLine(): Html {
  const choices = typesFrom(on._activityTypes).map(({ key, label }) => ({ value: key, label }));
  const more = { id: 'oppActSubject', placeholder: 'What happened?', onkeydown: call('_oppActivityKey', event) };
  return html`<div class="log-line">${select({ label: 'Type', bare: true, value: typed('oppActType') || 'call', choices, more: { id: 'oppActType' } })}
    ${field({ label: 'Subject', bare: true, value: typed('oppActSubject'), more })}${button({ label: 'Log', small: true, press: call('addOppActivity') })}</div>`;
}

registerSection({
  type: section,
  label: 'Deal and account activity',
  desc: 'What was done on the deal and on its account, the latest first',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  fits: ['opportunity'],
  tables: ['activity'],
  async loadEntity({ record }) {
    const dealActivities = await readActivities(record);
    return dealActivities ? { dealActivities } : {};
  },
  count: ({ dealActivities }) => dealActivities?.length || undefined,
  renderEntity(context) {
    const { dealActivities } = context;
    if (!dealActivities) return empty({ text: 'Error loading activities', action: tryAgain(call('loadOppActivities')), alert: true });
    return html`${!on._isMirror(context) && logLine()}${dealActivities.length ? lateRows(dealActivities, activityRow) : empty({ text: 'No activities' })}`;
  },
});
