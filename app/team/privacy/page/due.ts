import { ask } from '#core/page/ask.ts';
import { changedById } from '#core/page/changed-fields.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, figure, select } from '#core/page/kit.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type DuePerson, duePeople, eraseDue, keepPeople, type PrivacyStatus, saveRetention } from '../shared/privacy.ts';
import { inYears, note } from './parts.ts';

/** The retention rule as it stands, to be changed. */
export function retentionForm({ retention, periods, graceDays, lastSweepAt, lastAuto, undated }: PrivacyStatus): Html {
  const choices = [
    { value: '0', label: 'Until you erase them' },
    ...periods.map((months) => ({ value: String(months), label: inYears(months) })),
  ];
  const modes = [
    { value: 'review', label: 'List them for you' },
    { value: 'auto', label: `Erase them ${graceDays} days later` },
  ];
  const facts = [
    lastSweepAt && `Last checked ${nearDay(lastSweepAt)}.`,
    undated > 0 && `${undated} without any date are never listed.`,
    lastAuto && `${lastAuto.ok ? 'Erased' : 'Could not erase'} ${lastAuto.people} on ${nearDay(lastAuto.at)}.`,
  ];
  return html`<div class="priv-form">
      ${select({ label: 'Keep people for', value: String(retention.months), choices, more: { id: 'zvPrivMonths' } })}
      ${select({ label: 'After that', value: retention.mode, choices: modes, more: { id: 'zvPrivMode' } })}
      ${button({ label: 'Save', kind: 'line', press: call('_zvPrivacyRetention') })}
    </div>
    ${note(facts.filter(Boolean).join(' '))}`;
}

export async function _zvPrivacyRetention(): Promise<void> {
  const { months: period, ...changed } = changedById({ months: 'zvPrivMonths', mode: 'zvPrivMode' });
  const answer = await ask(saveRetention, { ...changed, ...(period && { months: Number(period) }) });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  const { months } = answer;
  const due = `${answer.due} ${answer.due === 1 ? 'person is' : 'people are'} past ${inYears(months)}.`;
  on.showToast({ kind: 'success', title: 'Retention saved', msg: months ? due : 'People are kept until you erase them.' });
  await on._zvPrivacyLoad();
}

function dueRow({ id, name, email, company, last }: DuePerson): Html {
  const details = [name && email, company].filter(Boolean).join(' · ');
  return html`<label class="li">
    <input type="checkbox" class="chk zvPrivDueChk" value="${id}" />
    <span class="two">
      <span><b class="cut">${name || email || id}</b><span class="num">last ${nearDay(last)}</span></span>
      <span class="cut">${details}</span>
    </span>
  </label>`;
}

export async function _zvPrivacyDue(): Promise<void> {
  drawInto('zvPrivDue', note('Reading…'));
  const answer = await ask(duePeople, {});
  if (!answer.ok) return drawInto('zvPrivDue', note(answer.error, 'late'));
  const { list, total } = answer;
  if (!list.length) return drawInto('zvPrivDue', note('Nobody is due.'));
  const all = `All ${list.length}${total > list.length ? ` shown of ${total}` : ''}`;
  drawInto(
    'zvPrivDue',
    html`<div class="priv-line">
        ${checkbox({ label: all, change: call('_zvPrivacyDueAll', checked) })}<span class="grow"></span>
        ${button({ label: 'Keep the ticked', small: true, press: call('_zvPrivacyKeep') })}
        ${button({ label: 'Erase the ticked…', small: true, kind: 'danger', press: call('_zvPrivacyDueAsk') })}
      </div>
      <div id="zvPrivDueAsk"></div>
      <div class="priv-list">${list.map(dueRow)}</div>`,
  );
}

const boxes = (): HTMLInputElement[] => [...document.querySelectorAll<HTMLInputElement>('#zvPrivDue .zvPrivDueChk')];
const ticked = (): string[] => boxes().flatMap((box) => (box.checked ? box.value : []));

export function _zvPrivacyDueAll(isTicked: boolean): void {
  for (const box of boxes()) box.checked = isTicked;
}

export async function _zvPrivacyKeep(): Promise<void> {
  const ids = ticked();
  if (!ids.length) return void on.showToast({ kind: 'error', title: 'Tick who to keep first' });
  const answer = await ask(keepPeople, { ids, reason: 'Kept from the retention list' });
  if (answer.ok) on.showToast({ kind: 'success', title: `Kept ${answer.kept}`, msg: 'They will not come up again.' });
  else on.showToast({ kind: 'error', title: 'Could not keep them', msg: answer.error });
  await on._zvPrivacyLoad();
}

/** About whom the question stands: who is ticked after it was not counted in it. */
let asked: string[] = [];

export function _zvPrivacyDueAsk(): void {
  asked = ticked();
  const count = asked.length;
  if (!count) return void on.showToast({ kind: 'error', title: 'Tick who to erase first' });
  drawInto(
    'zvPrivDueAsk',
    html`${note(html`This can’t be undone. Type ERASE to erase ${figure(count)} ${count === 1 ? 'person' : 'people'}.`)}
      <div class="priv-form" data-enter>
        ${field({ label: 'Confirm', more: { id: 'zvPrivDueWord', placeholder: 'ERASE' } })}
        ${button({ label: 'Erase', kind: 'danger', press: call('_zvPrivacyEraseDue') })}
      </div>`,
  );
  document.getElementById('zvPrivDueWord')?.focus();
}

export async function _zvPrivacyEraseDue(): Promise<void> {
  const confirm = typed('zvPrivDueWord');
  if (confirm !== 'ERASE') return void on.showToast({ kind: 'error', title: 'Type ERASE to confirm' });
  const ids = ticked().filter((id) => asked.includes(id));
  if (!ids.length) return void on.showToast({ kind: 'error', title: 'Tick who to erase first' });
  drawInto('zvPrivDueAsk', note('Erasing…'));
  const answer = await ask(eraseDue, { ids, confirm });
  if (answer.ok) {
    for (const type of ['contact', 'lead']) on._pruneRecentlyViewed(type, ids);
    const { deleted = 0, blanked = 0, scrubbed = 0 } = answer.receipt;
    const msg = `${deleted} deleted, ${blanked} emptied, ${scrubbed} edited.`;
    on.showToast({ kind: 'success', title: `Erased ${answer.people}`, msg });
  } else on.showToast({ kind: 'error', title: 'The erase failed', msg: answer.error });
  await on._zvPrivacyLoad();
}
