import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { call, element } from '#core/page/handlers.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { _entityFullRows } from '../grid/state.ts';

/** Those who own a record that this window holds. */
function knownOwners(): string[] {
  const rows = ['company', 'contact', 'opportunity', 'lead'].flatMap((type) => _entityFullRows[type] ?? []);
  return rows
    .flatMap((row) => [row['accountOwner'], row['owner'], row['nam']])
    .filter((name): name is string => typeof name === 'string' && name !== '');
}

function offer(names: readonly string[]): void {
  const options = html`${[...new Set(names)].toSorted().map((name) => html`<option value="${name}"></option>`)}`;
  for (const list of document.querySelectorAll('#ownerNames')) list.innerHTML = options.text;
}

/** Fills the list of names that is offered for a record's owner; a new colleague owns nothing yet. */
export async function _fillOwnerDatalist(): Promise<void> {
  offer(knownOwners());
  const answer = await ask(orgRoster, {});
  if (answer.ok) offer([...knownOwners(), ...answer.people.flatMap(({ hasInstance, name }) => (hasInstance ? name : []))]);
}

export let _ownerPromptResolve: ((owner: string | null) => void) | null = null;

/** Asks whose a record is; null when the user gives no answer. */
export function _requireOwner(defaultVal = ''): Promise<string | null> {
  return new Promise((resolve) => {
    _ownerPromptResolve = resolve;
    const dialog = openDialog({
      id: 'ownerPromptModal',
      title: 'Whose record is this?',
      body: html`${field({ label: 'Owner', name: 'owner', value: defaultVal, more: { id: 'ownerPromptInput', list: 'ownerNames', required: true } })}<datalist id="ownerNames"></datalist>`,
      actions: [
        button({ label: 'Cancel', press: call('_dialogClose', element) }),
        button({ label: 'OK', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
      ],
      closed(how) {
        _ownerPromptResolve?.(how === 'ok' ? (dialog.querySelector<HTMLInputElement>('#ownerPromptInput')?.value.trim() ?? '') : null);
        _ownerPromptResolve = null;
      },
    });
    void _fillOwnerDatalist();
    dialog.querySelector<HTMLInputElement>('#ownerPromptInput')?.select();
  });
}
