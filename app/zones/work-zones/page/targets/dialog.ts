// Adds targets: from names that are typed or pasted, from a saved list, or from what the page's reader asked for.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, openDialog, sectionHead, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { Refused } from '#core/shared/route.ts';
import { counted } from '#core/shared/counted.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import * as routes from '../../shared/targets/routes.ts';
import { isSite } from '../../shared/targets/targets.ts';
import { reopen } from '../panel/panel.ts';
import { byId, tell } from '../tell.ts';
import { load, shown } from './card.ts';

type Found = Extract<NonNullable<typeof routes.resolveTargets.answer>, { ok: true }>;

/** What the names matched last, the names then, and the reader's list that is worked on. */
const held: { found?: Found | undefined; names: string; askId: string } = { names: '', askId: '' };
const typedNames = (): string => byId<HTMLTextAreaElement>('wtNames')?.value.trim() ?? '';

const boxes = (kind: 'wtPick' | 'wtNew'): HTMLInputElement[] => [
  ...(byId('wtFound')?.querySelectorAll<HTMLInputElement>(`.${kind}:checked`) ?? []),
];

/** Opens the dialog; with a reader's list its names are looked up at once. */
export async function _zvWtDialog(askId: string): Promise<void> {
  const asked = shown.asks.find(({ id }) => id === askId);
  const answer = await ask(allLists, {});
  const lists = answer.ok ? answer.lists : [];
  Object.assign(held, { found: undefined, names: '', askId: asked?.id ?? '' });
  const choices = [{ value: '', label: 'From a saved list…' }, ...lists.map(({ id, name }) => ({ value: id, label: name }))];
  const dialog = openDialog({
    id: 'wzTgDlg',
    title: asked ? `What ${asked.by || 'the reader'} asks for` : 'Add targets',
    width: 620,
    body: html`${textArea({ label: 'Accounts', value: asked?.names.join('\n') ?? '', rows: 6, more: { id: 'wtNames', placeholder: 'One a line: names or websites' } })}
      <div class="wz-foot">${lists.length > 0 && select({ label: 'A saved list', bare: true, choices, change: call('_zvWtCheck', value), more: { id: 'wtList' } })}
        <span class="grow"></span>${button({ label: 'Look them up', kind: 'line', press: call('_zvWtCheck', '') })}</div>
      <div id="wtFound" aria-live="polite"></div>`,
    actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Add to the page', kind: 'primary', press: call('_zvWtAdd', element) })}`,
  });
  keepsTyped(dialog);
  if (asked) await _zvWtCheck();
  else byId('wtNames')?.focus();
}

const pickBox = (cid: string, name: string, isOn: boolean): Html => {
  const isThere = shown.rows.some((one) => one.cid === cid);
  return checkbox({
    label: isThere ? `${name} (a target already)` : name,
    value: cid,
    checked: isOn && !isThere,
    more: { class: 'chk wtPick' },
  });
};

function newRow(asked: string, given: string): Html {
  const [name, website] = isSite(asked) ? [_domainBrand(asked).brand, domOf(asked)] : [asked, given];
  const site = {
    class: 'wtSite',
    type: 'text',
    value: website,
    placeholder: 'Website',
    'aria-label': `Website of ${name}`,
    autocomplete: 'off',
  };
  return html`<div class="wz-pick"><span class="grow">${checkbox({ label: name, value: name, checked: true, more: { class: 'chk wtNew' } })}</span>
    <span class="field"><input${attributes(site)} /></span></div>`;
}

