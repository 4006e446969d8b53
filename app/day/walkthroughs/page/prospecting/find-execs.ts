/** Finds those who decide at accounts that have few or no people on file. */
import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { findExecutives, type FoundPerson } from '#book/contacts/shared/found-people.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { addPeople, type ThinAccount, thinAccounts } from '../../shared/find-execs.ts';
import { _zvsWizFlow, type FlowState, partsOf, type Walkthrough, whatHappens } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';

/** What a search of one account gave. */
interface Found {
  staged: FoundPerson[];
  searched: boolean;
  unavailable: boolean;
  skipped: number;
  error?: string;
}
interface State extends FlowState {
  o: {
    companies: ThinAccount[];
    empty: number;
    pick: Set<string>;
    q: string;
    status: { [accountId: string]: 'searching' | 'done' | 'failed' };
    found: { [accountId: string]: Found };
    /** By account and person. */
    tick: Set<string>;
    running: boolean;
  };
}
type Options = State['o'];

/** How many accounts another page may hand over at once: each is a search by an AI. */
const mostGiven = 25;
const keyOf = (accountId: string, { entityId }: FoundPerson): string => `${accountId}|${entityId}`;
const picked = ({ companies, pick }: Options): ThinAccount[] => companies.filter(({ id }) => pick.has(id));

/** Those of an account whose tick was taken away are out of sight, and stay out. */
function chosen(options: Options): FoundPerson[] {
  const { found, tick } = options;
  return picked(options).flatMap(({ id }) => found[id]?.staged.filter((person) => tick.has(keyOf(id, person))) ?? []);
}

function accountLine({ id, name, domain, industry, contacts, hot, deals }: ThinAccount, isPicked: boolean): Html {
  const people = contacts ? kit.plural(contacts, 'person', 'people') : 'nobody on file';
  const about = [people, deals > 0 && kit.plural(deals, 'open deal'), hot && 'hot', industry, domain || 'no website'];
  return html`<div class="wiz-line">${checkbox({ label: name, checked: isPicked, change: call('_zvsFxPick', id, checked) })}<span class="muted cut">${about.filter(Boolean).join(' · ')}</span></div>`;
}

function accountsStep({ o }: State): Html {
  const { companies, empty, pick, q } = o;
  if (!companies.length)
    return html`${kit.help('No account is on file yet. Add companies first, or build a target list.')}
      ${kit.chip('Import a spreadsheet', call('_etImportInto', 'company'))} ${kit.chip('Build a target list', call('_zvsWizOpen', 'target_list'))}`;
  const shown = companies.filter(({ id, name, industry, domain }) => pick.has(id) || holds(`${name} ${industry} ${domain}`, q.trim()));
  const thin = empty
    ? `${kit.plural(empty, 'account')} of these ${empty === 1 ? 'has' : 'have'} nobody on file.`
    : 'Those with the fewest people come first.';
  return html`${kit.help(`${thin} Each one that you tick is searched by your AI.`)}
    ${field({ label: 'Filter', type: 'search', value: q, input: call('_zvsFxFilter', value), more: { id: 'zvsFxQ' } })}
    <div class="wiz-people">${shown.map((account) => accountLine(account, pick.has(account.id)))}</div>
    ${!shown.length && kit.help('No account fits.')}`;
}

function personLine(accountId: string, person: FoundPerson, isOn: boolean): Html {
  const { record, duplicates } = person;
  const name = personName(record) || displayName('contact', record) || 'Someone';
  const [title, email] = [firstText(record, 'jobTitle'), firstText(record, 'email')];
  const guessed = email && record['emailGuessed'] ? html` <span class="soon">(guessed from the domain)</span>` : '';
  const about = html`${email || 'no email found'}${guessed}${firstText(record, 'linkedIn', 'linkedin') && ' · LinkedIn'}
    ${duplicates.length > 0 && html` · <span class="soon">may already be in zovira</span>`}`;
  return html`<div class="wiz-line">${checkbox({
    label: title ? `${name} · ${title}` : name,
    checked: isOn,
    change: call('_zvsFxTick', keyOf(accountId, person)),
  })}<span class="muted cut">${about}</span></div>`;
}

function foundAt({ id, name }: ThinAccount, { found, status, tick, running }: Options): Html {
  const here = found[id];
  const told = [
    here?.unavailable && 'Your AI could not search the web, and without it a name would be a guess.',
    here &&
      here.skipped > 0 &&
      `${kit.plural(here.skipped, 'person', 'people')} found who ${here.skipped === 1 ? 'is' : 'are'} on file already.`,
  ].filter(Boolean);
  const people = here?.staged.map((person) => personLine(id, person, tick.has(keyOf(id, person))));
  const failed = here && (here.error || here.unavailable) && !running;
  // The search ends where the user leaves these steps.
  const isLeft = !running && !status[id];
  const state = status[id] === 'searching' ? 'Searching…' : here ? '' : isLeft ? 'Not searched yet' : 'Waits for its turn';
  return html`<section class="wiz-block">${kit.lbl(name)}${state && html`<p class="muted" role="status">${state}</p>`}
    ${here?.error && html`<p class="soon" role="alert">${here.error}</p>`}${people}
    ${here && !here.error && !here.unavailable && !here.staged.length && kit.help('Nobody new was found.')}${told.length > 0 && kit.help(told.join(' '))}
    ${(failed || isLeft) && html`<p class="wiz-beside">${kit.chip(isLeft ? 'Search' : 'Search again', call('_zvsFxAgain', id))}</p>`}</section>`;
}

