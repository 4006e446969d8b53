import { _zvCardRefresh } from './card-refresh.ts';
import { expose, on, wrap } from './handlers.ts';

type StagedPerson = (typeof on)['_aiaStaged'][number];

/** The people whom this window has added from a list of suggestions, by record id. */
export const _zvPeopleAdded: Set<string> = new Set();
declare module './handlers.ts' {
  interface Handlers {
    readonly _zvPeopleAdded: typeof _zvPeopleAdded;
  }
}
expose({ _zvPeopleAdded });
const skipped = new Set<string>();
/** Whose Add button was pressed last, while their review is open. */
let pending: { id: string; since: number } | undefined;
let sweeping: ReturnType<typeof setInterval> | undefined;

const lists = [
  { add: '_aiaAddStaged', staged: '_aiaStaged' },
  { add: '_ddRecAdd', staged: '_ddRecStaged' },
] as const;
const looks = {
  added: { text: '✓ Added', title: 'Added as a contact', disabled: true },
  skipped: { text: 'Skipped', title: 'Passed over', disabled: true },
  open: { text: '+ Add', title: '', disabled: false },
};

function mark(button: HTMLButtonElement, state: keyof typeof looks): void {
  const { text, title, disabled } = looks[state];
  if (button.textContent !== text) button.textContent = text;
  button.title = title;
  button.disabled = disabled;
  button.classList.toggle('added', state === 'added');
}

function reviewShows(): boolean {
  return document.getElementById('confirmCreateModal')?.checkVisibility() ?? false;
}

function markPerson(button: HTMLButtonElement, person: StagedPerson | undefined): void {
  const id = person?.entityId;
  if (!id) return;
  if (_zvPeopleAdded.has(id)) mark(button, 'added');
  else if (skipped.has(id)) mark(button, 'skipped');
  else if (button.disabled && button.textContent === '…' && id !== pending?.id) mark(button, 'open');
}

/** Marks everyone who was dealt with, however often the lists are drawn anew. */
function sweep(): void {
  if (pending && Date.now() - pending.since > 1500 && !reviewShows()) pending = undefined;
  for (const { add, staged } of lists) {
    for (const button of document.querySelectorAll<HTMLButtonElement>(`button[onclick^="${add}("]`)) {
      const index = /\((\d+)/.exec(button.getAttribute('onclick') ?? '')?.[1];
      markPerson(button, on[staged]?.[Number(index ?? -1)]);
    }
  }
}

function noteAdd(person: StagedPerson | undefined): void {
  if (person?.entityId) pending = { id: person.entityId, since: Date.now() };
  sweeping ??= setInterval(sweep, 700);
}

function settle(id: string, into: Set<string>): void {
  into.add(id);
  if (pending?.id === id) pending = undefined;
}

/** Whether a saved record is a contact of the company whose page is open. */
function belongsHere(type: string, saved: Record<string, unknown> = {}): boolean {
  const page = on._entityDetailState;
  const company = page && (page.record['companyId'] || page.record['id'] || page.id);
  return type === 'contact' && Boolean(company) && saved['companyId'] === company;
}

for (const { add, staged } of lists) {
  wrap(add, 'added people', (before) => (index, button) => {
    noteAdd(on[staged]?.[index]);
    return before(index, button);
  });
}
wrap('_ccmNavigateToRecord', 'added people', (before) => (type, id, record) => {
  if (id === pending?.id) settle(id, _zvPeopleAdded);
  if (!belongsHere(type, record)) return before(type, id, record);
  sweep();
  return _zvCardRefresh(['contacts']).then(() => undefined);
});
wrap('_ccmConfirm', 'added people', (before) => async () => {
  const id = on._ccmState?.entityId;
  await before();
  const movedOn = on._ccmState?.entityId !== id;
  if (id && movedOn && (!reviewShows() || on._ccmDone?.includes(id))) settle(id, _zvPeopleAdded);
  sweep();
});
wrap('_ccmReject', 'added people', (before) => async () => {
  const id = on._ccmState?.entityId;
  await before();
  if (id) settle(id, skipped);
  sweep();
});
