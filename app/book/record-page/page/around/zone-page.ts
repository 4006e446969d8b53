import { gliding } from '#core/page/gliding.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty } from '#core/page/kit.ts';

function say(mount: HTMLElement, text: string, alert = false): void {
  mount.innerHTML = (alert ? empty({ text, alert }) : html`<p class="muted">${text}</p>`).text;
}

const isOpen = (place: HTMLElement): boolean => !place.hidden && place.innerHTML !== '';

/** What was typed in the builder is kept, as when the whole builder is left. */
async function closeEditor(mount: HTMLElement, btn: HTMLButtonElement): Promise<void> {
  try {
    await on._rbDraftFlush();
  } catch (error) {
    console.warn('[zone] the draft was not saved:', error);
  }
  mount.hidden = true;
  mount.innerHTML = '';
  btn.textContent = 'Edit this zone';
  // It may have a new title, or be taken down.
  on._zvDataApply(new Set(['prospect_room']));
}

/** Opens the builder of a zone within the zone's page, or closes it. */
export async function _edZoneEditToggle(
  btn: HTMLButtonElement,
  entityId: string,
  entityType: string,
  zoneId: string,
  variant: string,
): Promise<void> {
  const mount = document.getElementById(`edZoneEd_${zoneId}`);
  if (!mount) return;
  if (isOpen(mount)) return closeEditor(mount, btn);
  if (!entityId) return void on.showToast({ kind: 'error', title: 'No record on this zone', msg: 'Open it from Shares → Zones instead.' });
  const label = btn.textContent;
  Object.assign(btn, { disabled: true, textContent: 'Opening…' });
  mount.hidden = false;
  say(mount, 'Loading the zone…');
  try {
    await on._roomOpen(entityId, entityType || 'company', { inline: true, mount: mount.id, variant: String(variant), roomId: zoneId });
    btn.textContent = 'Close editor';
  } catch (error) {
    say(mount, `Could not open the editor: ${error instanceof Error ? error.message : String(error)}`, true);
    btn.textContent = label;
  }
  btn.disabled = false;
}

/** Goes to the zone of the account that is open, and opens or closes its editor there; an account without one gets it launched. */
export function _roomTabEdit(): void {
  const { type, mountEl } = on._entityDetailState ?? {};
  if (type !== 'company' || !mountEl?.checkVisibility()) return void on.showToast({ kind: 'error', title: 'No account open' });
  on.switchCompanyTab('room');
  mountEl.querySelector<HTMLElement>('.ed-page:not([hidden]) [data-keep^=zone-editor-button]')?.click();
}

/** What the activity list of each zone is narrowed to. */
export const _edZoneActFilt: { [zoneId: string]: string } = {};

/** Opens the list of what readers did in a zone, narrowed to one kind; '' is everything. */
export async function showActivity(zoneId: string, filter: string): Promise<void> {
  _edZoneActFilt[zoneId] = filter;
  const list = document.getElementById(`edZoneAct_${zoneId}`);
  for (const tile of list?.parentElement?.querySelectorAll<HTMLElement>('[data-filter]') ?? []) {
    tile.classList.toggle('on', tile.dataset['filter'] === filter);
    tile.ariaPressed = String(tile.dataset['filter'] === filter);
  }
  await on._edZoneActToggle(null, zoneId, true);
  const button = document.getElementById(`edZoneActBtn_${zoneId}`);
  if (button) button.textContent = 'Hide activity';
}

/** The same for whoever pressed a tile, and looks for what it brought. A list that is open stays open. */
export async function _edZoneActShow(zoneId: string, filter: string): Promise<void> {
  await showActivity(zoneId, String(filter));
  const behavior = gliding();
  document.getElementById(`edZoneAct_${zoneId}`)?.scrollIntoView({ block: 'nearest', behavior });
}
