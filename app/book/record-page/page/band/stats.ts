import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { skeleton } from '#core/page/kit/waiting.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import { _recKey, _rowVal } from '#book/records/shared/cell-value.ts';
import { fmtPhoneUS } from '#book/records/shared/phone-number.ts';
import { fieldLabel } from '../core/core-types.ts';
import { _cardFieldHidden } from '../core/extra-fields.ts';
import { _clThemeBuild } from '../design/themes.ts';
import { leftOut } from '../details/field-keys.ts';
import { downButton } from '../details/pin-buttons.ts';
import { typeOf } from '../fields/field-type.ts';
import { writeValue } from '../fields/write-value.ts';
import { fitStat } from '../header/fit.ts';
import { leadStats } from '../header/lead-mail.ts';
import type { PageState } from '../page-state.ts';
import { _edtRefWith } from '../ref-context.ts';
import { designOf } from './design.ts';
import { type Stat, _rcStatFmt } from './stat.ts';

interface Wanted {
  key: string;
  label?: string;
  type?: string;
  /** Comes from the server's look at the record, not from the record itself. */
  counted?: boolean;
  /** The user put it there: it stands in the card no more, so it leads from here to where it did there. */
  moved?: boolean;
  /** A colour for its value, in place of the text's. */
  accent?: string;
  dense?: boolean;
}

/** The stats of the built-in types until somebody chooses their own. */
const usual: { readonly [type: string]: readonly Wanted[] } = {
  company: [
    { key: 'openPipeline', label: 'Open pipeline', type: 'currency', counted: true },
    { key: 'wonValue', label: 'Won to date', type: 'currency', counted: true },
    { key: 'nextClose', label: 'Next close', type: 'date', counted: true },
    { key: 'companyRevenue', label: 'Revenue', type: 'currency' },
    { key: 'companyEmployees', label: 'Employees', type: 'count' },
    { key: 'icpScore', label: 'Fit score', type: 'count' },
  ],
  contact: [
    { key: 'email', label: 'Email' },
    { key: 'phone', label: 'Phone' },
    { key: 'lastContactedAt', label: 'Last contact', type: 'date', counted: true },
    { key: 'openPipeline', label: 'Open pipeline', type: 'currency', counted: true },
    { key: 'nextClose', label: 'Next close', type: 'date', counted: true },
  ],
  opportunity: [
    { key: 'amount', label: 'Amount', type: 'currency' },
    { key: 'stage', label: 'Stage' },
    { key: 'closeDate', label: 'Close date', type: 'date' },
    { key: 'nextStepDate', label: 'Next step', type: 'date' },
    { key: 'dealScore', label: 'Deal score', type: 'count' },
    { key: 'owner', label: 'Owner' },
  ],
  lead: [
    { key: 'status', label: 'Status', type: 'status' },
    { key: 'leadScore', label: 'Lead score', type: 'count' },
    { key: 'email', label: 'Email' },
    { key: 'phone', label: 'Phone' },
  ],
};

/** The stats that were chosen for a type; those that a built-in type usually has fill the rest of the row. */
export function statsOf(type: string): readonly Wanted[] {
  const design = designOf(type);
  const look = design && { accent: design.accent, dense: design.density === 'compact' };
  const hidden = leftOut(type);
  // What the user hid, or took off the type, is not to stand large on top.
  const isShown = (key: string): boolean => !hidden.has(key.toLowerCase()) && !_cardFieldHidden(type, key);
  const chosen = design?.hero.filter(isShown).map((key): Wanted => ({ key, moved: true })) ?? [];
  const others = Object.hasOwn(usual, type) ? usual[type]! : [];
  if (chosen.length || others.length)
    return [...chosen, ...others.filter(({ key }) => !chosen.some((one) => one.key.toLowerCase() === key.toLowerCase()))].map((stat) => ({
      ...stat,
      ...look,
    }));
  // What a first arrangement would put there.
  const { fields = [], fieldTypes = {} } = on._edtDef(type) ?? {};
  return design ? [] : _clThemeBuild('record', fields.filter(isShown), fieldTypes).hero.map((key) => ({ key }));
}

