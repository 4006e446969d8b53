import type { KbEntry } from '../shared/support.ts';

/** Raise it with every change below. */
export const seedVersion = 5;

export const seed: readonly Pick<KbEntry, 'kind' | 'title' | 'body' | 'tags'>[] = [
  {
    kind: 'faq',
    title: 'Where is my data kept?',
    body: 'In one database on this computer. The Privacy page lists the requests that left it: when, where to and why. Mail that you sent is in the inbox.',
    tags: 'privacy storage local cloud',
  },
  {
    kind: 'faq',
    title: 'Can I import the list I already keep?',
    body: 'Yes: drop a spreadsheet or a CSV file on the Import page and check which column goes to which field. Who is on file already is not added twice: what the file says otherwise changes the record, unless you tick "Keep what is on file".',
    tags: 'csv excel upload migrate',
  },
  {
    kind: 'faq',
    title: 'Does the assistant change my records by itself?',
    body: 'A new record waits for your review, and a deletion waits for your approval. What it changed stands under its answer, with a button to the record.',
    tags: 'ai chat safety review',
  },
  {
    kind: 'faq',
    title: 'Can the AI run without the internet?',
    body: 'Yes, with a local model. Choose it in Settings, on the card "Where your AI runs". While AI is kept local, nothing is sent to a provider.',
    tags: 'offline ollama local model privacy',
  },
  {
    kind: 'faq',
    title: 'Why is an email filed under the wrong company?',
    body: 'Mail is filed by the addresses of your contacts and the domains of your companies. Correct the address or the website on the record, or file the mail by hand in the Inbox.',
    tags: 'email inbox filing domain',
  },
  {
    kind: 'faq',
    title: 'What goes to support with the app log?',
    body: 'Your note, the version of the app and the last lines of its log, which can hold names and email addresses from your mail. Nothing is sent until you press. Help → Open log folder lets you read it first.',
    tags: 'error report bug privacy',
  },
  {
    kind: 'wiki',
    title: 'Accounts, contacts and deals',
    body: 'An account is a company or a partner. Contacts work for an account, and deals belong to one. Notes, mail and documents of its people and deals show on the account’s page too.',
    tags: 'records basics opportunity',
  },
  {
    kind: 'wiki',
    title: 'Getting more from the chat',
    body: 'Type @ and a few letters to name a record.\nType "find" and a name to look it up.\nType "add contact Dana Lee at Harlow" to fill the form without any AI.\nAsk for a write-up as a PDF, or for a card for your dashboard.',
    tags: 'assistant mention commands tips',
  },
  {
    kind: 'wiki',
    title: 'Your first day',
    body: '1. Connect your mailbox in Settings.\n2. Import your companies and people, or make them from your mail: press "file me" in the inbox.\n3. Set up an AI.\n4. Pin what you watch to the dashboard.',
    tags: 'start setup onboarding',
  },
];
