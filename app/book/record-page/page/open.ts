import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { button } from '#core/page/kit/button.ts';
import { empty, tryAgain } from '#core/page/kit/waiting.ts';
import { shownPanel } from '#core/page/panels.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { noRecord, oneRecord } from '#book/records/shared/record-routes.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { writeHead } from './draw/head.ts';
import { readPage } from './draw/load-board.ts';
import { beginOnFirstPage } from './draw/pages.ts';
import { leaveRecord, prepare } from './draw/render.ts';
import { endEditing } from './editing.ts';
import { closePreview } from './preview.ts';
import { endArranging } from './refresh.ts';
import { readRecord } from './reload.ts';
import { resumeUnsaved } from './unsaved.ts';

export const hostPanel = 'record';

const listPages: { readonly [type: string]: string } = { company: 'companies', contact: 'allcontacts', opportunity: 'opportunities' };
let opened = '';

/** The page that lists the records like the one that is open. */
export function listPage(): string {
  return listPages[opened] ?? `custom:${opened}`;
}

/** Leaves the record by the way that led to it; one that was opened first, for the list of its kind. */
export function _edGoBack(): void {
  if (!on._navGoBack()) void on.goPanel(listPage());
}

/** The place of record pages; it is there once its panel has been shown. */
export function viewEntityDetail(): HTMLElement | null {
  return document.getElementById('viewEntityDetail');
}

/** Puts the place of record pages in view. That is no visit of a page: neither history nor mode has a say in it. */
function showHost(): HTMLElement | null {
  const suppressed = on._navSuppress;
  on._navSuppress = true;
  on._zvPanelHostSwitch = true;
  try {
    void on.switchPanel(hostPanel);
  } finally {
    on._navSuppress = suppressed;
    on._zvPanelHostSwitch = false;
  }
  return viewEntityDetail();
}

/** Puts the record among those that were viewed last. */
function noteVisit(type: string, record: AnyRecord): void {
  const definition = on._edtDef(type);
  const sub = firstText(record, 'company', 'companyIndustry', 'industry');
  on.trackRecentView({
    type,
    id: record.id,
    label: displayName(type, record) || record.id,
    sub,
    entityLabel: singularLabel(type, definition),
    icon: definition?.icon,
  });
}

/** Long enough for a record and its layout to come, and too short to be noticed. */
const blink = 50;
let turn = 0;

/** Where a record is found that isn't under its old type or id any more. */
async function standsAt(type: string, id: string, answer: object): Promise<[type: string, id: string] | undefined> {
  if ('into' in answer) return [type, String(answer.into)];
  // Mail, notes and meetings name companies and partners in one field, and one may have been made the other.
  const other = { company: 'partner', partner: 'company' }[type];
  return other && (await readRecord(other, id)) ? [other, id] : undefined;
}

/**
 * Opens the page of a record from anywhere in the app. What the caller holds of the record, its name for one, shows at
 * once; without any, what was on screen stays for a blink, so that no empty page flashes by.
 */
export async function _openEntityPage(type: string, id: string, record?: Partial<AnyRecord>): Promise<void> {
  if (!on._navSuppress) beginOnFirstPage(type, id);
  on._navTrack({ kind: 'entity', type, id });
  const own = ++turn;
  const from = shownPanel();
  closePreview();
  endEditing();
  if (on._entityDetailState?.id !== id) endArranging();
  const asked = ask(oneRecord, { type: type as TableName, id });
  const beside = readPage(type, id);
  const reading = asked.then((answer) => (answer.ok ? answer.record : undefined));
  const loading = reading.then((found) => found && prepare(type, id, found, beside));
  if (!record) await Promise.race([loading, new Promise((done) => setTimeout(done, blink))]);
  // Somebody went elsewhere meanwhile.
  if (own !== turn || shownPanel() !== from) return;
  opened = type;
  const mount = showHost();
  if (!mount) return;
  mount.innerHTML = record ? writeHead({ type, id, record: { ...record, id }, mountEl: mount }).text : '';
  // The browser keeps how far the last record was scrolled when this one is drawn before it lays out the empty page.
  mount.scrollTop = 0;
  const stored = await reading;
  const answer = await asked;
  const now = stored ? undefined : await standsAt(type, id, answer);
  if (own !== turn) return;
  if (now) {
    on._pruneRecentlyViewed(type, [id]);
    on._navRetype(...now);
    return on._openEntityPage(...now);
  }
  // Only the server knows that a record is gone; whatever else went wrong may be over the next time.
  const isGone = !answer.ok && answer.error === noRecord;
  const found = stored ?? (record && !isGone ? { ...record, id } : undefined);
  if (found) {
    noteVisit(type, found);
    await on.renderEntityDetail(type, id, found, mount);
    if (own !== turn) return;
    await resumeUnsaved();
    // An AI proposed it, and nobody has decided yet.
    if (Reflect.get(found, '_pendingConfirm')) on._ccmOpen(type, id, found);
    return;
  }
  leaveRecord(mount);
  const failure = answer.ok || isGone ? '' : answer.error;
  if (!failure) on._pruneRecentlyViewed(type, [id]);
  const action = failure
    ? tryAgain(call('_openEntityPage', type, id))
    : button({ label: 'Go back', small: true, press: call('_edGoBack') });
  mount.innerHTML = empty({ text: failure || noRecord, action, alert: true }).text;
}

/** Nothing stays of the contact that was open: neither their page, nor as whom buttons elsewhere act on. */
export function _clearContactState(): void {
  const place = viewEntityDetail();
  if (!place || on._entityDetailState?.type !== 'contact') return;
  endEditing();
  leaveRecord(place);
  place.replaceChildren();
}

/** Shows the companies, or again the record that is open. */
export async function showView(name: 'companies' | 'contacts' | 'contact' | 'opportunity' | 'entityDetail'): Promise<void> {
  await on.goPanel(name === 'companies' ? name : hostPanel);
  if (name === 'companies') _clearContactState();
}

/** Opens a record that another names. */
export function _entityOpenLinked(type: string, id: string): Promise<void> {
  return on._openEntityPage(type, id);
}

/** Opens the record of a stop in the history. */
export const _navOpenEntity = ({ type, id }: { type: string; id: string }): Promise<void> => on._openEntityPage(type, id);
export const openContact = (id: string): Promise<void> => on._openEntityPage('contact', id);
export const openCompany = (id: string): Promise<void> => on._openEntityPage('company', id);

export function _entityOpenContact(contactId: string): Promise<void> {
  return on._openEntityPage('contact', contactId);
}