function drawFound({ matched, unsure, unmatched, sites, people, accounts }: Found): Html {
  const { site = '' } = shown.asks.find(({ id }) => id === held.askId) ?? {};
  const section = (title: string, count: number, rows: Html[], hint = ''): Html | false =>
    count > 0 && html`${sectionHead({ title, count })}${hint && html`<p class="hint">${hint}</p>`}<div class="wz-ticks">${rows}</div>`;
  const members = people !== undefined && `The list holds ${counted(people, 'person', 'people')} and ${counted(accounts ?? 0, 'account')}.`;
  const options = unsure.map(
    ({ asked, options: several }) => html`<p class="hint">Which ${asked}?</p>${several.map(({ cid, name }) => pickBox(cid, name, false))}`,
  );
  const siteOf = new Map(sites);
  const fresh = unmatched.map((name) => newRow(name, siteOf.get(name) ?? (unmatched.length === 1 ? site : '')));
  return html`${members && html`<p class="hint">${members}</p>`}
    ${section(
      'On file',
      matched.length,
      matched.map(({ cid, name }) => pickBox(cid, name, true)),
    )}
    ${section('Several go by the name', unsure.length, options)}
    ${section('New', unmatched.length, fresh, 'Each ticked name becomes a new account.')}
    ${!matched.length && !unsure.length && !unmatched.length && html`<p class="hint">No account was found there.</p>`}`;
}

let lookUp = 0;

/** Looks up the names that stand in the box, or the members of a saved list. */
export async function _zvWtCheck(listId: string = ''): Promise<void> {
  const names = typedNames();
  const place = byId('wtFound');
  if (!place) return;
  if (!listId && !names) return tell('info', 'Type a name first');
  held.names = names;
  const chooser = byId<HTMLSelectElement>('wtList');
  if (chooser && !listId) chooser.value = '';
  place.innerHTML = html`<p class="hint">Looking…</p>`.text;
  const own = ++lookUp;
  const answer = await ask(routes.resolveTargets, listId ? { listId } : { names });
  // Something else was looked up meanwhile.
  if (own !== lookUp) return;
  held.found = answer.ok ? answer : undefined;
  if (!answer.ok) held.names = '';
  place.innerHTML = (
    answer.ok ? drawFound(answer) : html`<p class="late" role="alert">${answer.error || 'Could not look these up.'}</p>`
  ).text;
}

export async function _zvWtAdd(pressed: HTMLButtonElement): Promise<void> {
  // Names that were not looked up yet would be lost.
  if (typedNames() && typedNames() !== held.names) return _zvWtCheck();
  const { id } = shown;
  const cids = boxes('wtPick').map((box) => box.value);
  const items = boxes('wtNew').map((box) => ({
    name: box.value,
    website: box.closest('.wz-pick')?.querySelector<HTMLInputElement>('.wtSite')?.value.trim() ?? '',
  }));
  if (!cids.length && !items.length) return tell('info', 'Tick at least one');
  const done = atWork(pressed, 'Adding…');
  const sums = { added: 0, already: 0, created: 0 };
  const ownLife: string[] = [];
  const add = async (asked: Promise<Refused | (routes.Added & { ok: true; created?: number })>): Promise<boolean> => {
    const answer = await asked;
    if (!answer.ok) {
      tell('error', 'Could not add', answer.error || 'failed');
      return false;
    }
    sums.added += answer.added;
    sums.already += answer.already;
    sums.created += answer.created ?? 0;
    ownLife.push(...(answer.ownLife ?? []));
    return true;
  };
  const isDone =
    (!items.length || (await add(ask(routes.createTargets, { id, items })))) &&
    (!cids.length || (await add(ask(routes.addTargets, { id, cids }))));
  done();
  if (!isDone) return;
  if (held.askId) void ask(routes.finishAsk, { id, askId: held.askId });
  held.askId = '';
  byId<HTMLDialogElement>('wzTgDlg')?.close();
  const { added, already, created } = sums;
  const made = created > 0 ? `${counted(created, 'new account')} made. ` : '';
  const there = already > 0 ? `${already} already there. ` : '';
  const next = added > 0 ? 'Press Update now to put them on the page.' : '';
  const left = ownLife.length > 0 ? `${ownLife.join(', ')}: left out, as your own life is on nobody’s page. ` : '';
  tell(left ? 'warning' : 'success', `${counted(added, 'target')} added`, `${made}${there}${left}${next}`.trim());
  if (byId('wzPage')) await reopen(id);
  else await load(id);
}
