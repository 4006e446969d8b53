import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import type { HomeCard } from '../../shared/cards.ts';

/** The cards that are drawn, pinned or not, by id. */
export const _dashCardStore: Map<string, HomeCard> = new Map();

export type Target = { kind: 'url'; url: string } | { kind: 'nav'; panel: string } | { kind: 'query'; query: string };

const metricPanels: readonly [part: RegExp, panel: string][] = [
  [/contact/, 'allcontacts'],
  [/compan/, 'companies'],
  [/opportunit/, 'opportunities'],
  [/sequence/, 'sequences'],
  [/scheduled/, 'scheduled'],
  [/lighthouse|audit/, 'lighthouse'],
  [/shared/, 'shared'],
  [/email/, 'reports'],
];

/** The page that lists what a metric counts. */
export function _dpMetricPanel(metric = ''): string {
  return metricPanels.find(([part]) => part.test(metric))?.[1] ?? '';
}

/** Where a click on a card leads. */
export function _dpCardLink(card: Partial<HomeCard>): Target | undefined {
  const link = card.link || card.data?.link || _dpMetricPanel(card.metric);
  if (!link) return undefined;
  if (typeof link === 'string') {
    if (/^https?:\/\//i.test(link)) return { kind: 'url', url: link };
    return link.startsWith('ask:') ? { kind: 'query', query: link.slice(4).trim() } : { kind: 'nav', panel: link };
  }
  const { url, query } = link;
  const panel = link.nav || link.panel;
  if (url) return { kind: 'url', url };
  if (panel) return { kind: 'nav', panel };
  return query ? { kind: 'query', query } : undefined;
}

/** Cards also come from answers: an address that would run code or read this computer is refused. */
function openAddress(address: string): void {
  const url = URL.parse(address) ?? URL.parse(`https://${address}`);
  if (url && !/^(javascript|vbscript|data|blob|file|filesystem|view-source):$/.test(url.protocol))
    window.open(url.href, '_blank', 'noopener');
  else
    showToast({
      kind: 'error',
      title: 'That address is not opened',
      msg: 'A card can lead to the web or to a program, but to no script or file.',
    });
}

export function followLink(card: HomeCard): void {
  const target = _dpCardLink(card);
  if (target?.kind === 'url') openAddress(target.url);
  else if (target?.kind === 'nav') void on.goPanel(target.panel);
  else if (target) void on._dashQuick(target.query);
}

export async function _dashOpenRecord({ type, id }: { type?: string; id?: string }): Promise<void> {
  if (id && (type === 'contact' || type === 'company')) await on._openEntityPage(type, id);
}

/** A shortcut that leads nowhere yet asks where to. */
export async function _dashRunAction(cardId: string): Promise<void> {
  const { action, url, nav } = _dashCardStore.get(cardId)?.data ?? {};
  if (action === 'oneoff' || action === 'send_oneoff' || action === 'email') {
    await on.goPanel('allcontacts');
    showToast({ kind: 'info', title: 'Tick the people to write to' });
  } else if (action === 'create_opportunity') {
    await on.goPanel('opportunities');
    await on.openNewOpportunityModal();
  } else if (action === 'nav') await (nav ? on.goPanel(nav) : on._dashOpenEdit(cardId));
  else if (url) openAddress(url);
  else on._dashConfigCard(cardId);
}
