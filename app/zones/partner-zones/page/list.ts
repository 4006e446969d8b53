/** The list of partners, for whom pages are set up. */
import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog, pill, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { listPartners, type PartnerRow } from '../shared/partner-zone.ts';
import { byId } from './steps.ts';

// The list of partners

export let list: { q: string; rows?: PartnerRow[]; err: string } | undefined;

function drawList(): void {
  const place = byId('zvPzList');
  if (!place || !list) return;
  const { rows, q, err } = list;
  const found = rows?.filter(({ name }) => holds(name, q.trim()));
  const one = ({ id, name, accounts, people, live }: PartnerRow): Html =>
    row({
      title: name,
      detail: `${counted(accounts, 'account')} · ${counted(people, 'person', 'people')} with an address`,
      press: call('_zvPartnerZone', id),
      actions: html`${live > 0 && pill(`${live} LIVE`, 'green')}`,
    });
  place.innerHTML = (
    err
      ? empty({ text: err, alert: true, action: tryAgain(call('_zvPartnerZonePick')) })
      : !found
        ? waitingRows({ title: 'Reading your partners…', rows: 4 })
        : html`${found.length ? found.map(one) : empty({ text: rows?.length ? 'No partner of that name.' : 'You have no partners on file yet. Add one under Partners.' })}`
  ).text;
}

export async function openList(): Promise<void> {
  byId<HTMLDialogElement>('zvPzPick')?.close();
  const mine = { q: '', err: '' };
  list = mine;
  openDialog({
    id: 'zvPzPick',
    title: 'New Partner Zone',
    width: 560,
    body: html`${field({ label: 'Find a partner', bare: true, type: 'search', input: call('_zvPzSift', value), more: { placeholder: 'Find a partner', autofocus: true } })}<div id="zvPzList" class="pz-list"></div>`,
    actions: button({ label: 'Close', kind: 'line', press: call('_dialogClose', element) }),
    closed: () => {
      if (list === mine) list = undefined;
    },
  });
  drawList();
  const answer = await ask(listPartners, {}).catch(() => undefined);
  if (list !== mine) return;
  if (answer?.ok) Object.assign(mine, { rows: answer.partners });
  else mine.err = answer?.error || 'Could not read your partners.';
  drawList();
}

export function _zvPzSift(text: string): void {
  if (list) list.q = text;
  drawList();
}
