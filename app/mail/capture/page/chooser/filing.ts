/** What becomes of a captured text: fields and notes of an account, people, a profile, a list or a meeting. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { oneRecord, saveFieldValue, saveRecord } from '#book/records/shared/record-routes.ts';
import { addContact } from '#mail/inbox/shared/routes.ts';
import { fromCapture } from '../../shared/capture.ts';
import type { AccountRef, PendingCapture } from '../../shared/selection.ts';
import { fileList } from './list.ts';
import { fileMeeting } from './meeting.ts';
import * as state from './state.ts';
import { shut } from './chooser.ts';

const pollAgainMs = 500;

/** Closes the window of a capture; the user may have closed it meanwhile, and another stands there. */
function shutOf(capture: PendingCapture): void {
  if (state.shown === capture) shut();
}

/** The text is filed: the next one that waits may show. */
async function finish(capture: PendingCapture): Promise<void> {
  shutOf(capture);
  await on._zvSelCapResolve(capture.id ?? '', 'done');
  setTimeout(() => void on._zvSelCapPoll(), pollAgainMs);
}

export async function _zvSelCapApply(capture: PendingCapture, known?: AccountRef): Promise<void> {
  const account: typeof state._zvSelCapAcct = state._zvSelCapAcct ?? known;
  const at = account && { companyId: account.id, ...(account.isChosen && { explicitHint: true }) };
  const ticked = [...(state.modal()?.querySelectorAll<HTMLInputElement>('.zvSelCapPick') ?? [])].filter(
    (box) => box.checked && !box.disabled,
  );
  const people = ticked.flatMap((box) => state._zvSelCapPpl[Number(box.dataset['i'])] ?? []);
  if (!people.length) return void showToast({ kind: 'info', title: 'Nothing selected', msg: 'Tick at least one person first.' });
  let [added, already, failed] = [0, 0, 0];
  for (const { email = '', name = '', jobTitle = '', phone = '', mobile = '', company = '' } of people) {
    const answer = await ask(addContact, { email, name, jobTitle, phone, mobile, company, source: fromCapture, ...at });
    if (!answer.ok) failed += 1;
    else if (answer.already) already += 1;
    else added += 1;
  }
  const parts = [added && `${added} added`, already && `${already} already in zovira`, failed && `${failed} failed`].filter(Boolean);
  const msg = added ? 'Filed by email domain — open the account pages to see them.' : undefined;
  showToast({ kind: failed && !added ? 'error' : 'success', title: `Contacts: ${parts.join(', ') || 'no change'}`, msg });
  if (added || already) await finish(capture);
  else shutOf(capture);
}

async function fileProfile(): Promise<boolean> {
  const { displayName = '', nameGuess = '', headline = '', profileUrl = '' } = state._zvSelCapSugg?.linkedin ?? {};
  const person = state._zvSelCapPerson;
  const failed = (error: string): false => {
    showToast({ kind: 'error', title: 'The profile was not saved', msg: error });
    return false;
  };
  if (person) {
    const stored = await ask(oneRecord, { type: 'contact', id: person.id });
    if (!stored.ok) return failed(stored.error);
    const writes = [
      ...(profileUrl ? [['linkedIn', profileUrl] as const] : []),
      ...(headline && !stored.record['jobTitle'] ? [['jobTitle', headline] as const] : []),
    ];
    for (const [key, value] of writes) {
      const saved = await ask(saveFieldValue, { entityType: tableName('contact'), entityId: person.id, key, value });
      if (!saved.ok) return failed(saved.error);
    }
    showToast({ kind: 'success', title: `LinkedIn set on ${person.name}` });
    return true;
  }
  const name = (displayName || nameGuess).trim();
  if (!name) return failed('The text names nobody. Pick an existing contact.');
  const account = state._zvSelCapAcct;
  const employer = state._zvSelCapSugg?.newCompany?.name;
  const { first: firstName, last: lastName } = splitName(name);
  const record = {
    id: newId('Cont-'),
    firstName,
    lastName,
    linkedIn: profileUrl,
    jobTitle: headline,
    ...(account
      ? { companyId: account.id, company: account.name }
      : { ...madeIn(on._zvUiMode(), 'contact'), ...(employer && { company: employer }) }),
  };
  const saved = await ask(saveRecord, { type: 'contact', record: record as AnyRecord });
  if (!saved.ok) return failed(saved.error);
  showToast({
    kind: 'success',
    title: `Added ${name}`,
    actionLabel: 'Open',
    onclickJs: call('_openEntityPage', 'contact', saved.id),
  });
  return true;
}

/** Writes the ticked fields; gives why one could not be. */
async function fileFields(account: AccountRef): Promise<string> {
  const ticked = new Set(
    [...(state.find('zvSelCapSugg')?.querySelectorAll<HTMLInputElement>('input:checked') ?? [])].map((box) => box.dataset['row']),
  );
  const { fields = [], dealFields = [] } = state._zvSelCapSugg ?? {};
  for (const { key, value } of fields.filter((row) => ticked.has(`field:${row.key}:${row.value}`))) {
    const saved = await ask(saveFieldValue, { entityType: tableName('company'), entityId: account.id, key, value });
    if (!saved.ok) return saved.error;
  }
  // An account may have several deals: which one is meant is the user's to say.
  const ofDeal = dealFields.filter((row) => ticked.has(`deal:${row.key}:${row.value}`)).map(({ label, value }) => `${label}: ${value}`);
  if (ofDeal.length && !(await on._selCtxNoteDo(account, 'intel', `About a deal\n${ofDeal.join('\n')}`)))
    return 'The note about the deal was not saved.';
  return '';
}

async function fileOnAccount(account: AccountRef): Promise<boolean> {
  const [dest, text, facts] = [state._zvSelCapDest, state.textOf(), state._zvSelCapSugg?.ai?.facts ?? []];
  // The tick counts only while it is on screen.
  const withAi = facts.length > 0 && state.find('zvSelCapAiRow')?.hidden === false && state.isTicked('zvSelCapAiNote');
  if (dest === 'account') {
    const append = state.isTicked('zvSelCapAppend');
    const why = await fileFields(account);
    if (why) {
      showToast({ kind: 'error', title: 'Could not update the account', msg: why });
      return false;
    }
    if (append && !(await on._selCtxAcctDo(account, text))) return false;
    if (!append) showToast({ kind: 'success', title: `Updated ${account.name || 'the account'}` });
  } else if (!(await on._selCtxNoteDo(account, dest === 'intel' ? 'intel' : '', text))) return false;
  if (withAi) await on._selCtxNoteDo(account, 'intel', facts.join('\n'));
  return true;
}

/** Files the text where the chosen tab says. Until that is done, the window stays as it is. */
export async function _zvSelCapFile(): Promise<void> {
  const [capture, account, dest] = [state.shown, state._zvSelCapAcct, state._zvSelCapDest];
  const pressed = state.find<HTMLButtonElement>('zvSelCapFileBtn');
  if (!capture || pressed?.disabled) return;
  if (['account', 'intel', 'note'].includes(dest) && !account) {
    return void showToast({ kind: 'warning', title: 'Which account is this for?', msg: 'Pick an account first.' });
  }
  if (pressed) pressed.disabled = true;
  try {
    if (dest === 'people') return await on._zvSelCapApply(capture, account);
    const ways: { readonly [key: string]: () => Promise<boolean> } = { meeting: fileMeeting, profile: fileProfile, list: fileList };
    const isFiled = await (ways[dest]?.() ?? fileOnAccount(account!));
    if (isFiled) await finish(capture);
  } finally {
    if (pressed) pressed.disabled = false;
  }
}
