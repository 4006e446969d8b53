import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, facts, field, row, partHead, select } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, tableName } from '#core/shared/records.ts';
import { _oppCompetitionText } from '#book/deals/shared/competition.ts';
import { belongsTo } from '#book/deals/shared/belongs-to.ts';
import { createDeal } from '#book/deals/shared/deal-routes.ts';
import { dealMoney } from '#book/deals/shared/money.ts';
import { isClosing, listedCloseDay, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { _ddState } from '../state.ts';
import { fill, showAgain } from './place.ts';
import { itemRow, must, takeItems, type DeepDiveSection } from './section.ts';

const amountOf = (deal: AnyRecord): string => dealMoney(firstText(deal, 'amount'));

function badge(deal: AnyRecord): Html | undefined {
  const [grade, score] = [firstText(deal, 'dealGrade'), firstText(deal, 'dealScore')];
  if (!grade) return undefined;
  return html`<b class="dd-grade ${on._gradeColor(grade)}" title="Deal ${grade}${score && `/${score}`}">${grade}</b>`;
}

export function _ddOppsHtml(deals: AnyRecord[]): Html {
  const one = ({ deal, at }: { deal: AnyRecord; at: number }): Html => {
    const score = firstText(deal, 'dealScore');
    const [title, detail] = [firstText(deal, 'name') || '(unnamed)', [firstText(deal, 'stage'), amountOf(deal), score && `${score}/100`]];
    const actions = badge(deal);
    return row({
      title,
      detail: detail.filter(Boolean).join(' · '),
      press: call('_ddPick', 'opportunities', at),
      more: itemRow(at),
      ...(actions && { actions }),
    });
  };
  const rows = deals.map((deal, at) => ({ deal, at }));
  return html`${partHead({ title: `Opportunities (${deals.length})` })}${deals.length ? lateRows(rows, one, 20) : empty({ text: 'No opportunities yet.' })}`;
}

/** What a deal says, and the way to its own page. */
export function _ddOppFields(deal: AnyRecord): void {
  const lines: [string, string][] = [
    ['Stage', firstText(deal, 'stage')],
    ['Amount', amountOf(deal)],
    [isClosing(deal['stage']) ? 'Closed' : 'Closes', nearDay(listedCloseDay(deal))],
    ['Contact', firstText(deal, 'contactName', 'contactEmail')],
    ['Product', firstText(deal, 'product')],
    ['Next step', firstText(deal, 'nextStep')],
    ['Competition', _oppCompetitionText(deal).replaceAll('\n', ', ')],
    ['Owner', firstText(deal, 'owner')],
    ['Notes', firstText(deal, 'notes')],
  ];
  fill(
    'ddCol4',
    html`${partHead({ title: firstText(deal, 'name') || '(unnamed)' })}<div class="dd-facts">${facts(lines.filter(([, value]) => value))}</div>
      <p class="dd-acts">${button({ label: 'Open this opportunity ↗', small: true, press: call('_openEntityPage', 'opportunity', deal.id) })}</p>`,
  );
}

/** Opens the form of a new deal on the chosen account; the inbox borrows it for an account of its own. */
export function _ddAddOpp(): void {
  const stages = OPP_STAGES.filter((stage) => !isClosing(stage));
  on._ddModal(
    'Add an opportunity',
    html`${field({ label: 'Name', more: { id: 'ddOppName', autofocus: true } })}${field({ label: 'Amount', more: { id: 'ddOppAmount', inputmode: 'decimal' } })}
      ${select({ label: 'Stage', value: 'Prospecting', choices: stages, more: { id: 'ddOppStage' } })}
      <p class="dd-acts"><span class="grow"></span>${button({ label: 'Cancel', press: call('_ddCloseModal') })}${button({ label: 'Add', kind: 'primary', press: call('_ddAddOppSave', element), more: { type: 'submit' } })}</p>`,
  );
}

export async function _ddAddOppSave(pressed: HTMLButtonElement): Promise<void> {
  const { entityType: type, companyId: id = '', record = {} } = _ddState;
  const [name, amount, stage] = [typed('ddOppName'), typed('ddOppAmount'), typed('ddOppStage') || 'Prospecting'];
  if (!name) return document.getElementById('ddOppName')?.focus();
  if (pressed.disabled) return;
  const own = belongsTo({ type, id, record });
  const done = atWork(pressed, 'Adding…');
  const opp = { name, amount, stage, ...own, url: firstText(record, 'companyUrl', 'url') };
  const answer = await ask(createDeal, { action: 'create', opp });
  const isNamed = !answer.ok || [own.companyId, own.partnerId, own.contactId].includes(id);
  if (!isNamed) await ask(linkRecords, { type: tableName(type), action: 'link', fromId: id, toId: answer.id });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Failed' });
  on._ddCloseModal();
  showToast({ kind: 'success', title: 'Opportunity created' });
  await showAgain('opportunities');
}

export const deals: DeepDiveSection = {
  key: 'opportunities',
  label: 'Opportunities',
  companiesOnly: true,
  cards: ['opportunities'],
  tools: () => [
    button({ label: '+ Add opp', small: true, kind: 'line', press: call('_ddAddOpp') }),
    button({ label: 'Deal report', icon: 'sparkle', small: true, kind: 'line', press: call('_ddDealReport') }),
  ],
  async load({ id, type }) {
    const { links } = must(await ask(recordDeals, { id, type: tableName(type) }));
    return () => {
      const picked = takeItems(links.map(({ record }) => record));
      if (picked) _ddOppFields(picked);
      return _ddOppsHtml(_ddState.items);
    };
  },
  pick: _ddOppFields,
};
