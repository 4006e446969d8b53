/** Fills the account from outside: an audit of its website, how well it fits, and facts from its site and from Apollo. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { lineIsIdle } from '#core/page/footer-line.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty } from '#core/page/kit.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { analyzeCompany, auditSite } from '#book/companies/shared/analysis.ts';
import { enrichContacts } from '#book/companies/shared/apollo-runs.ts';
import { apolloCompany, enrichCompany, type Filled } from '#book/companies/shared/enrich.ts';
import { apolloName, apolloPeople, type ApolloPerson, importApolloPeople } from '#book/contacts/shared/apollo-people.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _ddState } from '../state.ts';
import { showAgain } from './place.ts';
import { workspaceActions } from './workspace.ts';

interface Subject {
  companyId: string;
  name: string;
  url: string;
}
function subject(): Subject | null {
  const { companyId, entityType, record = {} } = _ddState;
  if (!companyId || entityType !== 'company') return null;
  return { companyId, name: firstText(record, 'companyName', 'name'), url: firstText(record, 'companyUrl', 'url') };
}
const isHere = ({ companyId }: Subject): boolean => _ddState.companyId === companyId;

/** A run costs credits or a minute of an AI: pressed again meanwhile, it is not begun twice. */
function onceAtATime(run: (about: Subject) => Promise<void>): () => Promise<void> {
  const running = new Set<string>();
  return async () => {
    const about = subject();
    if (!about || running.has(about.companyId)) return;
    running.add(about.companyId);
    await run(about).finally(() => running.delete(about.companyId));
  };
}

/** Reads the open section again; without one, the account's standing. */
const openAgain = (): Promise<void> => showAgain(_ddState.section || 'analysis');

type Status = Pick<ReturnType<typeof on._procStatus>, 'done' | 'error'>;

/** Tells of a run in the footer's line; while that speaks of something else, in a notice, whose place the outcome takes. */
function begin(first: string): Status {
  const isFree = lineIsIdle();
  const status = on._procStatus(first);
  const begun = isFree ? {} : { id: showToast({ kind: 'info', title: first }) };
  return {
    done(message = '') {
      status.done(message);
      if (!isFree) showToast({ ...begun, kind: 'success', title: message });
    },
    // A failure must be seen.
    error(message = '') {
      status.error(message);
      showToast({ ...begun, kind: 'error', title: message });
    },
  };
}

export const _ddRunLighthouse: () => Promise<void> = onceAtATime(async (about) => {
  if (!about.url) return void showToast({ kind: 'error', title: 'No URL on this account' });
  const audit = ask(auditSite, { entityType: 'company', entityId: about.companyId, url: about.url });
  const answer = await tellWhile({ kind: 'info', title: 'Running Lighthouse…' }, audit);
  showToast(answer.ok ? { kind: 'success', title: 'Lighthouse done' } : { kind: 'error', title: answer.error || 'Failed' });
  if (answer.ok && isHere(about)) await showAgain('analysis');
});

export const _ddRunIcp: () => Promise<void> = onceAtATime(async (about) => {
  const answer = await tellWhile({ kind: 'info', title: 'Scoring ICP…' }, ask(analyzeCompany, about));
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Failed' });
  const { icpScore, icpGrade } = answer;
  const scored = icpScore === undefined ? '' : ` (${icpScore}/100)`;
  showToast({ kind: 'success', title: `ICP scored${icpGrade ? ` · ${icpGrade}${scored}` : ''}` });
  if (!isHere(about)) return;
  if (icpScore !== undefined) take({ icpScore, ...(icpGrade && { icpGrade }) });
  await openAgain();
});

/** Puts what was filled onto what is on screen. */
function take(filled: Filled): void {
  const row = _ddState.companies.find(({ id }) => id === _ddState.companyId);
  Object.assign(_ddState.record ?? {}, filled);
  if (row) Object.assign(row, filled);
  on._ddRenderHeader();
}

export const _ddEnrich: () => Promise<void> = onceAtATime(async (about) => {
  if (!about.name && !about.url)
    return void showToast({ kind: 'error', title: 'Add a name or website first — enrichment needs one to work from' });
  const status = begin('Enriching from the website…');
  const answer = await ask(enrichCompany, about);
  if (!answer.ok) return status.error(answer.error || 'Enrich failed');
  const { filled, fetched, apollo } = answer;
  const count = Object.keys(filled).length;
  const parts = [
    count ? `${counted(count, 'field')} filled` : 'No empty fields to fill',
    fetched ? '' : ' (site unreachable — from general knowledge)',
    apollo ? ` · ${apollo.provider || 'Apollo'} matched ${apollo.name}` : '',
  ];
  status.done(`Enriched — ${parts.join('')}`);
  if (!isHere(about)) return;
  take(filled);
  on._ddCompaniesHtml();
  await showAgain('details');
});

export const _ddApolloEnrich: () => Promise<void> = onceAtATime(async (about) => {
  const status = begin('Enriching from Apollo…');
  const answer = await ask(apolloCompany, { companyId: about.companyId });
  if (!answer.ok) return status.error(answer.error || 'Apollo enrich failed');
  const { filled, matched, org } = answer;
  const named = org?.name ? ` ${org.name}` : '';
  const nothing = matched
    ? `Apollo matched${named} - every mapped field is already filled (see the note on the record)`
    : 'No Apollo match for this company';
  const keys = Object.keys(filled);
  status.done(`Apollo — ${keys.length ? `Filled: ${keys.map(labelOf).join(', ')}` : nothing}`);
  if (!isHere(about)) return;
  take(filled);
  await showAgain('details');
});

