import { ask } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { openMenu } from '#core/page/kit.ts';
import { setSide, type Side } from '../../shared/side.ts';

const labels: { readonly [side: string]: string } = { both: 'Both', life: 'zovira', work: 'Work' };

/** Shows on which side a company lives, and changes it. */
export function _zvSideChip(id: string, space: unknown): Html {
  const side = String(space ?? '').toLowerCase();
  const label = (Object.hasOwn(labels, side) && labels[side]) || 'Automatic (zovira)';
  const own = {
    type: 'button',
    class: 'btn small',
    title: 'Which side this lives on: Quorvel., zovira, or both',
    onclick: call('_spacePick', event, id),
  };
  return html`<button${attributes(own)}>Side: <span id="coSideLbl_${id}">${label}</span> ▾</button>`;
}

const choices: readonly (readonly [side: Side, name: string, what: string, short: string])[] = [
  ['work', 'Quorvel.', 'Sales side only', 'Work'],
  ['life', 'zovira (life)', 'Personal side only', 'zovira'],
  ['both', 'Both', 'One account, both lives — mail still splits by which mailbox received it', 'Both'],
  ['', 'Automatic', 'Let the evidence decide', 'Auto'],
];
const told: { readonly [Key in Side]: string } = {
  work: 'Pinned to Quorvel..',
  life: 'Pinned to zovira.',
  both: 'This account now lives on BOTH sides — its mail still splits by receiving mailbox.',
  '': 'Back to automatic.',
};

/** Stores on which side a company lives, and says so wherever it shows. */
export async function _spaceSet(companyId: string, space: Side): Promise<void> {
  const answer = await ask(setSide, { companyId, space });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not update', msg: answer.error || 'save failed' });
  const label = document.getElementById(`coSideLbl_${companyId}`);
  if (label) label.textContent = choices.find(([side]) => side === space)?.[3] ?? '';
  on.showToast({ kind: 'success', title: 'Side updated', msg: told[space] });
}

/** Asks on which side a company lives, under the control that was pressed. */
export function _spacePick(pressed: Event | Element, companyId: string): void {
  const anchor = pressed instanceof Element ? pressed : ((pressed.currentTarget ?? pressed.target) as Element);
  const entries = choices.map(([side, label, detail]) => ({ label, detail, run: () => _spaceSet(companyId, side) }));
  openMenu(anchor, entries, 'Side').id = 'zvSpacePop';
}
