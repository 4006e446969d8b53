/** What inspectors found in a home, and the reports that it was read from. */
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, openDialog, pill, row, select } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf, shownForm } from '#book/records/shared/calendar-day.ts';
import { fileInspection, type InspectionResult, inspectionsFor } from '../shared/inspection.ts';
import { packCards } from '../shared/pack-cards.ts';

type Inspections = Extract<NonNullable<typeof inspectionsFor.answer>, { ok: true }>;
declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Nothing where the record has no home, or what is on file could not be read. */
    pi?: Inspections | null;
  }
}
const section = 'home_inspections';

const results: Record<InspectionResult, Html> = {
  clear: pill('Nothing found', 'green'),
  items: pill('To watch', 'amber'),
  major: pill('To fix', 'red'),
};

let shown: Inspections | undefined;
/** A report may name no day, and what was typed for one may be any words. */
const dayShown = (when: string): string => (_cfDayOf(when) ? shownForm(_cfDayOf(when)) : when);
const picked = (): string => document.querySelector<HTMLSelectElement>('#piHome')?.value ?? '';

/** The inspector, unless what was written of the inspection begins with them. */
const byWhom = ({ who, note }: Inspections['rows'][number]): string => (note.startsWith(who) ? '' : who);

function inspectionRow(inspection: Inspections['rows'][number], at: number): Html {
  const { kind, when, result, note, items, homeLabel } = inspection;
  const home = (shown?.homes.length ?? 0) > 1 && homeLabel;
  return row({
    title: html`<span class="cut">${kind}</span> ${result && results[result]}`,
    detail: [home, byWhom(inspection), note || (items.length ? counted(items.length, 'finding') : '')].filter(Boolean).join(' · '),
    figure: dayShown(when),
    press: call('_piShow', at),
  });
}

/** The inspections on file, and the way to file another report. */
export function _piHtml(answer: Inspections): Html {
  const { type, id, homes, rows } = answer;
  // The card is drawn anew whenever something is written, and what was chosen in it stays.
  const chosen = shown?.id === id ? picked() : '';
  shown = answer;
  const upload = button({ label: 'Upload a report', icon: 'upload', small: true, press: call('_piUpload', type, id, element) });
  const choices = [{ value: '', label: 'The one that the report names' }, ...homes.map(({ id: value, label }) => ({ value, label }))];
  const home =
    homes.length > 1 &&
    html`<div class="need-head">${select({ label: 'Home', value: chosen, choices, more: { id: 'piHome' } })}${upload}</div>`;
  const none = homes.length
    ? 'No inspection on file. A report in PDF is read, and its findings are listed here.'
    : 'There is no home to file a report on.';
  return html`${home}${rows.map(inspectionRow)}${!rows.length && empty({ text: none, ...(!home && homes.length > 0 && { action: upload }) })}
    ${rows.length > 0 && !home && html`<div class="fit-actions">${upload}</div>`}`;
}

/** One inspection, whole: what was written of it, and each finding. */
export function _piShow(at: number): void {
  const one = shown?.rows[at];
  if (!one) return;
  const finding = ({ section: where = '', text: said = '', ratingLabel = '', severity }: (typeof one.items)[number]): Html =>
    row({
      title: html`<span class="cut">${where || 'Finding'}</span> ${ratingLabel && pill(ratingLabel, severity === 'major' ? 'red' : 'amber')}`,
      detail: html`<span>${said}</span>`,
    });
  const report =
    one.docId &&
    button({ label: 'Open the report', kind: 'primary', press: call('_zvTlDocOpen', one.docId, 'Inspection report', 'application/pdf') });
  openDialog({
    title: [one.kind, dayShown(one.when)].filter(Boolean).join(' · '),
    width: 640,
    body: html`${byWhom(one) && html`<p class="muted">${byWhom(one)}</p>`}${one.note && html`<p>${one.note}</p>`}${one.items.map(finding)}${report}`,
  });
}

/** Files a report that the user chooses: it is read, and its pages go onto the live pages that show the home. */
export async function _piUpload(type: string, id: string, pressed: HTMLButtonElement): Promise<void> {
  const file = await on._rbPickFile('.pdf');
  if (!file) return;
  const home = picked();
  const before = pressed.innerHTML;
  Object.assign(pressed, { disabled: true, textContent: 'Reading…' });
  try {
    const drawn = await on._rbPagesRender(await file.arrayBuffer()).catch(() => undefined);
    const pages = drawn?.pages ?? [];
    const answer = await ask(fileInspection, { type, id, home, name: file.name, dataB64: await base64Of(file), pages });
    if (!answer.ok) throw new Error(answer.error || 'could not file the report');
    tell(answer, pages.length);
    const fresh = await ask(inspectionsFor, { type, id });
    const place = document.getElementById('piWrap');
    // Another record may be open by now.
    if (fresh.ok && place && shown?.id === id) place.innerHTML = _piHtml(fresh).text;
  } catch (error) {
    on._bzFail('Upload an inspection', error);
  } finally {
    pressed.disabled = false;
    pressed.innerHTML = before;
  }
}

function tell(
  { empty: isEmpty, items, counts, ai, zones }: Extract<NonNullable<typeof fileInspection.answer>, { ok: true }>,
  pages: number,
): void {
  if (isEmpty) {
    const msg = 'The report is on the listing as a document; write the findings on the zone.';
    return void on.showToast({ kind: 'warning', title: 'Filed — no inspection sections found in that PDF', msg });
  }
  const found = `${counts?.major ?? 0} to fix, ${counts?.review ?? 0} to watch`;
  const zonesSay = zones?.refreshed > 0 ? `; ${zones.refreshed} Rudi Zadu${zones.refreshed === 1 ? '' : 's'} republished.` : '.';
  const filed = `on the listing and the property${pages > 0 ? `, ${counted(pages, 'page')}` : ''}`;
  on.showToast({
    kind: 'success',
    title: `${counted(items, 'item')} read from the report`,
    msg: `${found}${ai ? ' · the findings were written by your model' : ''} — ${filed}${zonesSay}`,
  });
}

packCards.add(section);
registerSection({
  type: section,
  label: 'Inspections',
  desc: 'What inspectors found, from the reports that you upload',
  category: 'core',
  defaultSize: { w: 5, h: 3 },
  fits: ['carried', 'property', 'contact'],
  tables: ['document', 'property', 'on_market'],
  async loadEntity({ type, id }) {
    const { zones } = await on._rePackOn();
    if (!id || !zones || !(type === 'property' || type === 'contact' || on._reIsCarried(type))) return { pi: null };
    const answer = await ask(inspectionsFor, { type, id });
    return { pi: answer.ok ? answer : null };
  },
  count: ({ pi }) => pi?.rows.length || undefined,
  renderEntity: ({ pi }) => (pi ? html`<div id="piWrap">${_piHtml(pi)}</div>` : ''),
});
