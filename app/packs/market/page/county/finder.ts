// Finding a county that the app doesn't know, and checking it on real rows before anything is saved.
import { ask } from '#core/page/ask.ts';
import { drawInto, isTicked, needed, show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, facts, field, sectionHead, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import * as routes from '../../shared/county.ts';
import type { Candidate, CountyRole, Probe, RankedLayer, RoleMap, SampleRow } from '../../shared/county.ts';
import { custom, state } from './state.ts';

const found = 'reCtyFound';
const fail = (title: string, error: string): string => on.showToast({ kind: 'error', title, msg: error });

/** Says what is being done in the place of its result; nothing else is asked meanwhile. */
function _reCtyFinderBusy(sentence: string): void {
  state._reCtyBusy = sentence !== '';
  drawInto(found, sentence ? html`<p class="says muted" role="status" aria-busy="true">${sentence}</p>` : html``);
}

/** Runs a finder request unless one runs; `draw` gets the answer. */
async function finding<Answer extends { ok: true }>(
  sentence: string,
  title: string,
  fallback: string,
  asked: () => Promise<Answer | { ok: false; error: string }>,
  draw: (answer: Answer) => void,
): Promise<void> {
  if (state._reCtyBusy) return;
  _reCtyFinderBusy(sentence);
  const answer = await asked();
  _reCtyFinderBusy('');
  if (answer.ok) draw(answer);
  else fail(title, answer.error || fallback);
}

export async function _reCtySearchGo(): Promise<void> {
  const q = needed('reCtyQ');
  if (!q) return;
  const sentence = `Looking for ${q}, then reading each one that looks likely… this takes a moment, because a title is not evidence.`;
  await finding(sentence, 'Find a county', 'could not search', () => ask(routes.searchCounty, { q }), _reCtyFoundPaint);
}

/** The county that was searched for; empty for an address or a town. */
const searched = (): string => /^[^,\d]*\bcounty\b/i.exec(typed('reCtyQ'))?.[0] ?? '';

/** Reads one layer and shows its rows. One that a search found is named for the county, for layers are called "Taxlots". */
export async function _reCtyPasteGo(fromSearch?: string): Promise<void> {
  const url = fromSearch ?? needed('reCtyUrl');
  if (!url) return;
  const use = (probe: Probe): void => _reCtyUse({ ...probe, name: (fromSearch && searched()) || probe.name });
  await finding('Reading that layer…', 'Read a layer', 'could not read it', () => ask(routes.probeCounty, { url }), use);
}

export async function _reCtyCrawlGo(): Promise<void> {
  const url = needed('reCtyRoot');
  if (!url) return;
  const sentence = `Walking ${url} — folder by folder, reading what is on each layer rather than what it is called. This takes a minute.`;
  await finding(sentence, 'Walk a county server', 'could not read that server', () => ask(routes.crawlCounty, { url }), _reCtyCrawlPaint);
}

const checkIt = (url: string): Html => button({ label: 'Check it', kind: 'line', small: true, press: call('_reCtyPasteGo', url) });

function candidate({ title, name, owner, url, dates }: Candidate): Html {
  const recent = dates.map((date) => `${date.name}: ${date.last30} in the last 30 days`).join(' · ');
  return html`<div class="li"><span class="two"><span><span class="cut">${title || name}</span></span>
    <span><span class="cut">published by ${owner || 'unknown'}${recent && ` · ${recent}`}</span></span>
    <span><span class="cut">${url}</span></span></span>${checkIt(url)}</div>`;
}

export function _reCtyFoundPaint({ candidates, note, probed }: { candidates: Candidate[]; note?: string; probed?: number }): void {
  if (candidates.length)
    return drawInto(
      found,
      html`${sectionHead({ title: `${candidates.length} that actually carry what is needed` })}${candidates.map(candidate)}`,
    );
  const turnedDown =
    probed &&
    `${probed} candidate${probed === 1 ? ' was' : 's were'} read and turned down — no owner on them, or nothing saying when a home changed hands.`;
  drawInto(found, html`${empty({ text: note || 'Nothing usable found.' })}${turnedDown && html`<p class="hint">${turnedDown}</p>`}`);
}

function layer({ title, name, url, can }: RankedLayer): Html {
  const tells = [can.owner && 'owners', can.sold && 'what sold'].filter(Boolean).join(' and ');
  return html`<div class="li"><span class="two"><span><span class="cut">${title || name}</span></span>
    <span><span class="cut">${tells ? `Tells ${tells}` : 'Neither owners nor sales'} · ${url}</span></span></span>${checkIt(url)}</div>`;
}

function _reCtyCrawlPaint({ layers, read }: { layers: RankedLayer[]; read: number }): void {
  const text = `${counted(read, 'layer')} read, and none of them is a roll of owners.`;
  drawInto(
    found,
    layers.length ? html`${sectionHead({ title: 'Layers, the best first', count: read })}${layers.map(layer)}` : empty({ text }),
  );
}

function _reCtyUse(probe: Probe): void {
  Object.assign(state, { _reCtyProbe: probe, isSaved: false });
  drawInto(found, _reCtyCheckHtml(probe));
}

function roleSelect({ role, label }: Probe['roles'][number], { map, fields }: Probe): Html {
  const given = [map[role] ?? []].flat();
  const joined = given.slice(1);
  return select({
    label,
    value: given[0] ?? '',
    choices: [
      { value: '', label: '— nothing —' },
      ...fields.map(({ name, type }) => ({ value: name, label: `${name} (${type.replace('esriFieldType', '')})` })),
    ],
    hint: joined.length ? `joined with ${joined.join(', ')}` : undefined,
    change: call('_reCtyFieldSet', role, element),
  });
}

/** Whether the county writes this owner's last name first. */
const isLastFirst = ({ owner, name }: SampleRow): boolean =>
  /\s/.test(name) && owner.split(/[\s,]+/)[0]?.toLowerCase() === name.split(/\s+/).at(-1)?.toLowerCase();

function _reCtyCheckHtml(probe: Probe): Html {
  const { name, sample, roles, can, missing } = probe;
  const rows = sample.map((row) =>
    facts([
      ['Owner', row.name && row.name !== row.owner ? `${row.owner} — read as ${row.name}` : row.owner || '—'],
      ['Home', [row.address, row.city, row.zip].filter(Boolean).join(', ') || '—'],
      ['Post goes to', row.mail || '—'],
      ['Deed', [row.deed, row.price].filter(Boolean).join(' · ') || '—'],
    ]),
  );
  const labels = roles.flatMap(({ role, label }) => (missing.includes(role) ? label.toLowerCase() : []));
  const lacking = can.owner
    ? !can.sold && 'This roll has no deed date: it can’t say which homes changed hands, but it can say who owns those on file.'
    : `Without ${labels.join(' and ') || 'the owner'} it can’t be used. Choose the field that holds it.`;
  return html`${sectionHead({ title: 'As it reads', count: sample.length })}
    ${rows.length ? rows.map((row) => html`<div class="county-row">${row}</div>`) : empty({ text: 'No row could be read through these fields.' })}
    ${lacking && html`<p class="hint">${lacking}</p>`}
    <details ${!can.owner && 'open'}><summary>Which field is what</summary>${roles.map((role) => roleSelect(role, probe))}</details>
    ${field({ label: 'Name', value: name, more: { id: 'reCtyName' } })}
    <div class="county-foot">${checkbox({ label: 'The last name stands first', checked: sample.some(isLastFirst), more: { id: 'reCtyLastFirst' } })}<span class="grow"></span>
      ${button({ label: 'Use this county', kind: 'line', disabled: !can.owner, press: call('_reCtyUseThis') })}</div>`;
}

/** Reads the layer again with another field in a role; what fails leaves the check as it was. */
export async function _reCtyFieldSet(role: CountyRole, chosen: string | HTMLSelectElement): Promise<void> {
  const probe = state._reCtyProbe;
  if (state._reCtyBusy || !probe) return;
  const name = typeof chosen === 'string' ? chosen : chosen.value;
  const map: RoleMap = { ...probe.map };
  if (name) map[role] = name;
  else delete map[role];
  const place = document.getElementById(found);
  const [kept, lastFirst] = [typed('reCtyName'), isTicked('reCtyLastFirst')];
  state._reCtyBusy = true;
  place?.setAttribute('inert', '');
  const answer = await ask(routes.probeCounty, { url: probe.url, map });
  state._reCtyBusy = false;
  place?.removeAttribute('inert');
  if (!answer.ok) fail('That field', answer.error);
  const next = answer.ok ? { ...answer, roles: answer.roles.length ? answer.roles : probe.roles } : probe;
  _reCtyUse({ ...next, name: kept || next.name });
  const box = document.getElementById('reCtyLastFirst') as HTMLInputElement | null;
  if (box) box.checked = lastFirst;
  place?.querySelector('details')?.setAttribute('open', '');
}

/** Takes the county whose check is on screen as the one to save; gives its name. */
export function takeChecked(): string {
  const probe = state._reCtyProbe;
  const pick = document.getElementById('reCtyPick') as HTMLSelectElement | null;
  if (!probe?.can.owner || !pick || !document.getElementById('reCtyName')) return '';
  const name = typed('reCtyName') || probe.name.trim() || 'A county';
  const { url, map, canFilterHomes } = probe;
  state._reCtyCustom = { url, map, name, nameOrder: isTicked('reCtyLastFirst') ? 'last-first' : '', canFilterHomes };
  let option = pick.querySelector<HTMLOptionElement>(`option[value="${custom}"]`);
  if (!option) pick.append((option = new Option('', custom)));
  option.textContent = name;
  pick.value = custom;
  show('reCtyFinder', false);
  on._reCtyPicked();
  return name;
}

export function _reCtyUseThis(): void {
  const name = takeChecked();
  if (!name) return;
  on.showToast({ kind: 'success', title: name, msg: 'Ready. Say which zips or towns are yours, then read it.' });
  document.getElementById('reCtyZips')?.focus();
}
