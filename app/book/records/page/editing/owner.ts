import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { call, element } from '#core/page/handlers.ts';
import { _entityFullRows } from '../grid/state.ts';

/** Those who own a record that this window holds. */
function knownOwners(): string[] {
  const rows = ['company', 'contact', 'opportunity', 'lead'].flatMap((type) => _entityFullRows[type] ?? []);
  return [
    ...new Set(rows.flatMap((row) => [row['accountOwner'], row['owner'], row['nam']]).filter((name) => typeof name === 'string' && name)),
  ].sort() as string[];
}

function ownerOptions(): Html {
  return html`${knownOwners().map((name) => html`<option value="${name}"></option>`)}`;
}

/** Fills the list of names that a form offers for a record's owner. */
export function _fillOwnerDatalist(): void {
  const list = document.getElementById('ownerNames');
  if (list) list.innerHTML = ownerOptions().text;
}

export let _ownerPromptResolve: ((owner: string | null) => void) | null = null;

/** Asks whose a record is; null when the user gives no answer. */
export function _requireOwner(defaultVal = ''): Promise<string | null> {
  return new Promise((resolve) => {
    _ownerPromptResolve = resolve;
    const names = html`<datalist id="ownerPromptNames">${ownerOptions()}</datalist>`;
    const dialog = openDialog({
      id: 'ownerPromptModal',
      title: 'Whose record is this?',
      body: html`${field({ label: 'Owner', name: 'owner', value: defaultVal, more: { id: 'ownerPromptInput', list: 'ownerPromptNames', required: true } })}${names}`,
      actions: [
        button({ label: 'Cancel', press: call('_dialogClose', element) }),
        button({ label: 'OK', kind: 'primary', more: { type: 'submit', value: 'ok' } }),
      ],
      closed(how) {
        _ownerPromptResolve?.(how === 'ok' ? (dialog.querySelector<HTMLInputElement>('#ownerPromptInput')?.value.trim() ?? '') : null);
        _ownerPromptResolve = null;
      },
    });
    dialog.querySelector<HTMLInputElement>('#ownerPromptInput')?.select();
  });
}
