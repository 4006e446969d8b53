import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, row } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { alignedMoney } from '#book/records/shared/short-money.ts';
import { type HandOver, type ListedVersion, proposalSheet } from '../shared/proposal.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    quoteVersions?: readonly ListedVersion[];
  }
}

const ways: { readonly [Way in HandOver]: string } = {
  email: 'Put into an email',
  zone: 'Put on a zone',
  pdf: 'Downloaded',
  filed: 'In the files',
};

function versionRow(version: ListedVersion, money: (amount: number) => string, oppId: string, isReadOnly: boolean): Html {
  const { v, at, label, lineCount, total, used, usedAs = 'email' } = version;
  return row({
    title: [`v${v}`, label].filter(Boolean).join(' · '),
    figure: money(total),
    detail: `${used ? ways[usedAs] : 'Draft'} · ${counted(lineCount, 'line')}`,
    detailFigure: nearDay(at),
    ...(!isReadOnly && { press: call('_ppOpen', oppId, v) }),
  });
}

registerSection({
  type: 'proposals',
  label: 'Quotes',
  desc: 'The priced versions of the deal, and which of them the buyer holds',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 2 },
  fits: ['opportunity'],
  async loadEntity({ id, record }) {
    if (!record['proposals']) return { quoteVersions: [] };
    const answer = await ask(proposalSheet, { oppId: id });
    return answer.ok ? { quoteVersions: answer.versions } : {};
  },
  count: ({ quoteVersions }) => quoteVersions?.length || undefined,
  headerActions: (context) =>
    on._isMirror(context)
      ? ''
      : iconButton({ label: 'Open the quote builder', icon: 'pencil', small: true, press: call('_ppOpen', context.id) }),
  renderEntity(context) {
    const { id, quoteVersions } = context;
    const isReadOnly = on._isMirror(context);
    if (!quoteVersions) return unread('The quotes', 'proposals');
    const money = alignedMoney(quoteVersions.map(({ total }) => total));
    if (quoteVersions.length) return html`${quoteVersions.toReversed().map((version) => versionRow(version, money, id, isReadOnly))}`;
    return empty({
      text: 'No quote yet.',
      ...(!isReadOnly && { action: button({ label: 'Build a quote', small: true, press: call('_ppOpen', id) }) }),
    });
  },
});
