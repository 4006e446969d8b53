import { fillRows } from '#core/page/late-rows.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { openDirectory } from './directory.ts';
import { idOf, type Person } from './same-people.ts';

/**
 * Who is ticked on the open record's card: their ids, with the address of each, which two may share. A page that is drawn
 * anew ticks them again; another record begins with nobody.
 */
const _zvCsel = { rec: '', on: new Map<string, string>() };

function _zvCselRec(): string {
  const page = on._entityDetailState;
  return page ? `${page.type}:${page.id}` : '';
}

function boxes(): HTMLInputElement[] {
  fillRows(document);
  return [...document.querySelectorAll<HTMLInputElement>('.entity-contact-chk')];
}

export function _zvCselSync(): void {
  _zvCsel.rec = _zvCselRec();
  _zvCsel.on = new Map(
    boxes().flatMap(({ checked, dataset }) =>
      checked && dataset['cid'] ? [[dataset['cid'], (dataset['email'] ?? '').toLowerCase()] as const] : [],
    ),
  );
}

export function _zvCselHas(email: string): boolean {
  return _zvCsel.rec === _zvCselRec() && [..._zvCsel.on.values()].includes(email.toLowerCase());
}

export const isTicked = ({ member }: Person): boolean => _zvCsel.rec === _zvCselRec() && _zvCsel.on.has(idOf(member));

export function _zvCselCount(): number {
  return _zvCsel.rec === _zvCselRec() ? _zvCsel.on.size : 0;
}

export function _zvCselLabel(): string {
  return _zvCselCount() ? `${_zvCselCount()} selected` : 'all';
}

export function _entityContactsOnCheck(): void {
  _zvCselSync();
  const all = document.querySelector<HTMLInputElement>('#entityContactsAll');
  const count = document.getElementById('entityContactsSelCount');
  if (count) count.textContent = _zvCselLabel();
  if (!all) return;
  all.checked = boxes().every(({ checked }) => checked);
  all.classList.toggle('part', !all.checked);
}

export function _entityContactsTickAll(ticked: boolean): void {
  for (const box of boxes()) box.checked = ticked;
  _entityContactsOnCheck();
}

/** The addresses of the people who are ticked. */
export function _entitySelectedContactEmails(): string[] {
  return boxes().flatMap(({ checked, dataset }) => (checked && dataset['email'] ? [dataset['email']] : []));
}

/** Says so where nobody who is ticked can be written to: the others, who are not, must not get their mail. */
export function _zvCselNoAddress(): boolean {
  const isSo = boxes().some(({ checked }) => checked) && !_entitySelectedContactEmails().length;
  if (isSo) on.showToast({ kind: 'warning', title: 'Who is ticked has no email address', msg: 'Open their page to add one.' });
  return isSo;
}

/** The records that stand for those who are ticked. */
export const tickedIds = (): string[] => boxes().flatMap(({ checked, dataset }) => (checked && dataset['cid']) || []);

export function tickedPeople(): { id: string; email: string }[] {
  return boxes().flatMap(({ checked, dataset }) =>
    checked ? [{ id: dataset['addressOf'] || dataset['cid'] || '', email: dataset['email'] ?? '' }] : [],
  );
}

/** The engage window's button says how many it enrols. */
export function _zvEngEnrollLabel({ length }: readonly string[]): void {
  const enrol = document.querySelector<HTMLButtonElement>('#engEnrollBtn');
  if (!enrol) return;
  enrol.textContent = length ? `Enroll ${counted(length, 'contact')}` : 'Enroll';
  enrol.disabled = !length;
}

export function engage(mode: 'email' | 'enroll', emails: readonly string[], roomId?: string): void {
  try {
    on._openEntityEngageModal(mode, [...new Set(emails)], roomId);
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Could not open the composer', msg: error instanceof Error ? error.message : String(error) });
  }
}

/** Writes to, or enrols, the ticked people, or everybody on the card when nobody is. */
export function _entityEngageCard(mode: 'email' | 'enroll', roomId?: string): void {
  const ticked = _entitySelectedContactEmails();
  if (_zvCselNoAddress()) return;
  const to = ticked.length ? ticked : boxes().flatMap(({ dataset }) => dataset['email'] || []);
  engage(mode, to.length ? to : Object.keys(openDirectory()), roomId);
}
