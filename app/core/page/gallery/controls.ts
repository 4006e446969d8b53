import { call } from '../handlers.ts';
import { html, type Html } from '../html.ts';
import { button, card, checkbox, field, iconButton, radio, select, tabs, textArea, toggle } from '../kit.ts';
import { line } from './marks.ts';

const press = call('_kitTheme');
const industries = ['Dairy', 'Meat and poultry', 'Produce', 'Seafood processing'];

function buttons(): Html {
  const body = [
    line(
      button({ label: 'Send', kind: 'primary', press }),
      button({ label: 'Later', kind: 'line', press }),
      button({ label: 'Saved views', press }),
      iconButton({ label: 'Refresh', icon: 'refresh', press }),
    ),
    line(
      button({ label: 'Edit field', icon: 'pencil', press }),
      button({ label: 'Delete', icon: 'trash', kind: 'danger', press }),
      button({ label: 'Arrange cards', icon: 'move', on: true, press }),
    ),
    line(
      button({ label: 'Send', disabled: true }),
      button({ label: 'Clear', kind: 'quiet', press }),
      button({ label: 'Call', icon: 'phone', small: true, press }),
      iconButton({ label: 'Add', icon: 'plus', small: true, press }),
    ),
  ];
  return card({ title: 'Buttons', size: { columns: 4, cells: 4 }, body });
}

function fields(): Html {
  const body = [
    field({ label: 'Name', value: 'Marsvik Seafood' }),
    field({ label: 'Phone', type: 'tel', value: '(503) 555-0148' }),
    select({ label: 'Industry', value: 'Seafood processing', choices: industries }),
    field({ label: 'Partner', more: { placeholder: 'Type a name' } }),
    field({ label: 'Email', type: 'email', value: 'dana@marsvik', error: 'No such domain' }),
    toggle({ label: 'Customer', checked: true }),
    toggle({ label: 'Partner lists' }),
  ];
  return card({ title: 'Fields', size: { columns: 4, cells: 4 }, body: html`<div class="fields">${body}</div>` });
}

function editing(): Html {
  const actions = [button({ label: 'Cancel', small: true, press }), button({ label: 'Save', small: true, kind: 'primary', press })];
  const body = html`<div class="form">
    ${field({ label: 'Name', value: 'Marsvik Seafood', over: true })}
    ${field({ label: 'Employees', type: 'number', value: 240, over: true })}
    ${field({ label: 'Website', value: 'marsvikseafood', over: true, error: 'No such domain' })}
    ${select({ label: 'Industry', value: 'Dairy', choices: industries, over: true })}
    ${textArea({ label: 'Description', value: 'Freezes the catch of eleven boats on the pier, then trucks it to Ilwaco and Warrenton.', over: true })}
    ${field({ label: 'Customer since', value: 'Mar 14, 2026', disabled: true, over: true })}
  </div>`;
  return card({ title: 'Editing a card', size: { columns: 4, cells: 4 }, editing: true, actions, body });
}

function choices(): Html {
  const views = [
    { key: 'inbox', label: 'Inbox', icon: 'inbox' },
    { key: 'people', label: 'People', icon: 'users' },
    { key: 'files', label: 'Files', icon: 'paperclip' },
  ] as const;
  const shown = { label: 'Views', tabs: [...views], on: 'people', press: () => press };
  const pages = [
    { key: 'a', label: 'Overview' },
    { key: 'b', label: 'Mail', news: 2 },
    { key: 'c', label: 'Files' },
  ];
  const body = [
    line(tabs(shown)),
    line(tabs({ label: 'Pages', tabs: pages, on: 'a', press: () => press, look: 'keys' })),
    line(tabs({ label: 'In a card', tabs: pages, on: 'b', press: () => press, look: 'caps' })),
    line(checkbox({ label: 'Show', checked: true }), checkbox({ label: 'Hide' }), checkbox({ label: 'Never', disabled: true })),
    line(
      radio({ label: 'Import', name: 'mode', value: 'import', checked: true }),
      radio({ label: 'Detect', name: 'mode', value: 'detect' }),
    ),
  ];
  return card({ title: 'Tabs, boxes, choices', size: { columns: 4, cells: 4 }, body });
}

export function controls(): Html[] {
  return [buttons(), fields(), editing(), choices()];
}
