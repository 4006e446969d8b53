// A Work Zone reads as a small site. Of all its pages only the one that is shown is drawn.
import { html, type Html } from '#core/page/html.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { WorkAccount, WorkPerson } from '#zones/hub/shared/work.ts';
import { card, noteLine, type Markup } from '../base/markup.ts';
import { blocksOf } from '../base/shown.ts';
import { zone } from '../base/state.ts';
import { partyHead, personRow } from '../cards/people.ts';
import { homeKey } from '../navigation.ts';
import { blockPanes, questionsPane, type Arrangement, type Pane } from '../sections.ts';
import { accountPage, secureLogo, sharedDocument } from './account.ts';
import { dealLists, wzHome } from './home.ts';
import { partnerCards } from './partner.ts';
import { wzRepPane, wzReps } from './reps.ts';
import { heldWork, wzRepKey, wzTabKey } from './send.ts';
import { targetAccounts, targetsCard } from './targets.ts';
import { addContactForm, wzReachHtml } from './tools.ts';

const accountAt = (key: string): WorkAccount | undefined => heldWork().accounts?.find(({ cid }) => wzTabKey(cid) === key);
const isOf = (block: Block, { cid, name }: WorkAccount): boolean => (block.cid ? block.cid === cid : block.tab === name);

/** Home, the reps, then the rest. The reps stand in for their accounts. */
export function wzRail(payload: ZonePayload, blocks: Block[]): Pane[] {
  const work = heldWork();
  const { accounts = [], sharedDocs = [], lens } = work;
  const reps = wzReps(work);
  const names = new Set(accounts.map(({ name }) => name));
  const targets = targetAccounts().length;
  const panes: (Pane | false)[] = [
    { key: homeKey, label: 'Home', body: () => wzHome(work, reps) },
    ...reps.map(wzRepPane),
    { key: 'deals', label: 'Deals', body: () => dealLists(work) },
    targets > 0 && { key: 'targets', label: 'Targets', count: targets, body: targetsCard },
    lens === 'partner' && { key: 'partner', label: 'Together', body: partnerCards },
    sharedDocs.length > 0 && {
      key: 'docs',
      label: 'Documents',
      count: sharedDocs.length,
      body: () => card('Documents', sharedDocs.map(sharedDocument)),
    },
    ...blockPanes(blocks.filter(({ cid, tab = '' }) => !cid && !names.has(tab))),
    questionsPane(payload),
  ];
  return panes.filter((pane) => pane !== false);
}

export function wzPages(payload: ZonePayload): Arrangement {
  const blocks = blocksOf(payload);
  const tabs = wzRail(payload, blocks);
  const accounts = (heldWork().accounts ?? []).map((account): Pane => ({
    key: wzTabKey(account.cid),
    label: account.name,
    body: () =>
      accountPage(
        account,
        blocks.filter((block) => isOf(block, account)),
      ),
  }));
  const pages = [...tabs, ...accounts];
  const { key, label, body } = pages.find((page) => page.key === zone.active) ?? tabs[0]!;
  const sender = accountAt(key)?.sender;
  zone.drawn.panes = pages;
  const content = html`<section class="zp-page" data-pane="${key}" data-keep="${key}" aria-label="${label}" tabindex="-1">${body()}</section>`;
  return { tabs, lit: sender ? wzRepKey(sender) : key, content };
}

export function wzConRow({ name, email, title, photo }: WorkPerson): Html {
  return personRow({ name, email, photo, jobTitle: title });
}

/** The people of the account whose page is shown; nothing on any other page. */
export function wzAsideFor(key: string): Markup {
  const account = accountAt(key);
  if (!account) return '';
  const { cid, name, contacts = [], sender } = account;
  const rep = (sender?.name || sender?.email) && [partyHead('Your rep'), wzConRow(sender), wzReachHtml(sender, cid, name)];
  return html`<section class="zp-card" data-keep="people of ${cid}"><h3>Contacts</h3>
    ${partyHead(name, secureLogo(account))}${contacts.length ? contacts.map(wzConRow) : noteLine('No contacts on this account yet.')}${addContactForm(cid)}${rep}
  </section>`;
}
