import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, pageHead } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { normalizeUrl, shownHost } from '#book/records/shared/web-address.ts';
import { _ddState } from '../state.ts';

function line(record: object): Html | false {
  const place = [firstText(record, 'companyCity', 'personCity', 'city'), firstText(record, 'companyState', 'personState', 'state')]
    .filter(Boolean)
    .join(', ');
  const address = normalizeUrl(firstText(record, 'companyUrl', 'url'));
  const site = address && html`<a href="${address}" target="_blank" rel="noopener">${shownHost(address)} ↗</a>`;
  return Boolean(place || site) && html`<span class="muted">${place}${place && site && ' · '}${site}</span>`;
}

const chip = (label: string, value: unknown, tone = ''): Html => html`<span class="grade">${label} <b class="${tone}">${value}</b></span>`;

function contactsChip(): Html | false {
  const { record = {}, companyId, companies, entityType } = _ddState;
  const count = Number(record['count'] ?? companies.find(({ id }) => id === companyId)?.count ?? 0);
  return entityType !== 'contact' && chip('Contacts', count);
}

function chips(record: Record<string, unknown>): Html {
  const [grade, score] = [firstText(record, 'icpGrade'), firstText(record, 'icpScore')];
  const fit = (grade || score) && chip('ICP', [grade, score].filter(Boolean).join(' '), on._gradeColor(grade));
  return html`${contactsChip()}${fit}`;
}

/** Draws the head of the chosen record, and asks for its scores. */
export function _ddRenderHeader(): void {
  const place = document.getElementById('ddHeader');
  const { record = {}, companyId, entityType } = _ddState;
  if (!place) return;
  if (!companyId) return void (place.innerHTML = pageHead({ title: 'Deep Dive' }).text);
  const open = button({ label: 'Open record ↗', small: true, press: call('_ddOpenRecord') });
  rewrite(
    place,
    html`<div id="ddHeaderBar" class="head"><span class="dd-name"><h1 class="cut">${displayName(entityType, record) || '(unnamed)'}</h1>${line(record)}</span>
    <span id="ddHeaderChips" class="row">${chips(record)}</span><span class="grow"></span>${open}</div>`,
  );
  void _ddLoadHeaderScores();
}

/** Puts the scores of the account into its head. */
export async function _ddLoadHeaderScores(): Promise<void> {
  const { companyId, record = {}, entityType } = _ddState;
  if (!companyId || !document.getElementById('ddHeaderChips')) return;
  const scores = await on._zvAccountHeaderChips(companyId, firstText(record, 'companyName', 'name'), record, entityType);
  const place = document.getElementById('ddHeaderChips');
  if (scores && place && companyId === _ddState.companyId) rewrite(place, html`${contactsChip()}${scores}`);
}

/** Opens the record's own page. */
export function _ddOpenRecord(): void {
  const { companyId, entityType } = _ddState;
  if (companyId) void on._openEntityPage(entityType, companyId);
}
