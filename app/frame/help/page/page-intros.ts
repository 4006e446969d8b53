import type { Intro } from './intro-copy.ts';

/** The introductions of the built-in pages. They come with the second half: no first screen shows one. */
export const pageIntros: Record<string, Intro> = {
  summary: {
    t: 'Dashboard',
    b: 'Where the day starts: what you opened last, the cards that you pinned, and the chat.',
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
    b: 'Everything that today asks for: replies, drafts, people who are hot, deals that wait, tasks and meetings.',
    p: ['Tick a task when it is done.', 'Have a follow-up drafted, and read it before it goes.', 'The three dots snooze or mute a line.'],
  },
  triage: {
    t: 'Reply triage',
    b: 'The emails that wait for your answer, and no others.',
    p: ['Have an answer drafted.', 'Snooze what can wait, tick what is done.'],
  },
  wrap: {
    t: 'Session Wrap-up',
    b: 'What got done today, what is still open, and what tomorrow begins with.',
    p: ['The buttons at the top lead to drafts and hot people.'],
  },
  calls: {
    t: 'Calls',
    b: 'Your recorded and written-down calls, with what was said and what follows from it.',
    p: ['Open a call to read it.', 'File it on the account that it was with.'],
  },
  geomap: {
    t: 'Mapper',
    b: 'Where your accounts are, and what to do there this week.',
    p: ['Press a layer to show or hide it.', 'Press a state to list what is there.'],
  },
  deepdive: {
    t: 'Deep Dive',
    b: 'One account’s whole story side by side: its people, mail, deals, notes and documents.',
    p: ['Pick an account at the left, then a section.', 'Drag the lines between the columns to make room.'],
  },
  clips: {
    t: 'Clips',
    b: 'Web pages that you clipped, each with what it says about the account or the person.',
    p: ['File a clip on its account.', 'Take a fact over into the record with one press.'],
  },
  upload: {
    t: 'Import',
    b: 'Brings companies, people and other records in from a spreadsheet or a CSV file.',
    p: [
      'Drop the file on the sheet.',
      'Check which column goes to which field before you upload.',
      'Who is on file already is not added twice.',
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
  'company-hub': {
    t: 'Mobile log',
    b: 'The notes that you took on your phone, and where each one landed.',
    p: ['Assign files a note under another account.', 'People and accounts that a note names are added only when you say so.'],
  },
  chat: {
    t: 'Chat',
    b: 'Conversations with people who use zovira too.',
    p: ['Connect by address; colleagues need no request.', 'The chats of shared accounts stand here as well.'],
  },
  warroom: {
    t: 'Sales Rooms',
    b: 'Who leads, how far the goals are, and what points earn.',
    p: ['The numbers come from each member’s own work.', 'The team’s chat stands beside the board.'],
  },
  organization: {
    t: 'Organization',
    b: 'The people you work with, and who may join them.',
    p: ['Invite a colleague by their address; the invite works once.', 'Teammates without the app can stand on the roster too.'],
  },
  website: {
    t: 'Website',
    b: 'A site that shows what you keep here, and brings back what people send.',
    p: ['Changes show at once in the preview, and online once you publish them.', 'Who writes by a form becomes a lead.'],
  },
  matches: {
    t: 'Matches',
    b: 'Every home on the market beside every buyer’s search.',
    p: [
      'Pick a home to see whom it fits, and why.',
      'Tick several: each buyer gets one email with all that fit them, once you have read it.',
    ],
  },
  privacy: {
    t: 'Privacy',
    b: 'The requests that left this computer: when, where to and why. What you hold about a person is found and erased here, too.',
    p: ['Your records are kept here, and nowhere else unless you share them.'],
  },
  look: {
    t: 'Your own theme',
    b: 'The colors, letters and corners of the app, as you like them.',
    p: ['Apply keeps your changes as a theme of your own.', 'Light and Dark themselves never change.'],
  },
  inbox: {
    t: 'Inbox',
    b: 'Your mail, filed under the companies and people that it belongs to.',
    p: [
      'Pick a company to see all mail with it.',
      'Right-click an email to flag it or to file it elsewhere.',
      'Mark a conversation as done when nothing is left to do.',
    ],
  },
  pipeline: {
    t: 'Pipeline',
    b: 'The deals as a board, one column for each stage.',
    p: ['Drag a deal to another column to change its stage.', 'Choose an owner to see only their deals.'],
  },
  sequences: {
    t: 'Sequences',
    b: 'Series of emails, texts and LinkedIn steps that go out on their days.',
    p: ['Tick people in the list of contacts to enroll them.', 'A reply pauses the sequence for that person.'],
  },
  scheduled: {
    t: 'Scheduled Emails',
    b: 'Every email that waits to go out, with the time at which it is due.',
    p: ['Send one now, or push out all of today’s.', 'Filter by status to see what failed.'],
  },
  followups: { t: 'Follow-ups', b: 'The emails that sequences send as their steps.', p: ['Test one before it goes to a customer.'] },
  'followup-library': {
    t: 'Templates',
    b: 'Emails that you write once and use again.',
    p: ['Preview a template for a real contact.', 'Variables are filled from the recipient’s record.'],
  },
  templates: {
    t: 'Message file templates',
    b: 'Emails that are written as files, for your own mail program to send.',
    p: ['Generate them from a contact’s page, or for many at once.'],
  },
  test: {
    t: 'Test a template',
    b: 'Tries a template with the facts of a company before anybody gets it.',
    p: ['Without a company, sample data is filled in.'],
  },
  lists: { t: 'Lists', b: 'Groups of people that you write to together.', p: ['Make one from a saved view.'] },
  connections: {
    t: 'Connections',
    b: 'The assistants and tool servers that may work with your book.',
    p: ['Each group of tools is switched on by itself.'],
  },
  documents: {
    t: 'Files',
    b: 'Every file that you keep, in folders and on records.',
    p: ['Drop a file on the window to file it.', 'What the chat writes for you is under Reports.'],
  },
  activities: { t: 'Activities', b: 'Your tasks, calls and meetings.', p: ['Click a day to add a task, and an entry to mark it done.'] },
  qvl: {
    t: 'Waiting on you',
    b: 'Work that the AI prepares by itself, and that waits for your yes.',
    p: ['Nothing is sent or changed until you approve it.'],
  },
  'auto-drafts': {
    t: 'AI drafts',
    b: 'Emails that the AI wrote for you, and that wait until you send them.',
    p: ['Read and change a draft before it goes.'],
  },
  'shared-accounts': {
    t: 'Shares',
    b: 'The live pages that you publish for customers, and what colleagues share with you.',
    p: ['A page’s activity shows who looked at what.'],
  },
  support: {
    t: 'Support',
    b: 'Ask us for help, look through the FAQ and the wiki, and see what you have asked.',
    p: ['The chat’s Support view answers from the documentation at once.', 'Add your own entries to the FAQ and the wiki.'],
  },
  config: {
    t: 'Settings',
    b: 'Your name, your mail accounts, the look, the safety of your data, and all else that can be set.',
    p: ['The palette finds each setting by its name.'],
  },
};
