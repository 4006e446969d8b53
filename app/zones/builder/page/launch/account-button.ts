// On an account without a live zone, the head of its page offers to launch one.
import { ask } from '#core/page/ask.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { zoneStatus } from '../../shared/launch.ts';

/** By account: whether its page is live; nothing while nobody has said. */
const live = new Map<string, boolean | undefined>();
// Another window, a merge or a colleague may have given the account a zone, or taken it.
wrap('_zvDataApply', 'zone launch', (before) => (changed) => {
  if (changed.has('prospect_room') || changed.has('*')) live.clear();
  before(changed);
});

const title =
  'A walk through launching this account’s customer zone: the people, what the page starts from, Ask the zone, the highlights banner, then publish and invite.';

function content(companyId: string): Html | '' {
  if (live.get(companyId) !== false) return '';
  const more = { id: 'zvZLAcctBtn', 'data-co': companyId, title, class: 'btn small strong' };
  return button({ label: 'Launch Prospect Zone', icon: 'globe', small: true, press: call('_zvZoneLaunch', companyId), more });
}

function draw(companyId: string): void {
  for (const place of document.querySelectorAll(`.zl-acct[data-co="${CSS.escape(companyId)}"]`))
    place.innerHTML = String(content(companyId));
}

async function read(companyId: string): Promise<void> {
  live.set(companyId, undefined);
  // A colleague's page is one, too: the customer needs no second.
  const [answer, zones] = await Promise.all([ask(zoneStatus, { companyId }), on._zoneResolveForEntity('company', companyId)]);
  if (answer.ok) live.set(companyId, answer.published || zones.some(({ teamZone }) => teamZone));
  else live.delete(companyId);
  draw(companyId);
}

/** The button comes once it is known that there is no live zone. */
export function launchAction({ type, id }: { type: string; id: string }): Html | '' {
  // A place of the user's own life is sold nothing.
  if (type !== 'company' || on._zvUiMode() === 'life') return '';
  if (!live.has(id)) void read(id);
  return html`<span class="zl-acct" data-co="${id}">${content(id)}</span>`;
}

/** The account has a live zone now. */
export function _zvZLAcctSeen(companyId: string): void {
  live.set(companyId, true);
  draw(companyId);
}

/** The zone of this record was published or taken down: its page reads anew whether there is one. */
export async function _roomTabStatus(recordId: string): Promise<void> {
  const zones = on._ZONE_LIST_CACHE;
  if (zones) zones.at = 0;
  if (live.has(recordId)) await read(recordId);
}
