import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openMenu } from '#core/page/kit.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { addToOrg, type Mapped, researchOrg, setDealMember } from '../../shared/org-map.ts';

const failed = (title: string, error: string): void => void showToast({ kind: 'error', title, msg: error || 'unknown error' });

export function _omMenu(type: string, id: string, anchor: Element): void {
  if (anchor.ariaExpanded) return;
  const ways = [
    { label: 'Research with web', detail: 'Look up who holds these seats today', run: () => _omResearch(type, id, true) },
    { label: 'Research internally', detail: 'Infer from titles you already have', run: () => _omResearch(type, id, false) },
  ];
  const note =
    'Both first ask your enrichment provider for real people at this company. Findings are kept on the account, so they are still here for the next deal.';
  openMenu(anchor, ways, 'Research', 'end').insertAdjacentHTML('beforeend', html`<p class="hint menu-note">${note}</p>`.text);
}

/** "Nothing found" and "no provider connected" are told apart: only the second can be acted on. */
function tellWhatWasMissing({ webStatus, note, enrichStatus, enrichNote, enrichFound, enrichLabel }: Mapped): void {
  if (webStatus === 'failed' || webStatus === 'unavailable') failed(`Web research ${webStatus}`, note || 'Used your own data instead.');
  if (enrichStatus === 'missing')
    failed('No people search ran', enrichNote || 'Only the model was used, so expect seats rather than named people.');
  if (enrichStatus !== 'ran' || enrichFound) return;
  const msg = 'No senior titles came back for that domain. The map still shows the seats this kind of purchase needs.';
  showToast({ kind: 'info', title: `${enrichLabel || 'People search'} found nobody`, msg });
}

export async function _omResearch(type: string, id: string, web: boolean): Promise<void> {
  const reading = web ? 'Reading your contacts and the web.' : 'Reading the titles you already have.';
  const answer = await tellWhile({ kind: 'info', title: 'Mapping the org…', msg: reading }, ask(researchOrg, { type, id, web }));
  if (!answer.ok) return failed('Research failed', answer.error);
  tellWhatWasMissing(answer);
  const { filled, named, seats, enrichFound, enrichLabel } = answer;
  const people = `${counted(named, 'named person', 'named people')}${enrichFound ? ` from ${enrichLabel || 'people search'}` : ''}`;
  const msg = `${counted(filled, 'contact')} filled in · ${people} · ${counted(seats, 'unfilled seat')}. Nobody was added to the account — use + Add on any you want.`;
  showToast({ kind: 'success', title: 'Org mapped', msg });
  await on.loadEntity(type, id);
}

export async function _omAdd(type: string, id: string, control: HTMLButtonElement): Promise<void> {
  const { n: name, t: jobTitle = '', r: role = '', aid: apolloId = '' } = control.dataset;
  if (!name) return;
  const done = atWork(control, apolloId ? 'Revealing…' : 'Adding…');
  const answer = await ask(addToOrg, { type, id, name, jobTitle, role, apolloId });
  if (!answer.ok) {
    done();
    return failed('Could not add', answer.error);
  }
  const revealed = answer.revealed ? `Revealed from Apollo${answer.email && ` — ${answer.email}`}. ` : '';
  const where = type === 'opportunity' ? 'On the account, and marked on this deal.' : 'Added to this account as a contact.';
  showToast({
    kind: 'success',
    title: answer.existed ? `${answer.name} is already a contact` : `Added ${answer.name}`,
    msg: revealed + where,
  });
  await on.loadEntity(type, id);
}

export async function _omDeal(oppId: string, contactId: string, isOn: boolean, control: HTMLButtonElement): Promise<void> {
  control.disabled = true;
  const answer = await ask(setDealMember, { oppId, contactId, on: isOn });
  control.disabled = false;
  if (answer.ok) await on.loadEntity('opportunity', oppId);
  else failed('Could not update', answer.error);
}
