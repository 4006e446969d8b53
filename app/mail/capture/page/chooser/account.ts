/** The account that a captured text is filed under, and the person whom a profile belongs to. */
import { ask } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, newId } from '#core/shared/records.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { resolveAccount, type NewCompany } from '../../shared/selection.ts';
import { _zvSelCapAcct, _zvSelCapPerson, _zvSelCapSugg, find, setAccount, setPerson, setSuggestion, shown, valueOf } from './state.ts';

const link = (label: string, press: ReturnType<typeof call>, id: string): Html =>
  button({ label, small: true, kind: 'quiet', press, more: { id } });

export function _zvSelCapAcctPaint(): void {
  on._zvSelCapContactFollowAcct();
  document.getElementById('zvSelCapAcctNew')?.remove();
  const name = find('zvSelCapAcctName');
  if (!name) return;
  if (_zvSelCapAcct) return void (name.textContent = _zvSelCapAcct.name || `#${_zvSelCapAcct.id}`);
  const company = _zvSelCapSugg?.newCompany;
  name.textContent = company?.name ? 'none yet' : 'none yet — pick one';
  if (!company?.name) return;
  const create = button({
    label: 'Create it',
    small: true,
    press: call('_zvSelCapCreateCompany', company, true),
    more: { id: 'zvSelCapAcctCreate' },
  });
  const offer = `${company.name} isn’t an account yet${company.domain && ` (${company.domain})`}`;
  find('zvSelCapAcctRow')?.insertAdjacentHTML('beforeend', html`<span id="zvSelCapAcctNew" class="row">${offer} ${create}</span>`.text);
}

export function _zvSelCapAcctRestore(): void {
  const row = find('zvSelCapAcctRow');
  if (!row) return;
  row.innerHTML = html`Account: <b id="zvSelCapAcctName"></b>${link('change', call('_zvSelCapAcctEdit'), 'zvSelCapAcctChg')}`.text;
  _zvSelCapAcctPaint();
}

export async function _zvSelCapAcctEdit(): Promise<void> {
  const capture = shown;
  if (typeof on._zvCompanyPick !== 'function') {
    const input = field({ label: 'Company name', bare: true, more: { id: 'zvSelCapAcctInp', placeholder: 'Company name' } });
    const row = find('zvSelCapAcctRow');
    if (row) row.innerHTML = html`Account: ${input}${link('Set', call('_zvSelCapAcctGo'), 'zvSelCapAcctSet')}`.text;
    find('zvSelCapAcctInp')?.addEventListener('keydown', ({ key }) => void (key === 'Enter' && on._zvSelCapAcctGo()));
    setTimeout(() => find('zvSelCapAcctInp')?.focus(), 30);
    return;
  }
  const guess = _zvSelCapAcct?.name || on._zvSelCapNameGuess();
  const picked = await on._zvCompanyPick({ title: 'Which account is this for?', allowCreate: true, guess });
  if (!picked || shown !== capture) return;
  if ('create' in picked) {
    await _zvSelCapCreateCompany({ name: picked.create, domain: '', url: '', phone: '', address: '' }, true);
    _zvSelCapAcctRestore();
    return;
  }
  setAccount({ id: picked.id, name: picked.name, isChosen: true });
  _zvSelCapAcctRestore();
}

/** Takes the typed name for an account, or offers to make one. */
export async function _zvSelCapAcctGo(): Promise<void> {
  const name = valueOf('zvSelCapAcctInp').trim();
  const capture = shown;
  if (!name) return;
  const answer = await ask(resolveAccount, { name });
  if (shown !== capture) return;
  if (answer.ok && 'id' in answer && answer.id) {
    setAccount({ id: answer.id, name, isChosen: true });
    return _zvSelCapAcctRestore();
  }
  if (await showConfirm(`No account named “${name}”. Create it and file this there?`)) {
    await _zvSelCapCreateCompany({ name, domain: '', url: '', phone: '', address: '' }, true);
  }
}

/** Whose account is being made: a second press makes no second one. */
const inMaking = new Set<string>();

const ofPlace = ['companyCity', 'companyState', 'companyZip'];

/** Makes the account; gives its id, or an empty text. Its street comes with the town that the text names. */
export async function _zvSelCapCreateCompany({ name, url, phone, address, domain }: NewCompany, asAccount: boolean): Promise<string> {
  const capture = shown;
  const companyName = name.trim();
  if (inMaking.has(companyName)) return '';
  inMaking.add(companyName);
  const used = { companyUrl: url, companyPhone: phone, companyAddress: address };
  const place = (address && _zvSelCapSugg?.fields.filter((row) => !row.ai && ofPlace.includes(row.key))) || [];
  const told = Object.fromEntries([...Object.entries(used).filter(([, value]) => value), ...place.map((row) => [row.key, row.value])]);
  const answer = await ask(saveRecord, {
    type: 'company',
    record: { id: newId('Comp-'), companyName, ...told, ...madeIn(on._zvUiMode(), 'company') } as AnyRecord,
  });
  inMaking.delete(companyName);
  const id = answer.ok ? answer.id : '';
  if (!id) {
    const msg = ('error' in answer && answer.error) || 'could not create';
    showToast({ kind: 'error', title: `Could not create ${companyName}`, msg });
    return '';
  }
  if (asAccount && shown === capture) {
    setAccount({ id, name: companyName });
    if (_zvSelCapSugg) {
      const { newCompany: _made, ...rest } = _zvSelCapSugg;
      setSuggestion({ ...rest, fields: rest.fields.filter(({ key }) => !(key in told)) });
    }
    _zvSelCapAcctRestore();
    on._zvSelCapSuggPaint();
  }
  const parts = [(domain || url) && `website ${domain || url}`, phone && `phone ${phone}`, address && 'address'].filter(Boolean);
  const msg = parts.join(' · ') || 'from the highlighted text';
  showToast({
    kind: 'success',
    title: `Created ${companyName}`,
    msg,
    actionLabel: 'Open the account',
    onclickJs: call('openCompanyById', id),
  });
  return id;
}

const profileName = (): string => _zvSelCapSugg?.linkedin?.displayName || _zvSelCapSugg?.linkedin?.nameGuess || '';

export function _zvSelCapPersonPaint(): void {
  const label = find('zvSelCapPersonLbl');
  if (!label) return;
  const title = _zvSelCapSugg?.linkedin?.headline ? ' + title' : '';
  const known = _zvSelCapPerson;
  const words = !known
    ? `Add ${profileName() || 'this person'} as a contact`
    : known.same
      ? `Already on ${known.name}`
      : `Set LinkedIn${title} on ${known.name}`;
  label.innerHTML =
    html`${words} ${link(known ? 'change' : 'or pick an existing one', call('_zvSelCapPersonEdit', event), 'zvSelCapPersonChg')}`.text;
}

/** The link stands in the label of a radio, which must not take the press. */
export async function _zvSelCapPersonEdit(press: Event): Promise<void> {
  press.preventDefault();
  press.stopPropagation();
  const capture = shown;
  const companyId = _zvSelCapAcct?.id;
  const guess = _zvSelCapPerson?.name || profileName();
  const picked = await on._zvContactPick({ title: 'Which person is this profile?', guess, ...(companyId && { companyId }) });
  if (!picked || shown !== capture) return;
  setPerson({ id: picked.id, name: picked.name });
  _zvSelCapPersonPaint();
}
