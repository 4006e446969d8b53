import { ask } from '#core/page/ask.ts';
import { longWork } from '#core/page/at-work.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, sectionHead, textArea } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { _procStatus } from '#core/page/status-line.ts';
import { showToast } from '#core/page/toast.ts';
import { domOf } from '#core/shared/domain.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { auditSite } from '#book/companies/shared/analysis.ts';
import { roomOf } from '#team/sharing/shared/room-view.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { saveAuditDomains, type AuditedFields } from '../shared/audit-runs.ts';
import { _lhBodyHtml, _lhTrendHtml } from './scores.ts';

const siteOf = (record: AnyRecord): string => firstText(record, 'companyUrl', 'url', 'website');
const boxOf = (id: string): HTMLTextAreaElement | null => document.querySelector(`#${CSS.escape(`lhDomains_${id}`)}`);
const linesOf = (text: string): string[] => text.split('\n').flatMap((line) => line.trim() || []);

/** What stands in the boxes of further addresses and is not saved yet, by the record: a card is drawn anew under it. */
const typedDomains = new Map<string, string>();

export function _lhTypedDomains(entityId: string, text: string): void {
  typedDomains.set(entityId, text);
}

/** Shows the record anew wherever it is open. */
export async function _lhRerender(entityType: string, entityId: string): Promise<void> {
  if (entityType === 'shared_room') return on.loadSharedRoom(entityId);
  const shown = on._entityDetailState;
  if (shown?.type === entityType && shown.id === entityId) await on._entityReloadRecord();
}

export async function _lhSaveDomains(entityType: string, entityId: string): Promise<void> {
  const text = boxOf(entityId)?.value ?? '';
  const domains = linesOf(text);
  const answer = await ask(saveAuditDomains, { entityType, entityId, domains });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Save failed' });
  if (typedDomains.get(entityId) === text) typedDomains.delete(entityId);
  showToast({ kind: 'success', title: 'Domains saved' });
  await _lhRerender(entityType, entityId);
}

/** The first address of each host; what names no host is left out. */
function oncePerHost(addresses: readonly string[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const address of addresses) {
    const host = domOf(address);
    if (/^[^\s.]+(?:\.[^\s.]+)+$/.test(host) && !found.has(host)) found.set(host, address);
  }
  return found;
}

/** Audits the record's address and every further one, one after another. */
export async function _lhRunAll(entityType: string, entityId: string, pressed: HTMLButtonElement): Promise<void> {
  const own = pressed.dataset['url']?.trim() ?? '';
  const sites = [...oncePerHost([...(own ? [own] : []), ...linesOf(boxOf(entityId)?.value ?? '')])];
  if (!sites.length) return void showToast({ kind: 'error', title: 'No domains to audit' });
  const { done } = longWork(pressed, 'Running…');
  const status = _procStatus(`Auditing 1 of ${sites.length}…`);
  let audited = 0;
  let reason = '';
  for (const [at, [host, url]] of sites.entries()) {
    status.step(`Auditing ${at + 1} of ${sites.length}: ${host}…`);
    const answer = await ask(auditSite, { entityType, entityId, url });
    if (answer.ok) audited += 1;
    else reason ||= answer.error;
  }
  const said = `${audited} of ${sites.length} domains audited`;
  if (audited) status.done(`${audited} of ${sites.length} audited`);
  else status.error('All audits failed');
  showToast(audited ? { kind: 'success', title: said, msg: reason } : { kind: 'error', title: 'All audits failed', msg: reason });
  done();
  await _lhRerender(entityType, entityId);
}

/** The audit of a record whose type the user made. */
function customBody(record: AnyRecord & AuditedFields): Html | '' {
  if (record.lighthouse) return _lhBodyHtml(record.lighthouse);
  const url = siteOf(record);
  const text = url
    ? html`Not audited yet. Click <b>Run audit</b> to score ${url} on mobile &amp; desktop.`
    : html`Add a <b>url</b> field to this record to run a Lighthouse audit.`;
  return empty({ text });
}

const paneId = 'ceDvLighthouseBody';

export function _ceRenderLighthouse(record: AnyRecord & AuditedFields): void {
  const pane = document.getElementById(paneId);
  if (pane) pane.innerHTML = customBody(record).toString();
}

const openRecord = (): (AnyRecord & AuditedFields) | undefined =>
  (on._customEntityCurrentRecord ?? on._entityDetailState?.record) as (AnyRecord & AuditedFields) | undefined;

