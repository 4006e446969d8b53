/** The table of the installs, in which one of thousands can be found. */
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, iconButton } from '#core/page/kit.ts';
import { holds } from '#core/shared/searched.ts';
import type { StoredReport } from '#team/usage/shared/usage-report.ts';
import type { OwnerUsage } from '../../shared/owner-routes.ts';
import type { InstallRow } from '../../shared/rosters.ts';
import { _ownerDelta, _ownerSeenChip, _ownerShort, _ownerUsedChip } from './figures.ts';
import { _ownerPacksCell } from './notes.ts';
import { finder, longTable, tableRow } from './tabs.ts';

const shownChanges = ['ownedAccounts', 'emailsSent', 'clicks'] as const;

type Shown = Pick<InstallRow, 'installId' | 'appVersion' | 'daysSinceSeen' | 'daysSinceUsed'> & {
  who: string;
  about: string;
  /** Now, and the changes in a week and a month; none from an install that could not count. */
  figures: [now: number, week: number | null, month: number | null][];
  packs: StoredReport['packs'];
};

function shownOf(row: InstallRow, report: StoredReport | undefined): Shown {
  const { installId, email, name, company, appVersion, daysSinceSeen, daysSinceUsed, now, wow, mom } = row;
  return {
    installId,
    appVersion,
    daysSinceSeen,
    daysSinceUsed,
    who: name || email || _ownerShort(installId),
    about: [company, name && email].filter(Boolean).join(' · '),
    figures: report?.partial ? [] : shownChanges.map((metric) => [now[metric], wow[metric], mom[metric]]),
    packs: report?.packs,
  };
}

function installLine({ installId, who, about, appVersion, daysSinceSeen, daysSinceUsed, figures, packs }: Shown): Html {
  const changes = shownChanges.map((_, at) => {
    const [now, week, month] = figures[at] ?? [];
    return now === undefined
      ? ''
      : html`<span class="num">${now.toLocaleString()}</span> <small>${_ownerDelta(week!)} · ${_ownerDelta(month!)}</small>`;
  });
  const remove = iconButton({
    label: 'Remove this install',
    icon: 'trash',
    small: true,
    press: call('_ownerRowDelete', element),
    more: { 'data-iid': installId },
  });
  return tableRow([
    html`<button type="button" class="own-open" onclick="${call('_ownerInstallOpen', installId)}">${who}</button><small class="muted">${about}</small>`,
    _ownerSeenChip(daysSinceSeen),
    _ownerUsedChip(daysSinceUsed, daysSinceSeen),
    ...changes,
    _ownerPacksCell({ packs }),
    html`<span class="num">${appVersion}</span>`,
    remove,
  ]);
}

let heads: string[] = [];
let installs: Shown[] = [];
let sought = '';

const holdsSought = ({ who, about, appVersion, installId }: Shown): boolean => holds([who, about, appVersion, installId].join(' '), sought);

function rows(): Html {
  const found = sought ? installs.filter(holdsSought) : installs;
  return found.length ? longTable('installs', heads, found, installLine) : empty({ text: 'No install has these words.' });
}

/** Whoever was seen last comes first; those that stopped reporting stand at the end. */
export function installsTable({ installs: listed, reports, labels }: OwnerUsage): Html {
  if (!listed.length) return empty({ text: 'No install has reported yet.' });
  const byId = new Map(reports.map((report) => [report.installId, report]));
  heads = ['Install', 'Seen', 'Used', ...shownChanges.map((metric) => `${labels[metric]} (week · month)`), 'Packs', 'Version', ''];
  const silent = ({ daysSinceSeen }: InstallRow): number => daysSinceSeen ?? Infinity;
  installs = listed
    .toSorted((a, b) => (silent(a) < silent(b) ? -1 : Number(silent(a) > silent(b))))
    .map((row) => shownOf(row, byId.get(row.installId)));
  return html`${finder('Find an install', sought, call('_ownerFindInstalls', value))}<div id="ownerInstallRows">${rows()}</div>`;
}

export function _ownerFindInstalls(words: string): void {
  sought = words.trim();
  drawInto('ownerInstallRows', rows());
}

/** One that was removed stays away, whatever is looked for next. */
export function forgetInstall(installId: string): void {
  installs = installs.filter((one) => one.installId !== installId);
}
