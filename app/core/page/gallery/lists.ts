import { call } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { avatar, button, card, empty, facts, figure, iconButton, progress, row, stage, tryAgain, waitingRows } from '../kit.ts';
import { line } from './marks.ts';

const press = call('_kitTheme');

function rows(): Html {
  const body = [
    row({ title: 'Dana Castell', detail: 'Purchasing', mark: avatar({ name: 'Dana Castell' }), detailFigure: 'Oct 22', press }),
    row({
      title: 'Ingrid Moreau',
      detail: 'Operations director',
      mark: avatar({ name: 'Ingrid Moreau' }),
      actions: button({ label: 'Write', icon: 'mail', small: true, press }),
      press,
    }),
    row({ title: 'Truck and dock sensors', detail: stage('Proposal', 3), figure: '$48,600', detailFigure: 'Nov 12' }),
  ];
  return card({
    title: 'Rows',
    count: 3,
    size: { columns: 4, cells: 2 },
    actions: iconButton({ label: 'Add a contact', icon: 'plus', small: true, press }),
    body,
  });
}

function states(): Html[] {
  const nothing = empty({ text: 'Nothing sent yet.', action: button({ label: 'Add a file', small: true, press }) });
  const failed = empty({ text: 'Documents could not be read.', action: tryAgain(press), alert: true });
  return [
    card({
      title: 'Empty, failed, under way',
      size: { columns: 4, cells: 2 },
      body: [nothing, failed, line(html`<span class="grow">${progress('Importing', 0.6)}</span>`)],
    }),
    card({ title: 'Loading contacts…', size: { columns: 4, cells: 2 }, body: waitingRows({ rows: 3 }) }),
    card({
      title: 'Facts',
      size: { columns: 4, cells: 2 },
      body: facts([
        ['Website', 'marsvikseafood.com'],
        ['Phone', figure('(503) 555-0148')],
        ['Customer since', figure('Mar 14, 2026')],
      ]),
    }),
  ];
}

export function lists(): Html[] {
  return [rows(), ...states()];
}