function value({ kind, text, title, color, sub, subColor }: Stat, isPhone: boolean, leads?: Html): Html {
  const tone = subColor === '#dc2626' ? 'late' : subColor ? 'soon' : '';
  const main = leads
    ? html`<span class="cut">${leads}</span>`
    : kind === 'pill'
      ? html`<span class="pill" style="color:${color}">${text}</span>`
      : html`<span class="${kind === 'text' ? (isPhone ? 'cut num' : 'cut') : 'num'}">${text}</span>`;
  return html`<dd${attributes({ title: title ?? (kind === 'text' ? text : undefined) })}>${main}</dd>${sub && html`<dd class="sub ${tone}">${sub}</dd>`}`;
}

const leading = /^(url|email|phone)$|^ref/;

function marksOf({ key, accent, dense }: Wanted): Record<string, unknown> {
  const classes = [accent && 'own-accent', dense && 'small-stat'].filter(Boolean).join(' ');
  return { 'data-rc-stat': '1', 'data-fk': key, class: classes || undefined, style: accent ? `--tint:${accent}` : undefined };
}

/** One stat under its label; empty for a value that can't be one. `end` stands at its right. */
function statCell(wanted: Wanted, found: unknown, end: Html | '' = ''): Html | '' {
  const { key, label, type, moved } = wanted;
  const isPhone = /(phone|mobile)$/i.test(key);
  const stat = _rcStatFmt(key, isPhone ? fmtPhoneUS(found) : found, type);
  const leads = moved && stat?.kind === 'text' && leading.test(type ?? '') ? writeValue(key, found, type ?? '') : undefined;
  return stat
    ? html`<div${attributes(marksOf(wanted))}><dt data-flabel="1">${label ?? fieldLabel(on._edtRefCtx?._type ?? '', key)}${end}</dt>${value(stat, isPhone, leads)}</div>`
    : '';
}

/** A field of a design as a stat. */
export function _clHeroCell(key: string, found: unknown, type?: string, accent = '', dense = false): Html | '' {
  return statCell({ key, moved: true, accent, dense, ...(type && { type }) }, found);
}

function cell(wanted: Wanted, { type: recordType, record, signals }: Of): Html | '' {
  const { key, label, counted } = wanted;
  if (counted && signals === undefined) return html`<div><dt>${label}</dt><dd>${skeleton(40)}</dd></div>`;
  if (recordType === 'company' && key === 'icpScore' && !designOf('company')?.hero.length) return fitStat(record, marksOf(wanted));
  const isClose = recordType === 'opportunity' && key === 'closeDate';
  const own = isClose ? listedCloseDay(record as Opportunity) : _rowVal(record, _recKey(record, key) ?? key);
  const found = counted ? signals?.[key as keyof typeof signals] : own;
  return statCell(
    { ...wanted, type: wanted.type ?? typeOf(key, found, recordType) },
    found,
    !on._clS && designOf(recordType)?.hero.includes(key) ? downButton(recordType, key) : '',
  );
}

type Of = Pick<PageState, 'type' | 'record' | 'signals'>;

const mostShown = 6;

export function statCells(state: Of): Html[] {
  const cells = _edtRefWith(state.record, state.type, () => statsOf(state.type).flatMap((wanted) => cell(wanted, state) || [])).slice(
    0,
    mostShown,
  );
  return state.type === 'lead' ? [...cells, leadStats(state.record)] : cells;
}

/** The row of stats under the band; empty when the record has none. */
export function writeStats(state: Of): Html | '' {
  const cells = statCells(state);
  return cells.length ? html`<dl class="rc-stats" data-cl-stats="1">${cells}</dl>` : '';
}
