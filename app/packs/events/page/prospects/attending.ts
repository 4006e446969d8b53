// The companies that will be at the event, and their people.
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { row, sectionHead } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { addAttendingContacts, type AttendingChange, type AttendingChanged, changeAttending, reportFiles } from '../../shared/prospects.ts';
import { _epProsRerender } from './change.ts';
import { show } from './searches.ts';
import { openEvent, timeToAnswer } from './state.ts';

const box = <Type extends HTMLElement = HTMLInputElement>(id: string): Type | null => document.querySelector<Type>(`#${id}`);
const mostNamed = 6;

/** Gives the answer, or null once it has said why there is none. */
export async function _epAttendPost(body: Omit<AttendingChange, 'recordId'>): Promise<AttendingChanged | null> {
  const answer = await ask(changeAttending, { recordId: openEvent(), ...body });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Could not add', msg: answer.error || 'unknown' });
    return null;
  }
  const { matched, created, linked, removed, unmatched, partners, partnerPeople, companies, note } = answer;
  const some = (names: readonly string[]): string => names.slice(0, mostNamed).join(', ') + (names.length > mostNamed ? ' …' : '');
  const parts = [
    matched && `${matched} matched`,
    created && `${created} created`,
    linked && `${linked} on the event`,
    removed && `${removed} removed`,
    unmatched.length > 0 && `not on file: ${some(unmatched)}`,
    partners.length > 0 && `left out, being partners: ${some(partners)}`,
  ].filter(Boolean);
  const invite = partnerPeople.length > 0 && {
    actionLabel: `Add their ${counted(partnerPeople.length, 'contact')}`,
    onclickJs: call('_epProspectAddAll', partnerPeople),
    duration: timeToAnswer,
  };
  showToast({ kind: 'success', title: `Companies attending: ${companies.length}`, msg: parts.join(' · ') || note, ...invite });
  await _epProsRerender();
  return answer;
}

export async function _epAttendAdd(): Promise<void> {
  const text = box<HTMLTextAreaElement>('epAttendText')?.value.trim() ?? '';
  if (!text) return void showToast({ kind: 'info', title: 'Paste the names first' });
  const sent = { text, create: box('epAttendCreate')?.checked === true };
  if (!(await _epAttendPost(sent))) return;
  const place = box<HTMLTextAreaElement>('epAttendText');
  if (!place) return;
  place.value = '';
  place.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Names the accounts that stand on a list. */
export async function _epAttendList(listId: string): Promise<void> {
  const list = await ask(recordLinks, { id: listId });
  if (!list.ok) return void showToast({ kind: 'error', title: 'The list could not be read', msg: list.error });
  await _epAttendPost({ ids: list.links.flatMap(({ id, entityType }) => (isAccount(entityType) ? id : [])) });
}

export async function _epAttendFile(input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  if (!file) return;
  input.disabled = true;
  try {
    await _epAttendPost({ base64: await base64Of(file), filename: file.name, create: false });
  } catch (error) {
    showToast({ kind: 'error', title: 'Could not read the file', msg: (error as Error).message || 'read failed' });
  } finally {
    Object.assign(input, { disabled: false, value: '' });
  }
}

/** Opens the reports to choose from, or closes them. */
export async function _epAttendFromReport(event: Event): Promise<void> {
  event.stopPropagation();
  if (box('epAttendRepPick')?.innerHTML) return show('epAttendRepPick', '');
  show('epAttendRepPick', 'Loading reports…');
  const answer = await ask(reportFiles, {});
  const files = answer.ok ? answer.files : [];
  const none =
    'No reports in Files › Reports yet — ask the chat "which of these are my accounts?" with the list pasted, and the report lands there.';
  if (!files.length) return show('epAttendRepPick', none);
  const day = (at: string): string => (at ? new Date(at).toLocaleDateString(undefined, { month: 'short', day: 'numeric' }) : '');
  const one = ({ id, filename, at }: (typeof files)[number]): Html =>
    row({ title: filename, figure: day(at), press: call('_epAttendPickReport', id, filename) });
  show('epAttendRepPick', html`${sectionHead({ title: 'Files › Reports — pick one' })}${files.map(one)}`);
}

export async function _epAttendPickReport(docId: string, name: string): Promise<void> {
  show('epAttendRepPick', `Reading ${name}…`);
  await _epAttendPost({ docId, create: false });
  show('epAttendRepPick', '');
}

export async function _epAttendRemove(id: string): Promise<void> {
  await _epAttendPost({ remove: [id] });
}

const limits = { perCompany: 3, maxCompanies: 25 };

async function confirmed(titles: string): Promise<boolean> {
  const whom = `Companies without contacts (all of them on your own Apollo key; the first 25 on the included lookups), 3 people each${titles && ` matching: ${titles}`}.`;
  const cost = 'Found people are imported as contacts and added as prospects. This spends Apollo credits.';
  return showConfirm('Search Apollo for people?', [whom, cost], 'Search');
}

const searching = (): unknown =>
  showToast({ id: 'epSearching', kind: 'info', title: 'Searching Apollo…', msg: 'A few seconds per company.' });
/** The events whose people are being looked up: the same search again would spend as much again. */
const underway = new Set<string>();

export async function _epAttendContacts(mode: string): Promise<void> {
  const titles = box('epAttendTitles')?.value.trim() ?? '';
  const [event, isSearch] = [openEvent(), mode === 'apollo'];
  if (isSearch && underway.has(event)) return void searching();
  if (isSearch && !(await confirmed(titles))) return;
  if (isSearch) {
    underway.add(event);
    searching();
  }
  const sent = { recordId: event, mode, ...(isSearch && { titles, ...limits }) };
  const answer = await ask(addAttendingContacts, sent).finally(() => underway.delete(event));
  dismissToast('epSearching');
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not add contacts', msg: answer.error || 'unknown' });
  const { prospectsAdded, prospects, searched = 0, found = 0, imported = 0, skipped = [] } = answer;
  const left = skipped.length ? ` · skipped: ${skipped.slice(0, 4).join('; ')}${skipped.length > 4 ? ' …' : ''}` : '';
  const looked = `${counted(searched, 'company', 'companies')} searched · ${found} found · ${imported} imported · ${prospectsAdded} added as prospects${left}`;
  const onFile = `${counted(prospectsAdded, 'contact')} added as prospects${prospects ? ` · ${prospects} on the list` : ''}`;
  showToast({ kind: 'success', title: 'Prospects', msg: isSearch ? looked : onFile });
  await _epProsRerender();
}
