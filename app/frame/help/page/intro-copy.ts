/** What a page is for: its title, what it does, and how to get on with it. */
export interface Intro {
  t: string;
  b: string;
  p: string[];
}

/** By page. A feature adds the copy of its own pages: `Object.assign(on._INTRO_COPY, { visits: … })`. */
export const _INTRO_COPY: Record<string, Intro> = {
  summary: {
    t: 'Dashboard',
    b: 'Where the day starts: what you opened last, and the chat.',
    p: [
      'Ask in the box for anything you would look up.',
      'Save what you do often as a quick action.',
      'Drag the edges of the side panels to make room.',
    ],
  },
  companies: {
    t: 'Companies',
    b: 'Every company you sell to or buy from, as one list.',
    p: ['Click a cell to change it in place.', 'Tick rows to act on many at once.', 'Save a filter as a view to come back to it.'],
  },
  allcontacts: {
    t: 'Contacts',
    b: 'The people you know, with the company that they work for.',
    p: ['Type under a column’s title to filter by it.', 'Tick rows to write to several people.', 'A name opens the person’s own page.'],
  },
  opportunities: {
    t: 'Opportunities',
    b: 'The deals you are working on, with their stage and amount.',
    p: ['Sort by close date to see what is due.', 'Change the stage in its cell.', 'A name opens the deal’s own page.'],
  },
  'custom:lead': {
    t: 'Leads',
    b: 'People who came forward and are no contacts yet.',
    p: ['New ones are told of on the chat’s button.', 'Tick rows to add them to a list.'],
  },
  'custom:partner': { t: 'Partners', b: 'The companies that sell with you.', p: ['Link a partner to the accounts it brought.'] },
  'custom:product': { t: 'Products', b: 'What you sell, with prices.', p: ['Products can be put on a deal.'] },
  menus: {
    t: 'Menu manager',
    b: 'Decides which pages stand on which bar.',
    p: ['Drag an entry to another bar.', 'Right-click an entry on a bar to hide it.'],
  },
  brief: {
    t: 'Morning brief',
    b: 'What the day asks of you: tasks that are due, deals that close or wait, and leads that fit.',
    p: ['Tick a task when it is done.', 'A line opens the deal or the person that it is about.'],
  },
  upload: {
    t: 'Import',
    b: 'Brings companies, people and other records in from a spreadsheet or a CSV file.',
    p: [
      'Drop the file on the sheet.',
      'Check which column goes to which field before you upload.',
      'Who is on file already only gets what was missing.',
    ],
  },
  run: {
    t: 'Run',
    b: 'Work on many records at once, such as reading their websites, with a log of what happened.',
    p: ['You can go on working while it runs.', 'The log stays until the next run.'],
  },
  duplicates: {
    t: 'Duplicates',
    b: 'Records that look like the same one, side by side.',
    p: ['Merge two, and what belonged to either stays.'],
  },
  'entity-types': {
    t: 'Entity types',
    b: 'The kinds of records that you keep, with the fields of each.',
    p: ['Start from a preset and change it.', 'A new type gets a page of its own in the menus.'],
  },
  privacy: {
    t: 'Privacy',
    b: 'Everything that left this computer: when, where to and why.',
    p: ['Your records are kept here, and nowhere else unless you share them.'],
  },
  look: {
    t: 'Your own theme',
    b: 'The colours, letters and corners of the app, as you like them.',
    p: ['Apply keeps your changes as a theme of your own.', 'Light and Dark themselves never change.'],
  },
  config: {
    t: 'Settings',
    b: 'Your name, your mail accounts, the look, the safety of your data, and all else that can be set.',
    p: ['The palette finds each setting by its name.'],
  },
};

/** One-time hints, by key. */
export const hints: Record<string, string> = {
  note: 'Write it as it comes. Names that you mention are linked to their records.',
  grid_select: 'Ticked rows can be changed, shared, exported or deleted together.',
  chat_first: 'You can also ask the chat to find a record, or to tell what happened with an account.',
};