/** Audits the custom record that is open. */
export async function _ceRunLighthouse(): Promise<void> {
  const record = openRecord();
  const entityType = on._customEntityType || on._entityDetailState?.type || '';
  if (!record) return;
  const url = siteOf(record);
  if (!url) return void showToast({ kind: 'error', title: 'No URL on this record' });
  const [pressed, pane] = [document.querySelector<HTMLButtonElement>('#ceLhRunBtn'), document.getElementById(paneId)];
  if (pressed) Object.assign(pressed, { disabled: true, textContent: 'Running…' });
  const say = (words: string, tone = 'muted'): void => {
    if (pane) pane.innerHTML = html`<p class="${tone}" role="status">${words}</p>`.text;
  };
  say(`Auditing ${url} on mobile & desktop… this can take ~20s.`);
  const status = _procStatus(`Auditing ${url}…`);
  const answer = await ask(auditSite, { entityType, entityId: record.id, url });
  if (answer.ok) {
    Object.assign(record, { lighthouse: answer.lighthouse, lighthouseSummary: answer.lighthouse.summary });
    // Another record may have been opened meanwhile, with a pane of the same name.
    if (openRecord()?.id === record.id) _ceRenderLighthouse(record);
    status.done('Audit complete');
    showToast({ kind: 'success', title: 'Audit complete' });
  } else {
    const why = answer.error || 'Audit failed';
    say(why, 'late');
    status.error(why);
    showToast({ kind: 'error', title: why });
  }
  if (pressed) Object.assign(pressed, { disabled: false, textContent: 'Re-run' });
}

const isOwnType = (type: string): boolean => !['company', 'shared_room', 'lead', 'partner'].includes(type);

function body({ id, type, record }: CardContext): Html {
  const { lighthouse, lighthouseLog, lighthouseDomains = [], lighthouseExtra = {} } = record as AuditedFields;
  if (isOwnType(type))
    return html`<div id="${paneId}">${customBody(record)}</div>${_lhTrendHtml(lighthouseLog, domOf(siteOf(record)), true)}`;
  // A company's last audit stands above, wherever it was run.
  const none = type !== 'company' && empty({ text: 'The website has not been audited yet.' });
  const own = lighthouse ? _lhBodyHtml(lighthouse) : none;
  const extras = Object.entries(lighthouseExtra).map(
    ([host, audit]) => html`${sectionHead({ title: host })}${_lhBodyHtml(audit)}${_lhTrendHtml(lighthouseLog, host)}`,
  );
  const save = button({ label: 'Save', small: true, press: call('_lhSaveDomains', type, id) });
  const box = textArea({
    label: 'Further addresses, one a line',
    over: true,
    value: typedDomains.get(id) ?? lighthouseDomains.join('\n'),
    rows: 2,
    more: { id: `lhDomains_${id}`, placeholder: 'shop.example.com', oninput: call('_lhTypedDomains', id, value) },
  });
  return html`${type === 'company' && html`<div id="companyPsiPanel" class="psi-panel"></div>`}${own}${_lhTrendHtml(lighthouseLog, domOf(siteOf(record)), true)}${extras}
    <div class="audit-domains">${box}${save}</div>`;
}

registerSection({
  type: 'lighthouse',
  label: 'Website audit',
  desc: 'How fast and how well made the website is, on a phone and on a desktop',
  category: 'research',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 2 },
  fits: ['company', 'lead', 'partner', 'custom'],
  headerActions({ id, type, record, mode }) {
    const url = siteOf(record);
    if (mode === 'room' || !url) return '';
    if (isOwnType(type)) return button({ label: 'Run audit', small: true, press: call('_ceRunLighthouse'), more: { id: 'ceLhRunBtn' } });
    return button({ label: 'Run all', small: true, press: call('_lhRunAll', type, id, element), more: { 'data-url': url } });
  },
  renderEntity: (context) => {
    const { lighthouse } = context.record as AuditedFields;
    return siteOf(context.record) || lighthouse ? body(context) : empty({ text: 'There is no website on this record.' });
  },
  // An audit that is run from a shared view is kept on it.
  renderRoom: (context) =>
    _lhBodyHtml((roomOf(context) as AuditedFields | undefined)?.lighthouse) || empty({ text: 'The website has not been audited yet.' }),
  afterRender: ({ type }) => void (type === 'company' && on.loadCompanyPsi()),
});
