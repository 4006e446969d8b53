// Target accounts, worked one by one or many at once.
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { idFields, mostBulkIds, mostListedNames, nameParts } from '#zones/hub/shared/work-forms.ts';
import { STATE_WORDS, STATES, type TargetState, type WorkAccount } from '#zones/hub/shared/work.ts';
import { act, element } from '../base/act.ts';
import { typedIn } from '../base/controls.ts';
import { nowText } from '../base/dates.ts';
import { tell } from '../base/dialogs.ts';
import { card, chip, choice, dotted, form, inRow, input, line, submit, table, textBox, type Content, type Markup } from '../base/markup.ts';
import { accountLink, accountOf, heldWork, readerName, wzFmtD, wzSend } from './send.ts';
import { sendFolded } from './suggestions.ts';
import { addingFold } from './tools.ts';

const stateOptions = STATES.map((state) => [state, STATE_WORDS[state]] as const);

export const targetAccounts = (): WorkAccount[] => heldWork().accounts?.filter(({ target }) => target) ?? [];

/** Keyed by its state, so that it follows a change made elsewhere. */
export function stateChoice({ cid, name, target }: WorkAccount): Markup {
  if (!target) return '';
  return choice('', `Where ${name} stands`, stateOptions, target.state, {
    'data-key': `${cid} ${target.state}`,
    onchange: act('wzTarget', element, cid),
  });
}

function holdState(account: WorkAccount | undefined, state: string): void {
  if (account?.target) account.target = { state: state as TargetState, by: readerName(), at: nowText() };
}

export async function wzTarget(chooser: HTMLSelectElement, accountId: string): Promise<void> {
  const state = chooser.value;
  if (await wzSend('wz_target', { accountId, state })) holdState(accountOf(accountId), state);
  else chooser.value = accountOf(accountId)?.target?.state ?? 'new';
}

export function targetsCard(): Markup {
  const rows = targetAccounts().map((account) => [
    html`<label class="zp-row"><input${attributes({ type: 'checkbox', name: 'ids', value: account.cid, 'data-key': account.cid, 'aria-label': `Choose ${account.name}` })}>${accountLink(account.cid, account.name)}</label>`,
    stateChoice(account),
    dotted(account.target?.by, wzFmtD(account.target?.at)),
  ]);
  const all: Html = html`<label class="zp-tick"><input type="checkbox" onchange="${act('wzChooseAll', element)}"> All</label>`;
  const bulk = inRow(
    all,
    choice('state', 'New state', [['', 'State stays'], ...stateOptions]),
    input('text', 'A note for each', { maxlength: 300 }),
    submit('Apply to the chosen'),
  );
  return card('Targets', form(act('wzBulk', element), [bulk, table(['Account', 'Where it stands', 'Moved'], rows)]));
}

export function wzChooseAll(all: HTMLInputElement): void {
  for (const box of all.form?.querySelectorAll<HTMLInputElement>('[name="ids"]') ?? []) box.checked = all.checked;
}

export async function wzBulk(list: HTMLFormElement): Promise<void> {
  const ids = new FormData(list).getAll('ids').map(String);
  const { state, text } = typedIn(list, 'state', 'text');
  if (!ids.length || (!state && !text)) return tell('Choose some accounts, then a state or a note for them.');
  if (ids.length > mostBulkIds) return tell(`Up to ${mostBulkIds} accounts at a time.`);
  await sendFolded(list, 'wz_bulk', [{ ...idFields(ids), state, text }], (key) => {
    for (const account of ids.map(accountOf)) {
      if (state) holdState(account, state);
      if (text && account) (account.notes ??= []).unshift({ id: `${key}:${account.cid}`, text, by: readerName(), at: nowText() });
    }
  });
}

/** The lists that wait for the rep, and the form for a new one. */
export function targetLists(): Content {
  const waiting = heldWork().targetAsks?.map(({ names, more, at }) =>
    line([names.join(', '), more > 0 && ` and ${more} more`], dotted(wzFmtD(at), chip('waiting for the rep'))),
  );
  const parts = [
    textBox('names', 'Account names, one a line', { rows: 4, required: true }),
    inRow(input('site', 'Website (for a single account)', { maxlength: 200 }), input('note', 'A line about it', { maxlength: 300 })),
  ];
  return [waiting, addingFold('Ask for target accounts', act('wzTargetList', element), parts, 'Send the list')];
}

export async function wzTargetList(box: HTMLFormElement): Promise<void> {
  const { names: typed, ...about } = typedIn(box, 'names', 'site', 'note');
  const names = [
    ...new Set(
      typed
        .split('\n')
        .map((name) => name.trim())
        .filter(Boolean),
    ),
  ];
  if (names.length > mostListedNames) return tell(`Up to ${counted(mostListedNames, 'name')} in one list.`);
  if (!names.length) return;
  await sendFolded(
    box,
    'wz_target_list',
    nameParts(names).map((part) => ({ ...part, ...about })),
    (id) =>
      (heldWork().targetAsks ??= []).push({
        id,
        names: names.slice(0, 8),
        more: Math.max(0, names.length - 8),
        status: 'open',
        at: nowText(),
      }),
  );
}
