import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row } from '#core/page/kit.ts';
import { panelOf } from '#core/page/panels.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { placeDigest, type DigestDay } from '../../shared/places.ts';
import { addressText } from '../../shared/address-text.ts';

export interface ContractLink {
  name: string;
  entityId: string;
  record: object;
}
declare module '#core/page/sections.ts' {
  interface CardContext {
    /** An address that is composed already. */
    addressText?: string;
    contracts?: ContractLink[];
    /** The user has no contracts among the record types. */
    _typeOff?: boolean;
    digestDays?: DigestDay[];
  }
}

const common = { category: 'core', scope: 'record', provenance: 'core', fits: ['company'], only: 'life' as const };

registerSection({
  ...common,
  type: 'life_location',
  label: 'Address map',
  desc: 'Where the place is',
  defaultSize: { w: 6, h: 3 },
  renderEntity(context) {
    const address = addressText(context.record, context.addressText);
    return address ? on._appleMapsCardHtml(address, 150, true) : empty({ text: 'No address on this record yet.' });
  },
});

const ended = new Set(['expired', 'cancelled', 'canceled', 'renewed', 'lost', 'void', 'terminated', 'closed']);

function contractRow({ name, entityId, record }: ContractLink): Html {
  const [status, start] = [firstText(record, 'status').trim(), firstText(record, 'startDate')];
  const end = firstText(record, 'endDate', 'renewalDate').slice(0, 10);
  const isActive = !ended.has(status.toLowerCase()) && (!end || end >= _zvTodayLocal());
  const value = firstText(record, 'value', 'amount');
  const amount = readAmount(value);
  const parts = [
    isActive ? html`<span class="life-active">Active</span>` : html`${status || 'Inactive'}`,
    (amount === undefined ? value : amount && fullMoney(amount)) || '',
    end ? `ends ${nearDay(end)}` : start && 'perpetual',
  ].filter(Boolean);
  const detail = html`<span class="cut">${parts.map((part, at) => html`${at > 0 && ' · '}${part}`)}</span>`;
  return row({ title: name || firstText(record, 'name') || 'Contract', detail, press: call('_openEntityPage', 'contract', entityId) });
}

registerSection({
  ...common,
  type: 'life_contracts',
  label: 'Contracts',
  desc: 'What was signed with this place, and until when it holds',
  defaultSize: { w: 6, h: 3 },
  tables: ['contract'],
  async loadEntity({ id }) {
    if (!panelOf('custom:contract')) return { _typeOff: true };
    const answer = await ask(recordLinks, { id });
    return answer.ok ? { contracts: answer.links.filter(({ entityType }) => entityType === 'contract') } : {};
  },
  count: ({ contracts = [] }) => contracts.length || undefined,
  renderEntity({ _typeOff, contracts }: CardContext) {
    if (_typeOff) return '';
    if (!contracts) return unread('The contracts', 'life_contracts');
    const add = html`<p class="life-line">${button({ label: '+ New contract', small: true, press: call('goPanel', 'custom:contract') })}</p>`;
    return html`${contracts.length ? contracts.map(contractRow) : html`<p class="life-line">No contracts linked yet.</p>`}${add}`;
  },
});

function dayRow(companyId: string, { day, ids, gist }: DigestDay): Html {
  const slot = `dig_${companyId}_${day}`;
  const sum = button({
    label: 'Summarize',
    small: true,
    kind: 'quiet',
    press: call('_placeDigestSum', companyId, day, slot, element),
    more: { 'data-ids': JSON.stringify(ids) },
  });
  return html`${row({ title: nearDay(day), detail: gist, actions: sum })}<p id="${slot}_sum" class="life-line" aria-live="polite" hidden></p>`;
}

registerSection({
  ...common,
  type: 'life_digest',
  label: 'Mail by day',
  desc: 'What this place wrote, a line for each day',
  defaultSize: { w: 6, h: 4 },
  tables: ['email'],
  async loadEntity({ id }) {
    const answer = await ask(placeDigest, { companyId: id });
    return answer.ok ? { digestDays: answer.days } : {};
  },
  renderEntity({ id, digestDays }) {
    if (!digestDays) return unread('The mail of this place', 'life_digest');
    return digestDays.length ? html`${digestDays.map((day) => dayRow(id, day))}` : empty({ text: 'No mail from this place yet.' });
  },
});
