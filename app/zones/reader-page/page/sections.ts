// Which sections a payload makes, and in which order.
import { html } from '#core/page/html.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { agendaTab, questionsTab, tabOf, tabsOf } from '#zones/hub/shared/tabs.ts';
import { commentsCard } from './acts/comments.ts';
import { questionsCard, threadsShown } from './acts/questions.ts';
import { card, line, type Content } from './base/markup.ts';
import { blocksOf } from './base/shown.ts';
import { renderBlocks } from './cards/blocks.ts';
import { businessCase } from './cards/business-case.ts';

export interface Pane {
  key: string;
  label: string;
  count?: number;
  /** Called only for what is drawn. */
  body(): Content;
}

/** The tabs of the rail, the one that is lit, and what stands beside them. */
export interface Arrangement {
  tabs: Pane[];
  lit: string;
  content: Content;
}

export function blockPanes(blocks: Block[]): Pane[] {
  return [...tabsOf(blocks)].map(([label, own]) => ({
    key: `sec-${label}`,
    label,
    count: own.reduce((sum, { rows, calls, threads, items }) => sum + (calls ?? threads ?? rows ?? items ?? []).length, 0) || undefined,
    body: () => renderBlocks(own),
  }));
}

export function questionsPane(payload: ZonePayload): Pane {
  const asked = payload.work ? undefined : blocksOf(payload).find(({ kind }) => kind === 'qa');
  const label = payload.work ? 'Questions' : ((asked && tabOf(asked)) ?? questionsTab);
  return { key: 'qa', label, count: threadsShown().length || undefined, body: () => [questionsCard(), commentsCard()] };
}

/** A zone for the seller's own side has nothing that speaks to a customer. */
export function isForCustomer({ work, zoneKind }: ZonePayload): boolean {
  return !work && zoneKind !== 'team';
}

/** One form that is sent once: its owner reads the answers, and would never see what else were written there. */
export function isQuestionnaire({ blocks = [] }: ZonePayload): boolean {
  const [only, ...more] = blocks;
  return only?.kind === 'form' && only.once === true && !more.length;
}

export function customerPanes(payload: ZonePayload): Pane[] {
  const { agenda = [], caseKit } = payload;
  const panes = blockPanes(blocksOf(payload));
  if (agenda.length && isForCustomer(payload)) {
    const body = (): Content =>
      card(
        agendaTab,
        agenda.map(({ time, label, who }) => line(html`<b>${time}</b> ${label}`, who)),
      );
    panes.splice(1, 0, { key: 'agenda', label: agendaTab, count: agenda.length, body });
  }
  if (caseKit) panes.push({ key: 'case', label: 'Business case', body: () => businessCase(caseKit) });
  return isQuestionnaire(payload) ? panes : [...panes, questionsPane(payload)];
}