export const _ddApolloContacts: () => Promise<void> = onceAtATime(async (about) => {
  const question = 'Enrich every contact on this account from Apollo?';
  if (!(await on.showConfirm(question, ['Each matched contact spends Apollo credits.'], 'Enrich'))) return;
  const status = begin('Enriching contacts from Apollo…');
  const answer = await ask(enrichContacts, { companyId: about.companyId });
  if (!answer.ok) return status.error(answer.error || 'Apollo enrich failed');
  status.done(`Apollo — Updated ${answer.enriched} of ${counted(answer.total, 'contact')}`);
  if (isHere(about)) await openAgain();
});

interface Found {
  companyId: string;
  people: ApolloPerson[];
  page: number;
  pages: number;
  /** Those ticked, on this page or another, by their id. */
  picked: Map<string, ApolloPerson>;
}
/** The people whom Apollo lists at the account, while they are offered. */
export let _apolloFindState: Found | null = null;

function tickedPeople(): Found['picked'] {
  const { people = [], picked = new Map() } = _apolloFindState ?? {};
  for (const { checked, dataset } of document.querySelectorAll<HTMLInputElement>('.apPick')) {
    const person = people[Number(dataset['i'])];
    if (person && checked) picked.set(person.id, person);
    else if (person) picked.delete(person.id);
  }
  return picked;
}

function pickerHtml(): Html {
  const { people = [], page = 1, pages = 1, picked } = _apolloFindState ?? {};
  const one = (person: ApolloPerson, at: number): Html =>
    html`<div class="li">${checkbox({ label: apolloName(person), checked: picked?.has(person.id), more: { class: 'chk apPick', 'data-i': at } })}<span class="muted cut">${person.title}</span></div>`;
  const turn = (label: string, to: number): Html =>
    button({ label, small: true, disabled: to < 1 || to > pages, press: call('_ddApolloFind', to) });
  return html`${people.length ? people.map(one) : empty({ text: 'Apollo lists nobody at this account.' })}
    <p class="dd-acts">${pages > 1 && html`${turn('Previous', page - 1)}<span class="muted">${page} of ${pages}</span>${turn('Next', page + 1)}`}
      <span class="grow"></span>${button({ label: 'Add the ticked people', kind: 'primary', press: call('_apolloImportGo', element) })}</p>`;
}

/** Searches Apollo for people at the account, whom the user may tick; with a page, it turns there. */
export async function _ddApolloFind(turnTo?: number): Promise<void> {
  const about = subject();
  if (!about) return;
  const page = turnTo ?? 1;
  const picked = turnTo ? tickedPeople() : new Map<string, ApolloPerson>();
  const status = begin('Searching Apollo…');
  const answer = await ask(apolloPeople, { companyId: about.companyId, page });
  if (!answer.ok) return status.error(answer.error || 'Search failed');
  status.done(`Apollo — ${counted(answer.people.length, 'person', 'people')} found`);
  // On another account's page they would be taken for its people.
  if (!isHere(about)) return;
  _apolloFindState = { companyId: about.companyId, people: answer.people, page, pages: answer.totalPages ?? 1, picked };
  on._ddModal('People at this account', pickerHtml());
}

export async function _apolloImportGo(pressed?: HTMLButtonElement): Promise<void> {
  const people = [...tickedPeople().values()];
  if (!people.length || !_apolloFindState) return void showToast({ kind: 'error', title: 'Tick at least one person to import' });
  // Each person costs a credit, and some seconds.
  const done = atWork(pressed, 'Adding…');
  const answer = await ask(importApolloPeople, { companyId: _apolloFindState.companyId, people });
  done();
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Import failed' });
  const { created, skipped, notRevealed = [], revealError } = answer;
  const msg = [
    `${created.length} added`,
    skipped.length && `${skipped.length} already in the CRM`,
    notRevealed.length && `${notRevealed.length} not revealed${revealError ? ` (${revealError})` : ''}`,
  ];
  showToast({ kind: created.length || skipped.length ? 'success' : 'error', title: 'Apollo import', msg: msg.filter(Boolean).join(', ') });
  on._ddCloseModal();
  await openAgain();
}

workspaceActions.push(
  { label: 'Fill in from the website', icon: 'wand', companiesOnly: true, press: () => call('_ddEnrich') },
  { label: 'Fill in from Apollo', icon: 'building', companiesOnly: true, press: () => call('_ddApolloEnrich') },
  { label: 'Enrich contacts from Apollo', icon: 'users', companiesOnly: true, press: () => call('_ddApolloContacts') },
  { label: 'Find people in Apollo', icon: 'search', companiesOnly: true, press: () => call('_ddApolloFind') },
  { label: 'Score the fit', icon: 'target', companiesOnly: true, press: () => call('_ddRunIcp') },
  { label: 'Audit the website', icon: 'globe', companiesOnly: true, press: () => call('_ddRunLighthouse') },
);