const flow = _zvsWizFlow<State>({
  key: 'find_execs',
  said: 'finding executives',
  title: 'Find new executives',
  onStep: '_zvsFxStep',
  async open({ companyId, companyIds = [] }: { companyId?: string; companyIds?: string[] }) {
    const given = [...new Set([companyId, ...companyIds].filter((id) => id !== undefined && id !== ''))].slice(0, mostGiven) as string[];
    const answer = await ask(thinAccounts, { ids: given.join(',') });
    if (!answer.ok) return answer;
    const { companies, empty } = answer;
    return { o: { companies, empty, pick: new Set(given), q: '', status: {}, found: {}, tick: new Set(), running: false } };
  },
  async again({ o }) {
    const answer = await ask(thinAccounts, { ids: [...o.pick].join(',') });
    if (answer.ok) Object.assign(o, { companies: answer.companies, empty: answer.empty });
  },
  steps: [
    { label: 'Which accounts', needs: ({ o }) => !picked(o).length && 'Tick at least one account.', draw: accountsStep },
    {
      label: 'Who was found',
      needs: ({ o }) => !chosen(o).length && 'Tick the people you want added, or go back and search more accounts.',
      draw: ({ o }) => html`${picked(o).map((account) => foundAt(account, o))}`,
      forward: ({ o }) => (o.running ? null : { label: '', press: call('_zvsFxStep', 3) }),
    },
    {
      label: 'Here’s what happens',
      draw({ o }) {
        const people = chosen(o);
        const guessed = people.filter(({ record }) => record['emailGuessed']).length;
        return whatHappens([
          `${people.length === 1 ? '1 person added as a contact, on' : `${people.length} people added as contacts, each on`} their account.`,
          guessed > 0 && `${kit.plural(guessed, 'address', 'addresses')} guessed from the domain: check before you write.`,
          'Nobody is written to.',
        ]);
      },
      forward: () => ({ label: 'Add them', press: call('_zvsFxGo') }),
    },
  ],
  done: {
    title: ({ parts = [] }) => (parts.every(({ ok }) => ok !== false) ? 'They are on file' : 'Not everybody was added'),
    buttons: () => [
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome'), true),
      kit.btn(on._zvsWizCtx(), 'Search more accounts', call('_zvsWizOpen', 'find_execs')),
    ],
  },
});
export const findExecs: Walkthrough = flow.walkthrough;

async function searchOne(state: State, id: string): Promise<void> {
  const { o } = state;
  o.status[id] = 'searching';
  flow.update(state, {});
  const answer = await ask(findExecutives, { companyId: id });
  if (answer.ok) {
    const staged = answer.staged.filter(({ entityId }) => entityId);
    o.found[id] = { staged, searched: answer.webSearchUsed, unavailable: answer.searchUnavailable, skipped: answer.skipped };
    for (const person of staged) if (!person.duplicates.length) o.tick.add(keyOf(id, person));
  } else o.found[id] = { staged: [], searched: false, unavailable: false, skipped: 0, error: kit.err(answer) };
  o.status[id] = answer.ok ? 'done' : 'failed';
}

/** One account after another, as they are ticked by then; what was searched before is not searched again. */
async function search(state: State): Promise<void> {
  const { o } = state;
  const next = (): ThinAccount | undefined => picked(o).find(({ id }) => !o.found[id] && !o.status[id]);
  o.running = true;
  for (let account = next(); account && flow.mine() === state; account = next()) await searchOne(state, account.id);
  o.running = false;
  flow.update(state, {});
}

export async function _zvsFxStep(to: number): Promise<void> {
  const state = flow.mine();
  // The Back above the steps leads away from a search, and this back to it.
  const isBackToIt = state?.step === 1 && to === 2;
  if (!state || (state.o.running && !isBackToIt)) return;
  flow.step(to);
  if (state.step === 2 && !state.error && !state.o.running) await search(state);
}

/** Searches an account again whose search failed, or goes on where the search ended. */
export async function _zvsFxAgain(id: string): Promise<void> {
  const state = flow.mine();
  if (!state || state.o.running) return;
  delete state.o.found[id];
  delete state.o.status[id];
  await search(state);
}

/** The list holds some of the accounts on file; a name that is typed is looked for among all. */
const others = typedSearch(
  250,
  (q) => ask(thinAccounts, { q }),
  (answer) => {
    const state = flow.mine();
    if (!answer.ok || !state) return;
    const { o } = state;
    const listed = new Set(o.companies.map(({ id }) => id));
    o.companies = [...o.companies, ...answer.companies.filter(({ id }) => !listed.has(id))];
    flow.update(state, {});
  },
);

export function _zvsFxFilter(typed: string): void {
  flow.set('q', typed);
  if (typed.trim()) others.search(typed);
  else others.cancel();
}
export function _zvsFxPick(id: string, isOn: boolean): void {
  flow.change(({ o }) => (isOn ? o.pick.add(id) : o.pick.delete(id)), false);
}
export function _zvsFxTick(key: string): void {
  flow.change(({ o }) => o.tick.delete(key) || o.tick.add(key), false);
}

export async function _zvsFxGo(): Promise<void> {
  const state = flow.mine();
  if (!state) return;
  const people = chosen(state.o).map(({ entityId, record }) => ({ entityId, record }));
  await flow.press(`Adding ${kit.plural(people.length, 'contact')}…`, async () => partsOf(await ask(addPeople, { people })));
}
