import { ask, noServer } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button, openMenu } from '#core/page/kit.ts';
import type { CardContext } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import type { TableName } from '#core/shared/records.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { isResearchable, researchCompetitor, type Researched } from '../../shared/competitor.ts';

const tip =
  'Fill the blank fields from your documents, the deals you met them in, and optionally the live web. Anything you typed is left alone.';

/** In the head of a competitor's details; nothing on other records. */
export function _crResearchBtn({ type, id }: Pick<CardContext, 'type' | 'id'>): Html | '' {
  if (!isResearchable(on._edtDef(type))) return '';
  return button({
    label: 'Research ▾',
    icon: 'search',
    small: true,
    press: call('_crMenu', type, id, element),
    more: { title: tip, 'aria-haspopup': 'menu' },
  });
}

function outcome({ filled, kept, sources, web, note }: Researched): string {
  const read = `${counted(sources, 'source')}${web ? ' and the web' : ''} read`;
  const left = kept.length ? `, ${counted(kept.length, 'field')} left as ${kept.length === 1 ? 'it was' : 'they were'}` : '';
  return [filled.length ? `${filled.map(labelOf).join(', ')}.` : '', `${read}${left}.`, note].filter(Boolean).join(' ');
}

async function research(type: string, id: string, web: boolean): Promise<void> {
  const status = on._procStatus(web ? 'Researching on file and on the web…' : 'Researching on file…');
  const answer = await ask(researchCompetitor, { type: type as TableName, id, web, overwrite: false });
  if (!answer.ok) {
    status.error('Research failed');
    return void on.showToast({
      kind: 'error',
      title: 'Could not research',
      msg: answer.error === noServer ? 'unknown error' : answer.error,
    });
  }
  status.done('Research done');
  on.showToast({
    kind: 'success',
    title: answer.filled.length ? `Filled ${counted(answer.filled.length, 'field')}` : 'Nothing new was found',
    msg: outcome(answer),
    duration: 9000,
  });
  if (on._entityDetailState?.id === id) await on._entityReloadRecord();
}

/** Asks in words whether the research may use the web: a competitor may be researched from a customer's documents. */
export function _crMenu(type: string, id: string, pressed: Element): void {
  const menu = openMenu(
    pressed,
    [
      { heading: 'Fill the blank fields' },
      { label: 'From what is on file', icon: 'folder', run: () => research(type, id, false) },
      { label: 'From that and the live web', icon: 'globe', run: () => research(type, id, true) },
      'line',
      { label: 'Gather, build and review it', icon: 'list', run: () => on._zvOpenCompWizard({ type, id }) },
      { label: 'Find past deals', icon: 'handshake', run: () => on._crFindDeals(type, id) },
    ],
    'Research',
  );
  menu.id = 'crMenu';
}
